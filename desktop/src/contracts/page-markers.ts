/** An ordinary browser that sends any query key with this prefix is refused. */
export const DESKTOP_MARKER_PREFIX = 'tovu-desktop-'

/** The query keys by which the main window's address tells its page where it runs. */
export const DESKTOP_PAGE_MARKERS = Object.freeze({
  mode: 'tovu-desktop-mode',
  platform: 'tovu-desktop-platform',
  version: 'tovu-desktop-version',
  material: 'tovu-desktop-material',
  apiBaseUrl: 'tovu-desktop-api-base-url',
  loginToken: 'tovu-desktop-login-token',
  titlebarInset: 'tovu-desktop-titlebar-inset',
  mica: 'tovu-desktop-mica',
} as const)
