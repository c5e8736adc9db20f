// The page's one client for the Host's private Desktop routes.
import { desktopError } from '../../contracts/errors.ts'
import type { DesktopMarketProvider } from '../../contracts/market.ts'
import type { DesktopMenuAction } from '../../contracts/menu-actions.ts'
import * as routes from '../../contracts/routes.ts'
import type { DesktopRestartAcceptance } from '../../contracts/settings-view.ts'
import type { Fetcher } from '../page/fetcher.ts'
import {
  type DesktopSettingsView,
  parseDesktopActionAcceptance,
  parseDesktopRestartAcceptance,
  parseDesktopSettingsView,
} from './answers.ts'

/**
 * The promises resolve only once the answer has passed its parser. Creating or deleting a profile
 * yields the new view, selecting yields whether a restart is required, and the other actions yield
 * nothing.
 */
export interface DesktopSettingsApi {
  read(): Promise<DesktopSettingsView>
  createProfile(name: string): Promise<DesktopSettingsView>
  selectProfile(name: string): Promise<DesktopRestartAcceptance>
  deleteProfile(name: string): Promise<DesktopSettingsView>
  /**
   * Optional in the type, so callers have to check for it, although `createDesktopSettingsApi`
   * supplies it.
   */
  selectFr?(enabled: boolean): Promise<DesktopRestartAcceptance>
  selectMarket(provider: DesktopMarketProvider): Promise<DesktopRestartAcceptance>
  openTerminal(): Promise<void>
  restart(): Promise<void>
  restartToRecovery(): Promise<void>
  reloadRenderer(): Promise<void>
  toggleDeveloperTools(): Promise<void>
  runMenuAction(action: DesktopMenuAction): Promise<void>
  /** Completes only when the native flow has, as does `exportDiagnostics`. */
  checkForUpdates(): Promise<void>
  exportDiagnostics(): Promise<void>
}

export const desktopSettingsPaths = Object.freeze({
  settings: routes.DESKTOP_SETTINGS_PATH,
  profileCreate: routes.DESKTOP_PROFILE_CREATE_PATH,
  profileSelect: routes.DESKTOP_PROFILE_SELECT_PATH,
  profileDelete: routes.DESKTOP_PROFILE_DELETE_PATH,
  marketSelect: routes.DESKTOP_MARKET_SELECT_PATH,
  terminalOpen: routes.DESKTOP_TERMINAL_OPEN_PATH,
  restart: routes.DESKTOP_RESTART_PATH,
  recoveryRestart: routes.DESKTOP_RECOVERY_RESTART_PATH,
  rendererReload: routes.DESKTOP_RENDERER_RELOAD_PATH,
  developerToolsToggle: routes.DESKTOP_DEVELOPER_TOOLS_TOGGLE_PATH,
  updateCheck: routes.DESKTOP_UPDATE_CHECK_PATH,
  diagnosticsExport: routes.DESKTOP_DIAGNOSTICS_EXPORT_PATH,
  menuAction: routes.DESKTOP_MENU_ACTION_PATH,
})

const JSON_TYPE = 'application/json'

/**
 * The default looks up `fetch` at each call, so a global that is replaced later is still used.
 * Tests pass a function of their own.
 */
export function createDesktopSettingsApi(
  fetcher: Fetcher = (path, init) => fetch(path, init),
): DesktopSettingsApi {
  // Returns `unknown`, which forces each caller to send the answer through a parser.
  async function request(path: string, init: RequestInit): Promise<unknown> {
    // The two options follow the spread, so `init` can't override them. With `redirect: 'error'` a
    // redirect rejects the request instead of being followed.
    const response = await fetcher(path, { ...init, credentials: 'same-origin', redirect: 'error' })
    // The body of a refusal stays unread, so that no text of the Host's reaches the page.
    if (!response.ok) throw desktopError(`Desktop settings request failed (${response.status})`)
    // An empty or malformed body makes `json()` reject. Its own message may quote the body, so it
    // is replaced by a fixed one.
    return response.json().catch(() => {
      throw desktopError('Desktop settings response was not JSON')
    })
  }
  // `no-store` bypasses the browser's cache, so that repeated reads see the present state, for
  // instance while the LAN edge starts.
  const get = (path: string) =>
    request(path, { method: 'GET', headers: { Accept: JSON_TYPE }, cache: 'no-store' })
  const post = (path: string, body: object) =>
    request(path, {
      method: 'POST',
      headers: { Accept: JSON_TYPE, 'Content-Type': JSON_TYPE },
      body: JSON.stringify(body),
    })
  // These three differ only in the parser. As it runs inside `then`, a throw becomes a rejection
  // of the returned promise.
  const change = (path: string, body: object) => post(path, body).then(parseDesktopSettingsView)
  const select = (path: string, body: object) => post(path, body).then(parseDesktopRestartAcceptance)
  // Without a body of its own an action still sends `{}`, so that each POST carries valid JSON.
  const act = (path: string, body = {}) => post(path, body).then(parseDesktopActionAcceptance)

  const paths = desktopSettingsPaths
  // The methods are closures that don't use `this`, so they can be passed around on their own.
  return Object.freeze<DesktopSettingsApi>({
    read: () => get(paths.settings).then(parseDesktopSettingsView),
    // The answer is the whole view after the change, so the caller needs no second read.
    createProfile: (name) => change(paths.profileCreate, { name }),
    selectProfile: (name) => select(paths.profileSelect, { name }),
    deleteProfile: (name) => change(paths.profileDelete, { name }),
    // This path is not in `desktopSettingsPaths`, and is taken from the routes directly.
    selectFr: (enabled) => select(routes.DESKTOP_FR_SELECT_PATH, { enabled }),
    selectMarket: (provider) => select(paths.marketSelect, { provider }),
    openTerminal: () => act(paths.terminalOpen),
    restart: () => act(paths.restart),
    restartToRecovery: () => act(paths.recoveryRestart),
    reloadRenderer: () => act(paths.rendererReload),
    toggleDeveloperTools: () => act(paths.developerToolsToggle),
    // All menu actions share one route, and the body names the one that is meant.
    runMenuAction: (action) => act(paths.menuAction, { action }),
    checkForUpdates: () => act(paths.updateCheck),
    exportDiagnostics: () => act(paths.diagnosticsExport),
  })
}
