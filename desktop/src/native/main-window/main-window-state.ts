/*
 * Keeps the main window's bounds in a small versioned JSON file and adapts saved bounds to a
 * display's work area. Reading, writing and fitting all go through `parseBounds`, so bad numbers
 * are thrown out at each entrance. The store knows nothing of displays: a caller reads first and
 * then fits the result to the current work area.
 */
import { join } from 'node:path'
import { readStateBytes, replaceFile } from '../../base/state-file.ts'
import { isRecord } from '../../contracts/records.ts'
import { DESKTOP_FRAME_HEIGHT } from '../../contracts/window-geometry.ts'

export const MAIN_WINDOW_STATE_FILENAME = 'main-window-state.json'
const MAX_STATE_BYTES = 4096
const MIN_VISIBLE_WIDTH = 64
const MAX_OVERHANG_ABOVE = 32

export interface MainWindowBounds {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface MainWindowStateStore {
  read(): MainWindowBounds | undefined
  write(bounds: MainWindowBounds, patienceMs?: number): void
}

/** Never repairs a bad file: the next write replaces it. */
export class FileMainWindowStateStore implements MainWindowStateStore {
  readonly statePath: string

  constructor(userDataDir: string) {
    this.statePath = join(userDataDir, MAIN_WINDOW_STATE_FILENAME)
  }

  read(): MainWindowBounds | undefined {
    const bytes = readStateBytes(this.statePath, {
      maxBytes: MAX_STATE_BYTES,
      refuse: (fault) =>
        new Error(
          `main-window state ${fault === 'too-large' ? `exceeds ${MAX_STATE_BYTES} bytes` : 'must be a regular file'}`,
        ),
    })
    // No bytes means there is no saved state, which is not an error. Anything present but unusable
    // throws, and the caller has to handle it.
    if (!bytes) return undefined
    const state: unknown = JSON.parse(bytes.toString())
    if (!isRecord(state) || state.version !== 1)
      throw new Error('main-window state has an unsupported version')
    return parseBounds(state.bounds)
  }

  write(bounds: MainWindowBounds, patienceMs?: number): void {
    // Parsing first means that invalid bounds throw before the file is touched, and that extra
    // properties of the argument are not saved.
    const state = { version: 1, bounds: parseBounds(bounds) }
    replaceFile(this.statePath, `${JSON.stringify(state, null, 2)}\n`, { patienceMs })
  }
}

/**
 * `Number.isSafeInteger` is false for strings, fractions, NaN and infinities, so no separate type
 * check is needed.
 */
const isInteger = (value: unknown): value is number => Number.isSafeInteger(value)
const isLength = (value: unknown): value is number => isInteger(value) && value > 0

function parseBounds(value: unknown): MainWindowBounds {
  if (!isRecord(value)) throw new Error('main-window bounds must be an object')
  const { x, y, width, height } = value
  if (!isInteger(x) || !isInteger(y)) throw new Error('main-window coordinates must be safe integers')
  if (!isLength(width) || !isLength(height))
    throw new Error('main-window dimensions must be positive safe integers')
  return { x, y, width, height }
}

export function sameMainWindowBounds(left: MainWindowBounds, right: MainWindowBounds): boolean {
  return (
    left.x === right.x && left.y === right.y && left.width === right.width && left.height === right.height
  )
}

/** Leaves a window that the user can still grab where it was, even partly off screen; brings any other back. */
export function fitMainWindowBounds(
  bounds: MainWindowBounds,
  workArea: MainWindowBounds,
  minimum: Pick<MainWindowBounds, 'width' | 'height'>,
): MainWindowBounds {
  const saved = parseBounds(bounds)
  const area = parseBounds(workArea)
  // The minimum wins over the work area: with a minimum of 900 and an area 800 wide, the result is
  // 900. An unusable minimum counts as 1.
  const fit = (side: 'width' | 'height') =>
    Math.max(isLength(minimum[side]) ? minimum[side] : 1, Math.min(saved[side], area[side]))
  const width = fit('width')
  const height = fit('height')

  // Negative when the window lies wholly beside the area, which then fails the comparison below.
  const visibleWidth = Math.min(saved.x + width, area.x + area.width) - Math.max(saved.x, area.x)
  // The top may lie up to 32 pixels above the area, so with an area starting at 24, a y of -8
  // still passes and -9 does not.
  const topIsReachable =
    saved.y >= area.y - MAX_OVERHANG_ABOVE && saved.y < area.y + area.height - DESKTOP_FRAME_HEIGHT
  const keepsSize = width === saved.width && height === saved.height
  // A window whose size had to change is always repositioned too, even if its old position was
  // reachable.
  if (keepsSize && topIsReachable && visibleWidth >= Math.min(MIN_VISIBLE_WIDTH, width)) return saved

  return {
    x: Math.min(Math.max(saved.x, area.x), area.x + Math.max(0, area.width - width)),
    y: Math.min(Math.max(saved.y, area.y), area.y + Math.max(0, area.height - height)),
    width,
    height,
  }
}
