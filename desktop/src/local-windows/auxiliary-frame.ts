import type { BrowserWindowConstructorOptions } from 'electron'
import { DESKTOP_FRAME_HEIGHT, DESKTOP_FRAME_MACOS_TRAFFIC_LIGHT_TOP } from '../contracts/window-geometry.ts'

/** Whether the page must draw a frame strip under the system's window controls. */
export function auxiliaryWindowHasCustomFrame(
  platform: string = process.platform,
  windowControls = true,
): boolean {
  return windowControls && (platform === 'darwin' || platform === 'win32')
}

export function auxiliaryWindowChromeOptions(
  platform: string = process.platform,
  windowControls = true,
): BrowserWindowConstructorOptions {
  if (!windowControls) return { frame: false, closable: false, minimizable: false, maximizable: false }
  if (platform === 'darwin') {
    return {
      titleBarStyle: 'hiddenInset',
      trafficLightPosition: { x: 16, y: DESKTOP_FRAME_MACOS_TRAFFIC_LIGHT_TOP },
    }
  }
  if (platform !== 'win32') return {}
  return {
    titleBarStyle: 'hidden',
    titleBarOverlay: { color: '#00000000', symbolColor: '#7f858f', height: DESKTOP_FRAME_HEIGHT },
    hasShadow: true,
    roundedCorners: true,
    thickFrame: true,
  }
}

/** What the page of such a window needs in its address to match its frame. */
export function auxiliaryFrameQuery(
  platform: string = process.platform,
  windowControls = true,
): { platform: string; frame: string } {
  return { platform, frame: String(auxiliaryWindowHasCustomFrame(platform, windowControls)) }
}
