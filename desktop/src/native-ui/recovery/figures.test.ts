/*
 * Pins the size text around the unit boundaries, the one-decimal rounding and the stop at GB.
 */
import { expect, test } from 'vitest'
import { formatCheckpointSize } from './figures.ts'

test.each([
  [1023, '1023 B'],
  [1024, '1 KB'],
  [1280, '1.3 KB'],
  [1_048_575, '1,024 KB'],
  [1_048_576, '1 MB'],
  [2 ** 40, '1,024 GB'],
])('writes %i bytes as %s', (bytes, text) => {
  expect(formatCheckpointSize(bytes, 'zh')).toBe(text)
})
