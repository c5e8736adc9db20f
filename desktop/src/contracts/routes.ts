// The paths that the desktop adds to the Host's origin.

export const DESKTOP_SETTINGS_PATH = '/api/desktop/settings'
/**
 * Creating, selecting and deleting a profile each have a path of their own, so the path alone
 * tells which operation is meant.
 */
export const DESKTOP_PROFILE_CREATE_PATH = '/api/desktop/profiles/create'
export const DESKTOP_PROFILE_SELECT_PATH = '/api/desktop/profiles/select'
export const DESKTOP_PROFILE_DELETE_PATH = '/api/desktop/profiles/delete'
export const DESKTOP_FR_SELECT_PATH = '/api/desktop/fr/select'
export const DESKTOP_MARKET_SELECT_PATH = '/api/desktop/market/select'
export const DESKTOP_TERMINAL_OPEN_PATH = '/api/desktop/terminal/open'
export const DESKTOP_RESTART_PATH = '/api/desktop/restart'
/**
 * Extends `DESKTOP_RESTART_PATH`, so a handler that matched the shorter path by prefix would catch
 * this one too; the two need an exact comparison.
 */
export const DESKTOP_RECOVERY_RESTART_PATH = '/api/desktop/restart/recovery'
export const DESKTOP_RENDERER_RELOAD_PATH = '/api/desktop/developer/reload'
export const DESKTOP_DEVELOPER_TOOLS_TOGGLE_PATH = '/api/desktop/developer/devtools'
export const DESKTOP_UPDATE_CHECK_PATH = '/api/desktop/updates/check'
export const DESKTOP_MENU_ACTION_PATH = '/api/desktop/menu/action'
export const DESKTOP_DIAGNOSTICS_EXPORT_PATH = '/api/desktop/diagnostics/export'

export const DESKTOP_USER_SESSION_PATH = '/api/desktop/user-session'
export const DESKTOP_PROVIDER_SYNC_PATH = '/api/desktop/provider-sync'

/**
 * This path and the three after it lie outside `/api/desktop`, so a rule keyed to that prefix does
 * not cover them.
 */
export const RENDERER_BOOT_REPORT_PATH = '/_tovu/desktop/renderer-boot'
export const DESKTOP_DIRECTORY_PICKER_PATH = '/_tovu/desktop/pick-directory'
export const DESKTOP_DIRECTORY_VALIDATOR_PATH = '/_tovu/desktop/validate-directory'
export const DESKTOP_OPEN_PATH_PATH = '/_tovu/desktop/open-path'

/**
 * Has no trailing slash, so whoever builds an address below it must add the separator.
 */
export const DESKTOP_SHARED_BUNDLE_PREFIX = '/desktop-shared'
export const DESKTOP_LAN_HTTPS_CA_PATH = '/.well-known/tovu-desktop-ca.crt'

/** The Host refuses a boot report beyond any of these. */
export const RENDERER_BOOT_REPORT_LIMITS = Object.freeze({
  maxBytes: 16 * 1024,
  maxPlugins: 64,
  maxPluginNameLength: 512,
  maxErrorLength: 12 * 1024,
})

export interface DesktopDirectoryPickerResponse {
  /** `null` when the chooser was cancelled. */
  readonly path: string | null
}

/**
 * A bare yes or no: unlike a failed `DesktopOpenPathResponse`, a refusal carries no reason to
 * show.
 */
export interface DesktopDirectoryValidationResponse {
  readonly allowed: boolean
}

/**
 * `reason` exists only on the failed variant, so callers must test `opened` before reading it.
 */
export type DesktopOpenPathResponse =
  | { readonly opened: true }
  | { readonly opened: false; readonly reason: string }
