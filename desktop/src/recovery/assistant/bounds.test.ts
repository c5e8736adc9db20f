/*
 * Checks the four window sizes against displays that are large, small, fractional, unusable or
 * absent.
 */
import { expect, test } from 'vitest'
import { desktopStartupRecoveryWindowBounds } from './bounds.ts'

type Area = [width: number, height: number] | undefined

/**
 * An undefined area makes the display call throw, which stands for a failing screen API.
 */
const display = (area: Area) => () => {
  if (!area) throw new Error('no display')
  return { workAreaSize: { width: area[0], height: area[1] } }
}

// Expected values are width, height, minimum width and minimum height. For 760.9 the width is 760
// - 48 = 712.
test.each<[Area, Area, number[]]>([
  [
    [1440, 900],
    [700, 600],
    [800, 760, 680, 560],
  ],
  [[760.9, 640], undefined, [712, 592, 680, 560]],
  [[480, 320], undefined, [432, 272, 432, 272]],
  [
    [Number.NaN, 900],
    [700, 600],
    [652, 552, 652, 552],
  ],
  [undefined, undefined, [800, 760, 680, 560]],
])('fits a current display of %j, else a primary one of %j', (current, primary, expected) => {
  const bounds = desktopStartupRecoveryWindowBounds({
    getCursorScreenPoint: () => ({ x: 0, y: 0 }),
    getDisplayNearestPoint: display(current),
    getPrimaryDisplay: display(primary),
  })
  expect([bounds.width, bounds.height, bounds.minWidth, bounds.minHeight]).toEqual(expected)
})
