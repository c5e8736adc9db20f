/*
 * Pins how the two material parsers treat missing, retired and foreign values, including the exact
 * messages they throw.
 */
import { expect, test } from 'vitest'
import { parseMacosWindowMaterial, parseWindowsWindowMaterial } from './window-materials.ts'

test('reads absent and retired preferences, and refuses those of the other system', () => {
  expect(parseMacosWindowMaterial(undefined)).toBe('transparent')
  // `map` also passes an index, which the one-parameter parser ignores.
  expect([undefined, 'acrylic', 'mica'].map(parseWindowsWindowMaterial)).toEqual(['off', 'off', 'mica'])
  expect(() => parseMacosWindowMaterial('mica')).toThrow('macosMaterial must be "off" or "transparent"')
  expect(() => parseWindowsWindowMaterial('transparent')).toThrow('windowsMaterial must be "off" or "mica"')
})
