/*
 * Turns a window spec into Electron constructor options. `desktopWindowOptions` picks a builder by
 * mode; each builder checks the mode again, since it can also be called directly, and then lays
 * platform-specific chrome over a common base. Vibrancy comes either from these options or, for a
 * window that already exists, from `lendVibrancy`.
 */
import type { BrowserWindow, BrowserWindowConstructorOptions, NativeImage } from 'electron'
import { desktopError } from '../../contracts/errors.ts'
import { DESKTOP_PLATFORMS } from '../../contracts/presentation.ts'
import { isOneOf } from '../../contracts/records.ts'
import type { DesktopShellSpec } from '../../contracts/runtime.ts'
import {
  ADVANCED_MACOS_TRAFFIC_LIGHT_TOP,
  DESKTOP_FRAME_MACOS_TRAFFIC_LIGHT_TOP,
  MACOS_TRAFFIC_LIGHT_X,
} from '../../contracts/window-geometry.ts'
import { WINDOW_BACKGROUND } from '../../contracts/window-materials.ts'
import { SANDBOXED_PAGE } from '../../local-windows/page-security.ts'

/** Persistent, so that the Web client's storage survives restarts, and shared with no other window. */
export const DESKTOP_RENDERER_SESSION_PARTITION = 'persist:tovu-desktop-renderer'
/**
 * The first two hex digits after the hash are alpha in Electron's eight-digit colours, so this is
 * fully see-through.
 */
export const TRANSPARENT_BACKGROUND = '#00000000'

type WindowSpec = Pick<
  DesktopShellSpec,
  'mode' | 'material' | 'width' | 'height' | 'minWidth' | 'minHeight' | 'windowTitle'
>

type WindowOptionsBuilder = (
  spec: WindowSpec,
  icon: NativeImage | string,
  platform: string,
  bridgeScriptPath: string,
) => BrowserWindowConstructorOptions

export const desktopWindowOptions: WindowOptionsBuilder = (spec, ...rest) => {
  if (spec.mode === 'compatibility') return compatibilityWindowOptions(spec, ...rest)
  return spec.mode === 'extended'
    ? extendedWindowOptions(spec, ...rest)
    : advancedWindowOptions(spec, ...rest)
}

export const compatibilityWindowOptions: WindowOptionsBuilder = (spec, icon, platform, bridgeScriptPath) => {
  if (spec.mode !== 'compatibility') throw desktopError(`unsupported compatibility window mode ${spec.mode}`)
  // Linux passes this check and gets the base options alone. In the other two modes it reaches
  // `customChrome`, which throws.
  if (!isOneOf(DESKTOP_PLATFORMS, platform))
    throw desktopError('compatibility mode is unsupported on this platform')
  const base = baseOptions(spec, icon, platform, bridgeScriptPath)
  if (platform === 'linux') return base
  return { ...base, ...customChrome(spec, platform, DESKTOP_FRAME_MACOS_TRAFFIC_LIGHT_TOP) }
}

export const extendedWindowOptions: WindowOptionsBuilder = (spec, icon, platform, bridgeScriptPath) => {
  if (spec.mode !== 'extended') throw desktopError(`unsupported extended window mode ${spec.mode}`)
  const chrome = customChrome(spec, platform, DESKTOP_FRAME_MACOS_TRAFFIC_LIGHT_TOP)
  // The chrome has to be spread last: on macOS its transparent `backgroundColor` must replace the
  // opaque one from the base.
  return { ...baseOptions(spec, icon, platform, bridgeScriptPath), ...chrome }
}

export const advancedWindowOptions: WindowOptionsBuilder = (spec, icon, platform, bridgeScriptPath) => {
  if (spec.mode !== 'advanced') throw desktopError(`unsupported enhanced window mode ${spec.mode}`)
  const chrome = customChrome(spec, platform, ADVANCED_MACOS_TRAFFIC_LIGHT_TOP)
  return { ...baseOptions(spec, icon, platform, bridgeScriptPath), ...chrome }
}

/**
 * Windows is the only platform given the title text; the others get an empty string. The window
 * starts hidden, so whoever creates it has to show it.
 */
const baseOptions: WindowOptionsBuilder = (spec, icon, platform, bridgeScriptPath) => ({
  title: platform === 'win32' ? spec.windowTitle : '',
  width: spec.width,
  height: spec.height,
  minWidth: spec.minWidth,
  minHeight: spec.minHeight,
  show: false,
  backgroundColor: WINDOW_BACKGROUND,
  icon,
  webPreferences: {
    ...SANDBOXED_PAGE,
    preload: bridgeScriptPath,
    partition: DESKTOP_RENDERER_SESSION_PARTITION,
  },
})

const MACOS_VIBRANCY: BrowserWindowConstructorOptions = {
  transparent: true,
  backgroundColor: TRANSPARENT_BACKGROUND,
  vibrancy: 'sidebar',
  visualEffectState: 'followWindow',
}

/**
 * For a window made before its user's material was known, whose dark background would otherwise show
 * through the page's rail in the light theme too. Returns what makes it opaque again.
 */
export function lendVibrancy(window: BrowserWindow): () => void {
  // These two calls change a live window, whereas `MACOS_VIBRANCY` is applied at construction.
  window.setVibrancy('sidebar')
  window.setBackgroundColor(TRANSPARENT_BACKGROUND)
  return () => {
    // The undo may be called after the window has closed, and Electron throws when a destroyed
    // window is used.
    if (window.isDestroyed()) return
    // The solid colour returns before the vibrancy is removed, so the window is not left
    // see-through with nothing behind the page.
    window.setBackgroundColor(WINDOW_BACKGROUND)
    window.setVibrancy(null)
  }
}

/**
 * Supplies what differs from the base options. The traffic light height is a parameter because
 * advanced mode uses another value than the other two; Windows ignores both it and the material.
 */
function customChrome(
  spec: WindowSpec,
  platform: string,
  trafficLightTop: number,
): BrowserWindowConstructorOptions {
  if (platform === 'darwin') {
    return {
      titleBarStyle: 'hiddenInset',
      trafficLightPosition: { x: MACOS_TRAFFIC_LIGHT_X, y: trafficLightTop },
      ...(spec.material === 'transparent' ? MACOS_VIBRANCY : {}),
    }
  }
  if (platform !== 'win32')
    throw desktopError('custom desktop shell modes are supported on macOS and Windows')
  // The native frame stays, and with it snap layouts, edge resizing and the shadow.
  return {
    titleBarStyle: 'hidden',
    autoHideMenuBar: true,
    hasShadow: true,
    roundedCorners: true,
    thickFrame: true,
  }
}
