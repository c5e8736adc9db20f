/*
 * Exercises saving, reading and fitting of the window bounds, mostly with real files in a
 * temporary folder. `BoundsKeeper` drives the store in the tests about timing, refused files and
 * damaged files, while the linked-file and fitting tests call the store and `fitMainWindowBounds`
 * directly.
 */
import fs, { readdirSync, symlinkSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { BoundsKeeper } from '../generation/bounds-keeper.ts'
import {
  FileMainWindowStateStore,
  fitMainWindowBounds,
  MAIN_WINDOW_STATE_FILENAME,
} from './main-window-state.ts'

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const MINIMUM = { width: 900, height: 640 }

test('writes where a drag ends, privately, and not again while nothing changes', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const folder = temporaryFolder()
  const store = new FileMainWindowStateStore(folder)
  const write = vi.spyOn(store, 'write')
  // `expect.unreachable` serves as the error logger, so any logged failure fails the test.
  const keeper = new BoundsKeeper(store, expect.unreachable)
  const window = { isDestroyed: () => false, getNormalBounds: () => box(-1200, 48, 1360, 820) }

  keeper.saveSoon(window)
  vi.advanceTimersByTime(200)
  // The second call restarts the wait: it comes at 200 ms, nothing is written by 449 ms, and the
  // write happens at 450 ms, 250 ms after the last movement.
  keeper.saveSoon(window)
  vi.advanceTimersByTime(249)
  expect(store.read()).toBeUndefined()
  vi.advanceTimersByTime(1)
  // The bounds are those just written, so this save must not write again.
  keeper.save(window)

  expect(write).toHaveBeenCalledOnce()
  expect(store.read()).toEqual(box(-1200, 48, 1360, 820))
  expect(readdirSync(folder)).toEqual([MAIN_WINDOW_STATE_FILENAME])
  expect(permissions(store.statePath)).toBe(0o600)
})

test('holds the window up only briefly while its file is refused, except as it goes', async () => {
  // A virus scanner is reading the new file.
  for (const name of ['renameSync', 'unlinkSync'] as const) {
    vi.spyOn(fs, name).mockImplementation(() => {
      throw Object.assign(new Error('EPERM'), { code: 'EPERM' })
    })
  }
  let blockedMs = 0
  // Adds up the requested waits instead of sleeping, so the test can measure how long the window
  // would be blocked without taking that long.
  vi.spyOn(Atomics, 'wait').mockImplementation((_array, _index, _value, ms = 0) => {
    blockedMs += ms
    return 'timed-out'
  })
  // Named imports of a built-in module do not follow changes to its default export until they are
  // synchronised. Without this call, code importing `renameSync` by name would still get the real
  // one; the same is needed again after restoring.
  syncBuiltinESMExports()
  onTestFinished(() => {
    vi.restoreAllMocks()
    syncBuiltinESMExports()
  })

  const folder = temporaryFolder()
  const keeper = new BoundsKeeper(new FileMainWindowStateStore(folder), () => {})
  const window = { isDestroyed: () => false, getNormalBounds: () => box(0, 0, 900, 640) }
  keeper.save(window)
  keeper.save(window)
  expect(blockedMs).toBeLessThan(500)
  // `unlinkSync` is still refused here, so leftover files have to disappear some other way, and a
  // little later; hence the polling.
  await expect.poll(() => readdirSync(folder)).toEqual([])
  keeper.saveLast(window)
  // The total includes the two earlier saves, which together stayed below 500 ms, so over 2500 ms
  // of it belongs to `saveLast`.
  expect(blockedMs).toBeGreaterThan(3000)
})

test.for([
  [JSON.stringify({ version: 2, bounds: box(0, 0, 1, 1) }), 'has an unsupported version'],
  [JSON.stringify({ version: 1 }), 'bounds must be an object'],
  [JSON.stringify({ version: 1, bounds: box(0.5, 0, 1, 1) }), 'coordinates must be safe integers'],
  [JSON.stringify({ version: 1, bounds: box(0, 0, 0, 1) }), 'dimensions must be positive safe integers'],
  [' '.repeat(4097), 'exceeds 4096 bytes'],
  ['{"version":', 'JSON'],
] as const)('logs a damaged file and opens at the default size (%#)', ([content, message]) => {
  const logError = vi.fn()
  const store = new FileMainWindowStateStore(temporaryFolder({ [MAIN_WINDOW_STATE_FILENAME]: content }))
  expect(new BoundsKeeper(store, logError).restore(MINIMUM, (bounds) => bounds)).toBeUndefined()
  expect(logError).toHaveBeenCalledExactlyOnceWith(
    expect.stringMatching(`^failed to restore main-window state: .*${message}`),
  )
})

test('follows a linked folder, but no linked file', () => {
  const folder = temporaryFolder({ other: '{}' })
  // The link's target exists and is a regular file, so the refusal can only be due to the link
  // itself.
  symlinkSync('other', join(folder, MAIN_WINDOW_STATE_FILENAME))
  symlinkSync('.', join(folder, 'linked'))
  expect(() => new FileMainWindowStateStore(folder).read()).toThrow('must be a regular file')
  new FileMainWindowStateStore(join(folder, 'linked')).write(box(0, 0, 1, 1))
  // Reading succeeds now because the write replaced the link in the folder with a regular file.
  expect(new FileMainWindowStateStore(folder).read()).toEqual(box(0, 0, 1, 1))
})

// The work area spans x from -1440 to 0 and y from 24 to 900. With x at -63 only 63 pixels are
// visible, one too few, so the window moves to -1440 + (1440 - 1280) = -1280.
test.for([
  ['inside', box(-1320, 80, 1280, 760), box(-1320, 80, 1280, 760)],
  ['overhanging but reachable', box(-1448, 0, 1280, 760), box(-1448, 0, 1280, 760)],
  ['a sliver visible', box(-63, 80, 1280, 760), box(-1280, 80, 1280, 760)],
  ['title bar below the edge', box(-1320, 864, 1280, 760), box(-1320, 140, 1280, 760)],
  ['on a display that is gone', box(4200, -800, 2000, 1400), box(-1440, 24, 1440, 876)],
  ['smaller than the minimum', box(-500, 80, 300, 200), box(-900, 80, 900, 640)],
] as const)('fits a window that was %s', ([, saved, fitted]) => {
  expect(fitMainWindowBounds(saved, box(-1440, 24, 1440, 876), MINIMUM)).toEqual(fitted)
})
