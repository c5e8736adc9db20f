import type { Rectangle } from 'electron'
import type { DesktopPlatform } from '../../contracts/presentation.ts'
import { DESKTOP_FRAME_HEIGHT } from '../../contracts/window-geometry.ts'

export interface ChromeLayout {
  readonly content: Rectangle
  readonly chrome: Rectangle
}

/** Where the two views go in a window of this size, or nothing when they should stay where they are. */
export function chromeLayout(
  platform: DesktopPlatform,
  { width, height, minimized }: { width: number; height: number; minimized: boolean },
  expanded: boolean,
): ChromeLayout | undefined {
  // Around a minimise Windows reports an empty client area, which would make the page lay itself out anew.
  if (platform === 'win32' && (minimized || width <= 0 || height <= DESKTOP_FRAME_HEIGHT)) return undefined
  return {
    content: { x: 0, y: DESKTOP_FRAME_HEIGHT, width, height: Math.max(0, height - DESKTOP_FRAME_HEIGHT) },
    chrome: { x: 0, y: 0, width, height: expanded ? height : Math.min(height, DESKTOP_FRAME_HEIGHT) },
  }
}
