/*
 * Computes the size and minimum size of the recovery window from the display nearest the cursor.
 * If that display gives no usable work area the primary one is tried, and without either the
 * default sizes apply.
 */
import { attempt } from '../../contracts/attempt.ts'

export const DEFAULT_RECOVERY_WIDTH = 800
export const DEFAULT_RECOVERY_HEIGHT = 760
export const DEFAULT_RECOVERY_MIN_WIDTH = 680
export const DEFAULT_RECOVERY_MIN_HEIGHT = 560
export const RECOVERY_WORK_AREA_INSET = 48

interface Point {
  readonly x: number
  readonly y: number
}

interface Display {
  readonly workAreaSize: { readonly width: number; readonly height: number }
}

export interface DesktopStartupRecoveryScreenApi {
  getCursorScreenPoint(): Point
  getDisplayNearestPoint(point: Point): Display
  getPrimaryDisplay(): Display
}

export interface DesktopStartupRecoveryWindowBounds {
  readonly width: number
  readonly height: number
  readonly minWidth: number
  readonly minHeight: number
}

/** Fits the display that the user is looking at, so that the footer's actions are never off the screen. */
export function desktopStartupRecoveryWindowBounds(
  screen: DesktopStartupRecoveryScreenApi,
): DesktopStartupRecoveryWindowBounds {
  const area =
    workArea(() => screen.getDisplayNearestPoint(screen.getCursorScreenPoint())) ??
    workArea(() => screen.getPrimaryDisplay())
  const width = fit(DEFAULT_RECOVERY_WIDTH, area?.width)
  const height = fit(DEFAULT_RECOVERY_HEIGHT, area?.height)
  // The minimum must not exceed the size itself: on a 480 by 320 area both become 432 by 272.
  return {
    width,
    height,
    minWidth: Math.min(DEFAULT_RECOVERY_MIN_WIDTH, width),
    minHeight: Math.min(DEFAULT_RECOVERY_MIN_HEIGHT, height),
  }
}

/**
 * A call that throws counts as no area, and so does a side that is NaN, infinite or below 1.
 */
function workArea(display: () => Display): Display['workAreaSize'] | undefined {
  const area = attempt(() => display().workAreaSize)
  return area && [area.width, area.height].every((side) => Number.isFinite(side) && side >= 1)
    ? area
    : undefined
}

/**
 * An unknown side counts as unlimited, so `wanted` wins. A side of 30 would give -18 after the
 * inset, and is raised to 1.
 */
function fit(wanted: number, available = Number.POSITIVE_INFINITY): number {
  return Math.min(wanted, Math.max(1, Math.floor(available) - RECOVERY_WORK_AREA_INSET))
}
