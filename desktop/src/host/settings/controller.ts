/*
 * Turns the requests of the settings page into calls on the launcher and shapes what comes back.
 * Reads gather profiles, FR, market and web state into one view, and profile changes answer with
 * that same view taken again. Operations that would disturb the page, such as a restart or a
 * reload, are not run here but returned as an `afterResponse` callback. Whoever calls them must
 * write the answer first and then run the callback, or the page may never see the answer.
 */
import { desktopError } from '../../contracts/errors.ts'
import type { DesktopMarketProviderName, DesktopMarketSnapshot } from '../../contracts/market.ts'
import type { DesktopMenuAction } from '../../contracts/menu-actions.ts'
import type { DesktopRuntime } from '../../contracts/runtime.ts'
import type {
  DesktopAcceptance,
  DesktopRestartAcceptance,
  DesktopSettingsFrView,
  DesktopSettingsProfileView,
  DesktopSettingsResponse,
  DesktopSettingsWebView,
} from '../../contracts/settings-view.ts'
import { type DesktopProfileSummary, isSelectableProfile } from '../../profiles/catalog/discovery.ts'
import type { DesktopProfiles } from '../../profiles/service/profile-service.ts'

type NativeActions =
  | 'openTerminal'
  | 'reloadRenderer'
  | 'toggleDeveloperTools'
  | 'runMenuAction'
  | 'exportDiagnostics'

/** All that the settings page can make the launcher do. None of it takes or gives a path. */
export interface DesktopSettingsControllerBootstrap extends Pick<DesktopRuntime, NativeActions> {
  /**
   * The deletion members may be missing. Without canDelete every profile reads `deletable: false`,
   * and without delete deleteProfile throws.
   */
  readonly profiles: Pick<DesktopProfiles, 'current' | 'list' | 'create' | 'prepareSelection'> &
    Partial<Pick<DesktopProfiles, 'canDelete' | 'delete'>>
  /**
   * FR support is optional as well: read then shows it as neither requested nor effective, and
   * selectFr needs both members.
   */
  readFr?(): DesktopSettingsFrView
  selectFr?(enabled: boolean): Promise<unknown>
  readMarket(): DesktopMarketSnapshot
  selectMarket(provider: DesktopMarketProviderName): Promise<DesktopMarketSnapshot>
  readWeb(): DesktopSettingsWebView
  scheduleRestart(): void
  scheduleRecoveryRestart(): void
}

export interface DesktopSettingsPostResponse<Answer = DesktopAcceptance> {
  readonly response: Answer
  /** Must not start before the answer has been written. */
  readonly afterResponse?: () => void | Promise<void>
}

/**
 * The answer also carries `restartRequired`, which selection keeps in step with the presence of
 * the callback.
 */
export type DesktopSettingsSelection = DesktopSettingsPostResponse<DesktopRestartAcceptance>

/**
 * One object shared by all plain answers, frozen so that no caller can change it for the others.
 */
const ACCEPTED: DesktopAcceptance = Object.freeze({ accepted: true })

/** One launcher operation for each private route. It keeps no state; every view is read afresh. */
export class DesktopSettingsController {
  readonly #launcher: DesktopSettingsControllerBootstrap

  constructor(bootstrap: DesktopSettingsControllerBootstrap) {
    this.#launcher = bootstrap
  }

  /**
   * The freeze is shallow: it covers the outer object, not the nested views.
   */
  read(): DesktopSettingsResponse {
    const launcher = this.#launcher
    const { profiles } = launcher
    return Object.freeze({
      current: profiles.current.name,
      profiles: profiles
        .list()
        .map((profile) =>
          projectDesktopSettingsProfile(profile, profiles.canDelete?.(profile.name) ?? false),
        ),
      fr: launcher.readFr?.() ?? { requested: false, effective: false },
      market: launcher.readMarket(),
      web: launcher.readWeb(),
    })
  }

  createProfile(name: string): DesktopSettingsResponse {
    this.#launcher.profiles.create(name)
    return this.read()
  }

  /**
   * Throws before anything is touched if the launcher cannot delete. The view is read only after
   * the deletion has finished, so it shows the result.
   */
  async deleteProfile(name: string): Promise<DesktopSettingsResponse> {
    const { profiles } = this.#launcher
    if (!profiles.delete) throw desktopError('profile deletion is unavailable')
    await profiles.delete(name)
    return this.read()
  }

  /**
   * The preparation is awaited, so its failure reaches the caller before any answer. The restart
   * itself is only wrapped in a callback, and left out when none is required.
   */
  async selectProfile(name: string): Promise<DesktopSettingsSelection> {
    const prepared = await this.#launcher.profiles.prepareSelection(name)
    return selection(prepared.restartRequired ? () => prepared.restart() : undefined)
  }

  /**
   * Ends without a callback, so the answer says `restartRequired: false`.
   */
  async selectMarket(provider: DesktopMarketProviderName): Promise<DesktopSettingsSelection> {
    await this.#launcher.selectMarket(provider)
    return selection()
  }

  async selectFr(enabled: boolean): Promise<DesktopSettingsSelection> {
    const launcher = this.#launcher
    if (!launcher.selectFr || !launcher.readFr) throw new Error('FR selection is unavailable')
    await launcher.selectFr(enabled)
    // readFr is called after the save and compared with the wish. Asking for true while effective
    // is false schedules a restart; asking for true while it is already true needs none.
    return selection(enabled === launcher.readFr().effective ? undefined : () => launcher.scheduleRestart())
  }

  /**
   * Calls nothing on the launcher yet; scheduleRestart runs when the callback does.
   */
  restart(): DesktopSettingsPostResponse {
    return { response: ACCEPTED, afterResponse: () => this.#launcher.scheduleRestart() }
  }

  restartToRecovery(): DesktopSettingsPostResponse {
    return { response: ACCEPTED, afterResponse: () => this.#launcher.scheduleRecoveryRestart() }
  }

  reloadRenderer(): DesktopSettingsPostResponse {
    return { response: ACCEPTED, afterResponse: () => this.#launcher.reloadRenderer() }
  }

  /**
   * Runs before the answer, unlike the restarts, so a throw here can still become an error answer.
   */
  openTerminal(): DesktopAcceptance {
    this.#launcher.openTerminal()
    return ACCEPTED
  }

  toggleDeveloperTools(): DesktopAcceptance {
    this.#launcher.toggleDeveloperTools()
    return ACCEPTED
  }

  runMenuAction(action: DesktopMenuAction): DesktopAcceptance {
    this.#launcher.runMenuAction(action)
    return ACCEPTED
  }

  async exportDiagnostics(): Promise<DesktopAcceptance> {
    await this.#launcher.exportDiagnostics()
    return ACCEPTED
  }
}

/** Leaves out the folder, the bundles and the problem's text, which stay in the Host. */
function projectDesktopSettingsProfile(
  profile: DesktopProfileSummary,
  deletable: boolean,
): DesktopSettingsProfileView {
  const { name, exists, webCapable } = profile
  return { name, exists, webCapable, selectable: isSelectableProfile(profile), deletable }
}

/**
 * Both fields come from the one argument: a callback gives `restartRequired: true`, and undefined
 * gives false with nothing to run.
 */
function selection(restart?: () => void | Promise<void>): DesktopSettingsSelection {
  return {
    response: Object.freeze({ accepted: true, restartRequired: restart !== undefined }),
    afterResponse: restart,
  }
}
