/*
 * Checks chromeLayout at its edges: no layout for a minimised or empty Windows window, clamped
 * heights on macOS.
 */
import { expect, test } from 'vitest'
import { chromeLayout } from './chrome-layout.ts'

test('Windows holds the views still around a minimise; macOS follows any size', () => {
  expect(chromeLayout('win32', { width: 1000, height: 700, minimized: true }, false)).toBeUndefined()
  expect(chromeLayout('win32', { width: 0, height: 0, minimized: false }, false)).toBeUndefined()
  // 20 - 36 is negative, so the content height clamps to 0.
  expect(chromeLayout('darwin', { width: 1000, height: 20, minimized: false }, false)).toMatchObject({
    content: { y: 36, height: 0 },
    chrome: { y: 0, height: 20 },
  })
})
