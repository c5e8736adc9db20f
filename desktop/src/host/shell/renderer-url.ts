/*
 * Builds the loopback address of the main window, with a query that tells the page about the shell
 * around it. Mode, platform, version and material are always present, while the other markers
 * depend on the platform or on a value being given.
 */
import { desktopLoopbackBrowserUrl } from '../../contracts/network-access.ts'
import { DESKTOP_PAGE_MARKERS as MARKERS } from '../../contracts/page-markers.ts'
import type {
  DesktopPlatform,
  DesktopShellMode,
  DesktopWindowMaterial,
} from '../../contracts/presentation.ts'
import { DESKTOP_FRAME_HEIGHT } from '../../contracts/window-geometry.ts'
import { windowsSupportsMica } from '../../contracts/window-materials.ts'

/** The address that the main window loads. After a fresh sign-in it holds the user's token: never log it raw. */
export function desktopRendererUrl(
  port: number,
  mode: DesktopShellMode,
  platform: DesktopPlatform,
  appVersion: string,
  material: DesktopWindowMaterial = 'off',
  windowsBuild?: number,
  loginApiBaseUrl?: string,
  loginToken?: string,
): string {
  const query = new URLSearchParams({
    [MARKERS.mode]: mode,
    [MARKERS.platform]: platform,
    [MARKERS.version]: appVersion,
    [MARKERS.material]: material,
  })
  // Undefined and empty strings are both left out, so the page never gets an empty marker.
  if (loginApiBaseUrl) query.set(MARKERS.apiBaseUrl, loginApiBaseUrl)
  if (loginToken) query.set(MARKERS.loginToken, loginToken)
  // Compatibility mode gets the inset on macOS but not on Linux; extended mode gets it wherever it
  // runs.
  if (mode === 'extended' || (mode === 'compatibility' && platform !== 'linux'))
    query.set(MARKERS.titlebarInset, String(DESKTOP_FRAME_HEIGHT))
  // Windows alone gets this marker, as an explicit 1 or 0; elsewhere it is absent rather than 0.
  if (platform === 'win32') query.set(MARKERS.mica, windowsSupportsMica(windowsBuild) ? '1' : '0')
  return `${desktopLoopbackBrowserUrl(port)}?${query}`
}
