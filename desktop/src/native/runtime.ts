/*
 * Holds together what one start of the desktop shell needs in Electron's main process: its window,
 * menus, dialogs, updates, boot health, restart and quit. A caller registers a spec with
 * `schedule`, then calls `mountScheduled`, which builds the window generation once per
 * registration; the disposer from `schedule` takes it down and frees the slot. Many methods just
 * forward to the current generation, the tray registry or the boot monitor. The locale, the
 * quitting flag and the generation are shared with those parts through callbacks that read the
 * fields at each call, so a part built early still sees later changes.
 */
import { app, type BrowserWindow, dialog, nativeTheme } from 'electron'
import { errorLog } from '../base/error-log.ts'
import { desktopProductVersion, outputPath } from '../base/package-paths.ts'
import { desktopError, errorMessage } from '../contracts/errors.ts'
import { type DesktopLocale, desktopLocaleFromLanguageTag } from '../contracts/locale.ts'
import type { DesktopLogger } from '../contracts/logging.ts'
import type { DesktopMenuAction } from '../contracts/menu-actions.ts'
import type { DesktopPlatform, DesktopThemeSource } from '../contracts/presentation.ts'
import type {
  DesktopNotification,
  DesktopProfileCreateRequest,
  DesktopRuntime,
  DesktopShellSpec,
  DesktopTerminalSpec,
  DesktopTrayItem,
  DesktopTrayItemRegistration,
  DesktopUpdateAdapter,
  RendererBootReport,
  SwitchUserSession,
} from '../contracts/runtime.ts'
import { shareInFlight } from '../contracts/single-run.ts'
import type { DesktopInstallationId } from '../contracts/updates.ts'
import type { WindowsVolumeQuery } from '../diagnostics/volumes/query.ts'
import { showDesktopMessageBox } from '../local-windows/dialog/dialog-window.ts'
import { revealOpenDialogs } from '../local-windows/dialog/size-and-reveal.ts'
import { openPath } from '../local-windows/open-path.ts'
import { revealApplication } from '../local-windows/reveal.ts'
import { ProfileCreateWindow } from '../profiles/windows/create-window.ts'
import { performDiagnosticExport } from './diagnostics-export.ts'
import type { CompatibilityShellActions } from './generation/compatibility-shell.ts'
import { NativeShellGeneration } from './generation/generation.ts'
import { RendererBootMonitor } from './health/boot-monitor.ts'
import type {
  DesktopRendererHealthGateOptions,
  FailedBootReport,
  RendererHealthFailureReason,
  RendererHealthVerdict,
} from './health/gate.ts'
import { FileMainWindowStateStore, type MainWindowStateStore } from './main-window/main-window-state.ts'
import { TrayRegistry } from './menus/tray-registry.ts'
import { type NativePlatformStrategy, nativePlatformStrategy } from './platform-strategy.ts'
import { askAboutFailedPlugins, askToConfirm, type RuntimeSurface } from './runtime-dialogs.ts'
import { launchTerminal } from './terminal-launch.ts'
import { type DesktopRestartKind, desktopRestartConfirmationCopy } from './texts/confirmation-texts.ts'
import { createUpdateAdapter, createUpdateArtifactCleanup, type UpdateRuntime } from './updates/adapter.ts'
import { windowsBuildNumber } from './windows-build.ts'
import { NativeWorkspaceAdmission } from './workspace-admission.ts'

/**
 * Read once when the module loads, so the update adapter, the shell's actions and the diagnostic
 * export all name the same version.
 */
const PRODUCT_VERSION = desktopProductVersion()

export interface NativeDesktopRuntimeOptions {
  /** The launcher's relaunch; a normal one without a target. */
  restart(target?: 'recovery' | 'safe-mode'): Promise<void>
  /** The launcher's own quit, for when the Host can no longer carry the request. It may be asked twice. */
  requestQuit(code: number): void | Promise<void>
  /** The application is about to end for an installer, which starts it again. */
  endForGood(): void
  /** Hears the start's boot verdict. `true` means that the launcher deals with a failed one itself. */
  onRendererBoot?(report: RendererBootReport): boolean | undefined
  readonly logger?: DesktopLogger
  readonly workspaceVolumeQuery?: WindowsVolumeQuery
  /**
   * Without one, each mount creates a file store in Electron's `userData` directory.
   */
  readonly mainWindowState?: MainWindowStateStore
  readonly installationId?: DesktopInstallationId
}

type SwitchUser = (session?: SwitchUserSession) => Promise<void>

/** The native shell of one start. It may be built before the platform is ready. */
export class NativeDesktopRuntime implements DesktopRuntime {
  readonly platform: DesktopPlatform
  /**
   * Stays undefined on every platform but win32.
   */
  readonly windowsBuild: number | undefined
  readonly updates: DesktopUpdateAdapter

  readonly #options: NativeDesktopRuntimeOptions
  readonly #strategy: NativePlatformStrategy
  readonly #surface: RuntimeSurface
  readonly #trayItems: TrayRegistry
  readonly #boot: RendererBootMonitor
  readonly #workspaces: NativeWorkspaceAdmission
  /**
   * Shares one `updateRuntime` with `updates`, and runs after a mount has succeeded.
   */
  readonly #offerUpdateArtifactCleanup: () => Promise<void>

  /**
   * English until `setLocalePreference` finds something else, which the mount does before it
   * builds a window.
   */
  #locale: DesktopLocale = 'en'
  /**
   * Goes from false to true and is never reset here. From then on restart requests are dropped.
   */
  #quitting = false
  /**
   * Doubles as the lock of `schedule`, and `#quit` compares against it to learn whether its start
   * is still the current one.
   */
  #spec: DesktopShellSpec | undefined
  /**
   * Keeps a rejected mount too, so asking again gives the same failure until the disposer clears
   * it.
   */
  #mountTask: Promise<void> | undefined
  /**
   * Set while the mount is still running, and undefined before it, after a failed mount and after
   * release. Callers must expect all of these.
   */
  #generation: NativeShellGeneration | undefined
  #profileCreator: ProfileCreateWindow | undefined
  #terminal: DesktopTerminalSpec | undefined
  /**
   * Outlives the generations: the disposer leaves it alone, so `show` can fall back on it and a
   * later mount can use it again.
   */
  #residentWindow: BrowserWindow | undefined
  #switchUser: SwitchUser | undefined

  constructor(options: NativeDesktopRuntimeOptions) {
    this.#options = options
    this.#strategy = nativePlatformStrategy(process.platform, options.logger)
    this.platform = this.#strategy.platform
    this.windowsBuild = this.platform === 'win32' ? windowsBuildNumber() : undefined

    const logError = errorLog(options.logger)
    this.#surface = {
      logError,
      locale: () => this.#locale,
      // The parent is looked up for each box. With no generation it is undefined, and the box
      // opens without a parent.
      showMessageBox: (box) => showDesktopMessageBox(box, this.#generation?.dialogParent()),
    }
    this.#trayItems = new TrayRegistry(() => this.#rebuildMenus(), logError)
    this.#boot = new RendererBootMonitor({
      logError,
      onRendererBoot: options.onRendererBoot,
      offerPluginRecovery: (report) => this.#offerPluginRecovery(report),
    })
    this.#workspaces = new NativeWorkspaceAdmission({
      ...this.#surface,
      platform: this.platform,
      canPickDirectory: this.#strategy.canPickDirectory,
      volumeQuery: options.workspaceVolumeQuery,
      showOpenDialog: (chooser) => {
        // Electron takes the parent as a separate first argument, hence the two calls. A parent
        // ties the chooser to that window; without one it stands alone.
        const parent = this.#generation?.dialogParent()
        return parent ? dialog.showOpenDialog(parent, chooser) : dialog.showOpenDialog(chooser)
      },
    })
    const updateRuntime: UpdateRuntime = {
      ...this.#surface,
      platform: this.#strategy,
      currentVersion: PRODUCT_VERSION,
      installationId: options.installationId,
      show: () => this.show(),
      revealDialogs: () => this.#revealDialogs(),
      invokeUpdateCheck: () => this.#trayItems.invokeUpdateCheck(),
      showSaveDialog: (chooser) => {
        const parent = this.#generation?.dialogParent()
        return parent ? dialog.showSaveDialog(parent, chooser) : dialog.showSaveDialog(chooser)
      },
      // Looked up at the time of the call, since no spec is registered yet when the constructor
      // runs.
      shellExit: () => this.#shellExit(),
    }
    this.updates = createUpdateAdapter(updateRuntime)
    this.#offerUpdateArtifactCleanup = createUpdateArtifactCleanup(updateRuntime)
  }

  // The window generation

  schedule(spec: DesktopShellSpec): () => Promise<void> {
    // The slot is free again only once the earlier disposer has reached its `finally` block.
    if (this.#spec) throw desktopError('a native shell generation is already registered')
    // Remembered at registration, before this start's page can change it, so that the release can
    // put it back.
    const { themeSource } = nativeTheme
    this.#spec = spec
    let disposed = false
    return async () => {
      // A second call returns at once; it does not wait for the first one to finish.
      if (disposed) return
      disposed = true
      // If the mount failed, awaiting it throws here as well. The `finally` still clears
      // everything, and the caller of the disposer gets the error.
      try {
        // A page that never arrives never ends its mount either, and recovery waits for this release.
        if (!this.rendererBootFailureReason) await this.#mountTask
      } finally {
        this.#profileCreator?.close()
        this.#profileCreator = undefined
        this.#generation?.release()
        this.#generation = undefined
        this.#mountTask = undefined
        // Lets the next `schedule` through and tells a pending `#quit` that its start is over.
        this.#spec = undefined
        // `setThemeSource` changes nothing on Linux, so there is nothing to put back there.
        if (this.platform !== 'linux') nativeTheme.themeSource = themeSource
      }
    }
  }

  /**
   * A missing spec comes back as a rejected promise, not as a throw, so callers handle it like a
   * failed mount.
   */
  mountScheduled(): Promise<void> {
    if (!this.#spec) return Promise.reject(desktopError('the Korvel shell plugin did not register a window'))
    // Two calls in a row share one promise, and `#mount` runs once.
    this.#mountTask ??= this.#mount(this.#spec)
    return this.#mountTask
  }

  /**
   * A generation takes precedence over the resident window. `isDestroyed` has to be asked first,
   * because Electron throws when `webContents` of a destroyed window is used.
   */
  show(): void {
    const resident = this.#residentWindow
    if (this.#generation) this.#generation.show()
    // It holds the sign-in or the transition page, or has nothing to show yet.
    else if (resident && !resident.isDestroyed() && resident.webContents.getURL()) revealApplication(resident)
  }

  /** For a command that is given again while its dialog is open, perhaps behind other windows. */
  #revealDialogs(): void {
    // There a modal dialog is a sheet, the system's own chooser too, and out of sight when its window is.
    if (this.platform === 'darwin') this.show()
    revealOpenDialogs()
  }

  /**
   * Without a generation the notification is dropped silently, unlike the commands below, which
   * throw.
   */
  notifyAttention(notification: DesktopNotification): void {
    this.#generation?.notifyAttention(notification)
  }

  /** For news that the page cannot give, so it shows whatever has the focus. */
  notifyFailure(notification: DesktopNotification): void {
    this.#generation?.notifyAttention(notification, { evenInFocus: true })
  }

  refreshBranding(productName: string): void {
    this.#generation?.refreshBranding(productName)
  }

  reloadRenderer(): void {
    this.#requireGeneration('renderer reload requires').reloadRenderer()
  }

  toggleDeveloperTools(): void {
    this.#requireGeneration('Developer Tools require').toggleDeveloperTools()
  }

  runMenuAction(action: DesktopMenuAction): void {
    this.#requireGeneration('application menu actions require').runMenuAction(action)
  }

  /**
   * Has to happen before the mount that should use the window, because `#mount` reads the field as
   * it builds the generation. A second adoption throws.
   */
  adoptResidentMainWindow(window: BrowserWindow): void {
    if (this.#residentWindow) throw desktopError('a resident main window is already adopted')
    this.#residentWindow = window
  }

  async #mount(spec: DesktopShellSpec): Promise<void> {
    // Comes first so that the menus of the new generation start in the right language. No
    // generation exists yet, so a change here refreshes only the application menu.
    this.setLocalePreference(spec.readLocalePreference())
    // The tray's quit is bound to this spec. Used after the start has ended, it still addresses
    // the old one, which `#quit` takes into account.
    const trayCommands = { show: () => this.show(), quit: () => this.#quit(spec, 0) }
    const generation = new NativeShellGeneration({
      platform: this.#strategy,
      spec,
      bridgeScriptPath: outputPath('preload.cjs'),
      logError: this.#surface.logError,
      mainWindowState: this.#options.mainWindowState ?? new FileMainWindowStateStore(app.getPath('userData')),
      chromeActions: this.#chromeActions(),
      residentWindow: this.#residentWindow,
      buildApplicationMenuItems: () => this.#trayItems.buildApplicationMenuItems(),
      buildTrayTemplate: () =>
        this.#trayItems.buildTrayTemplate(this.#locale, spec.productName, trayCommands),
      locale: () => this.#locale,
      isQuitting: () => this.#quitting,
      // Until the boot has been healthy, a broken renderer is a matter for the boot gate, not for
      // automatic recovery.
      canRecoverRenderer: () => this.#boot.bootedHealthy,
      stopRendererBootMonitoring: () => this.stopRendererBootMonitoring(),
      abortRendererBootMonitoring: (cause) => this.#boot.gate?.stop(cause),
      failRendererBoot: (error) => this.#boot.gate?.fail('renderer-failed', error),
    })
    // Assigned before `mount()` is awaited, so callbacks that run meanwhile, such as the lookup of
    // a dialog parent, already find it.
    this.#generation = generation
    try {
      await generation.mount()
    } catch (cause) {
      // The disposer does not wait for the mount once the boot has failed, so another generation
      // may be in place by now. Only this mount's own entry is removed.
      if (this.#generation === generation) this.#generation = undefined
      throw cause
    }
    // Reached only when the window has mounted; a failed mount leaves through the throw above.
    // Without a gate this does nothing.
    this.#boot.gate?.acceptNativeMount()
    // Not awaited, so the mount counts as finished without the cleanup.
    void this.#offerUpdateArtifactCleanup()
  }

  /**
   * Each action goes through the runtime's own methods, so it meets the generation that is current
   * when the user clicks.
   */
  #chromeActions(): CompatibilityShellActions {
    return {
      version: PRODUCT_VERSION,
      locale: () => this.#locale,
      openTerminal: () => this.openTerminal(),
      restart: () => this.requestRestart(),
      restartToRecovery: () => this.requestRecoveryRestart(),
      reload: () => this.reloadRenderer(),
      developerTools: () => this.toggleDeveloperTools(),
      checkForUpdates: async () => {
        // The registry answers false when it could not run a check. The error passes that on to
        // whoever invoked the action.
        if (!(await this.#trayItems.invokeUpdateCheck()))
          throw new Error('Desktop update check is unavailable')
      },
    }
  }

  /**
   * `subject` is the start of a sentence and must end in its verb: 'renderer reload requires'
   * gives 'renderer reload requires an active shell generation'.
   */
  #requireGeneration(subject: string): NativeShellGeneration {
    if (!this.#generation) throw desktopError(`${subject} an active shell generation`)
    return this.#generation
  }

  // Language, theme and menus

  get locale(): DesktopLocale {
    return this.#locale
  }

  setLocalePreference(preference: DesktopLocale | undefined): void {
    // No stored preference means the system's language.
    const locale = preference ?? desktopLocaleFromLanguageTag(app.getLocale())
    // Saves a rebuild of the menus. A first call that resolves to 'en' ends here, because the
    // field starts with that value.
    if (locale === this.#locale) return
    this.#locale = locale
    this.#rebuildMenus()
  }

  setThemeSource(source: DesktopThemeSource): void {
    // Without a generation the request is dropped, not kept for later.
    if (this.platform === 'linux' || !this.#generation) return
    nativeTheme.themeSource = source
    // A Mica backdrop keeps the previous palette until it is applied again.
    this.#generation.refreshThemeMaterial()
  }

  registerTrayItem(item: DesktopTrayItem): DesktopTrayItemRegistration {
    return this.#trayItems.register(item)
  }

  configureProfileDirectory(directory: string | undefined): void {
    this.#strategy.configureProfileDirectory(directory)
    // The tray menu is left as it is; only the application menu is refreshed.
    this.#strategy.refreshApplicationMenu(this.#trayItems.buildApplicationMenuItems())
  }

  #rebuildMenus(): void {
    // Skipped while there is no tray to refresh; the application menu below is updated even then.
    this.#generation?.refreshTrayMenu()
    this.#strategy.refreshApplicationMenu(this.#trayItems.buildApplicationMenuItems())
  }

  // Tools

  configureTerminal(spec: DesktopTerminalSpec): void {
    if (this.#terminal) throw desktopError('terminal profile is already configured')
    // A shallow copy: later changes to the caller's top-level fields have no effect, while nested
    // objects stay shared.
    this.#terminal = { ...spec }
  }

  /**
   * May be called before `configureTerminal`. `launchTerminal` then receives undefined and shows
   * the user an error.
   */
  openTerminal(): void {
    launchTerminal(this.#surface, this.#terminal)
  }

  /**
   * Field initialisers run before the constructor body, when `#surface` is still unset. The arrow
   * functions put off reading it until the first export.
   */
  readonly exportDiagnostics = shareInFlight(
    () => performDiagnosticExport(this.#surface, PRODUCT_VERSION),
    () => this.#revealDialogs(),
  )

  pickDirectory(): Promise<string | null> {
    return this.#workspaces.pickDirectory()
  }

  validateDirectory(path: string): Promise<boolean> {
    return this.#workspaces.validateDirectory(path)
  }

  openPath(path: string): Promise<string> {
    return openPath(path)
  }

  openProfileCreateWindow(request: DesktopProfileCreateRequest): void {
    // While a creation window is open it is used again and the new request is ignored. The locale
    // is fixed when the window is created.
    if (!this.#profileCreator?.isOpen)
      this.#profileCreator = new ProfileCreateWindow({ ...request, locale: this.#locale })
    this.#profileCreator.open()
  }

  // The health of the first renderer boot

  beginRendererBootMonitoring(
    options: DesktopRendererHealthGateOptions,
    timeoutMs?: number,
  ): Promise<RendererHealthVerdict> {
    return this.#boot.begin(options, timeoutMs)
  }

  /**
   * Undefined both when no gate exists and when the gate has not failed. The disposer from
   * `schedule` uses it to decide whether to wait for the mount.
   */
  get rendererBootFailureReason(): RendererHealthFailureReason | undefined {
    return this.#boot.gate?.failureReason
  }

  reportRendererBoot(report: RendererBootReport): void {
    // Reports from an incomplete page count neither for the boot gate nor for recovery.
    if (this.#generation?.isPageIncomplete) return
    this.#boot.gate?.report(report)
    this.#generation?.reportRendererRecovery(report)
  }

  stopRendererBootMonitoring(): void {
    this.#boot.gate?.stop()
  }

  cancelRendererBootForSwitch(): void {
    this.#boot.cancelForSwitch()
  }

  async #offerPluginRecovery(report: FailedBootReport): Promise<void> {
    const choice = await askAboutFailedPlugins(this.#surface, report)
    if (choice === 'terminal') this.openTerminal()
    // Still asks for confirmation, as any other restart does. Choices other than these two do
    // nothing.
    if (choice === 'restart') await this.requestRestart()
  }

  // Ending the start

  requestRestart(): Promise<void> {
    return this.#requestRestart('normal')
  }

  requestRecoveryRestart(): Promise<void> {
    return this.#requestRestart('recovery')
  }

  requestSafeModeRestart(): Promise<void> {
    return this.#requestRestart('safe-mode')
  }

  /**
   * The latest handler replaces an earlier one, and until one is bound `switchUser` rejects.
   */
  bindSwitchUser(handler: SwitchUser): void {
    this.#switchUser = handler
  }

  async switchUser(session?: SwitchUserSession): Promise<void> {
    if (!this.#switchUser) throw desktopError('in-place user switching is unavailable in this boot mode')
    await this.#switchUser(session)
  }

  /** From the user's request on, which may take a while to come back from the Host. */
  get quitting(): boolean {
    return this.#quitting
  }

  /**
   * Quits nothing itself. The flag is set first, so `isQuitting` already answers true while
   * recovery and boot monitoring are being stopped.
   */
  prepareToQuit(): void {
    this.#quitting = true
    this.#generation?.stopRendererRecovery()
    this.stopRendererBootMonitoring()
  }

  async #requestRestart(kind: DesktopRestartKind): Promise<void> {
    // A request during a quit resolves without a dialog and without a restart.
    if (!this.#quitting) await this.#confirmAndRestart(kind)
  }

  /** One confirmation at a time, whatever the kinds; the first request's kind wins. */
  readonly #confirmAndRestart = shareInFlight(
    async (kind: DesktopRestartKind) => {
      if (await askToConfirm(this.#surface, 'question', desktopRestartConfirmationCopy(this.#locale, kind))) {
        // The launcher expects no target for a normal restart, so 'normal' becomes undefined,
        // while 'recovery' and 'safe-mode' pass unchanged. A declined dialog simply resolves.
        await this.#options.restart(kind === 'normal' ? undefined : kind)
      }
    },
    () => this.#revealDialogs(),
  )

  #shellExit(): (() => Promise<void>) | undefined {
    // Captured now, so the returned function quits the start it was asked for, even if it is
    // called later.
    const spec = this.#spec
    if (!spec) return undefined
    return () => {
      // Comes before the quit request, so the launcher knows that an installer takes over by the
      // time the quit reaches it.
      this.#options.endForGood()
      return this.#quit(spec, 0)
    }
  }

  /** The request travels through the Host. The user must be able to quit when that is dead or blocked. */
  async #quit(spec: DesktopShellSpec, code: number): Promise<void> {
    // Set before the Host answers, so a restart asked for in the meantime is already ignored.
    this.#quitting = true
    try {
      await spec.requestQuit(code)
    } catch (cause) {
      // The end of this start cuts off the answer too.
      if (this.#spec !== spec) return
      this.#surface.logError(`the Host could not pass on the quit request: ${errorMessage(cause)}`)
      // Only reached when the Host refused while this start is still current. The launcher gets
      // the same exit code.
      await this.#options.requestQuit(code)
    }
  }
}
