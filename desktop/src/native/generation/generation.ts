/*
 * Builds the product window, the page inside it and the tray for one shell, and takes them down
 * again on release. mount obtains the window, attaches its behaviour and supervisor, loads the
 * page and then creates the tray. Steps that need undoing push onto a shared list, which release
 * runs from the end; a mount that fails releases what it has built and rethrows. An instance can
 * be mounted once. Without a live window, show and notifyAttention do nothing, while a renderer
 * reload or a menu action throws.
 */
import {
  BrowserWindow,
  Menu,
  type MenuItemConstructorOptions,
  nativeTheme,
  screen,
  Tray,
  type WebContents,
} from 'electron'
import type { LogError } from '../../base/error-log.ts'
import { desktopError } from '../../contracts/errors.ts'
import type { DesktopLocale } from '../../contracts/locale.ts'
import type { DesktopMenuAction } from '../../contracts/menu-actions.ts'
import type { DesktopNotification, DesktopShellSpec, RendererBootReport } from '../../contracts/runtime.ts'
import { isAbortedLoad } from '../../local-windows/aborted-load.ts'
import { listen } from '../../local-windows/listen.ts'
import { SANDBOXED_PAGE } from '../../local-windows/page-security.ts'
import { applicationNeedsReveal } from '../../local-windows/reveal.ts'
import { desktopWindowOptions, lendVibrancy } from '../main-window/main-window-options.ts'
import type { MainWindowStateStore } from '../main-window/main-window-state.ts'
import { runMenuAction, toggleDeveloperTools } from '../menus/menu-actions.ts'
import type { NativePlatformStrategy } from '../platform-strategy.ts'
import { authenticateRendererSession, installRendererAccessHeader } from './access-header.ts'
import { BoundsKeeper } from './bounds-keeper.ts'
import { CompatibilityShell, type CompatibilityShellActions } from './compatibility-shell.ts'
import { loadIcon, prepareTrayIcon } from './icons.ts'
import { installNavigationPolicy } from './navigation-policy.ts'
import { NetworkChanges } from './network-changes.ts'
import { RendererSupervisor } from './renderer-supervisor.ts'
import { WindowBehaviour } from './window-behaviour.ts'
import { installZoomKeys } from './zoom-keys.ts'

/**
 * Should be a plain object: it is spread into the supervisor's options, which would lose methods
 * that live on a prototype, and isQuitting is handed on detached from it.
 */
export interface NativeShellGenerationOptions {
  readonly platform: NativePlatformStrategy
  readonly spec: DesktopShellSpec
  readonly bridgeScriptPath: string
  readonly logError: LogError
  readonly mainWindowState: MainWindowStateStore
  readonly chromeActions: CompatibilityShellActions
  /** The launcher's sign-in window. It is used where the mode allows, and outlives the generation. */
  readonly residentWindow?: BrowserWindow
  buildApplicationMenuItems(): MenuItemConstructorOptions[]
  /**
   * Called again at each tray refresh, so the menu reflects the state at that moment.
   */
  buildTrayTemplate(): MenuItemConstructorOptions[]
  locale(): DesktopLocale
  isQuitting(): boolean
  /** True once the first renderer boot was healthy. */
  canRecoverRenderer(): boolean
  /**
   * Called by release, so also after a failed mount, where abortRendererBootMonitoring has already
   * been given the cause.
   */
  stopRendererBootMonitoring(): void
  abortRendererBootMonitoring(cause: unknown): void
  failRendererBoot(error: string): void
}

interface Mounted {
  readonly window: BrowserWindow
  readonly behaviour: WindowBehaviour
  readonly supervisor: RendererSupervisor
  /** Shows the product page: the content view's in an isolated mode, else the window's own. */
  readonly renderer: WebContents
  readonly compatibilityShell: CompatibilityShell | undefined
}

/** One product window and one tray, for one scheduled shell. */
export class NativeShellGeneration {
  readonly #options: NativeShellGenerationOptions
  /** Undoes the mount, last step first. */
  readonly #undo: (() => void)[] = []
  /**
   * Only moves forward. It leaves 'created' before the first await, so a second mount is refused
   * while the first still runs, and a mount in progress can see that it was released.
   */
  #phase: 'created' | 'in-use' | 'released' = 'created'
  #mounted: Mounted | undefined
  #networkChanges: NetworkChanges | undefined
  #tray: Tray | undefined

  constructor(options: NativeShellGenerationOptions) {
    this.#options = options
  }

  /**
   * With nothing mounted the test yields undefined, and the second branch then returns the equally
   * undefined #mounted.
   */
  get #live(): Mounted | undefined {
    return this.#mounted?.window.isDestroyed() ? undefined : this.#mounted
  }

  /**
   * Resolves once the page has a document or its load has ended, which is earlier than a healthy
   * boot; that is reported separately through reportRendererRecovery.
   */
  async mount(): Promise<void> {
    if (this.#phase !== 'created') throw desktopError('native shell generation is already mounted')
    this.#phase = 'in-use'
    try {
      // Set before the page loads, so show and dialogParent already work during the load.
      this.#mounted = this.#buildWindow()
      await this.#loadProductPage(this.#mounted)
      // Last, so that no command can be chosen before there is a page.
      this.#createTray()
      this.#live?.supervisor.start()
    } catch (cause) {
      // Goes before release, which stops the monitoring and would leave the cause unheard.
      this.#options.abortRendererBootMonitoring(cause)
      this.release()
      throw cause
    }
  }

  /**
   * Serves the tray click and is handed to the behaviour and the supervisor as well. The offer of
   * recovery is not awaited, so the caller gets control back at once.
   */
  show(): void {
    this.#live?.behaviour.reveal()
    this.#live?.supervisor.reviveEndedPages()
    void this.#live?.supervisor.offerRecovery()
  }

  /** The window that a dialog is modal to. On macOS that dialog is a sheet, out of sight when its window is. */
  dialogParent(): BrowserWindow | undefined {
    if (!this.#live) return undefined
    const { window, behaviour } = this.#live
    const { platform } = this.#options.platform
    if (platform === 'darwin' && applicationNeedsReveal(window, platform)) behaviour.reveal()
    return window
  }

  notifyAttention(notification: DesktopNotification, options?: { evenInFocus: boolean }): void {
    this.#live?.behaviour.notifyAttention(notification, options)
  }

  /**
   * The tray exists only from the end of the mount, and the window may be gone before it, so each
   * is updated on its own.
   */
  refreshBranding(productName: string): void {
    if (this.#live) this.#live.window.accessibleTitle = productName
    this.#tray?.setToolTip(productName)
  }

  /**
   * The title bar page is sent its state along with the new menu, since that state carries the
   * locale too.
   */
  refreshTrayMenu(): void {
    this.#mounted?.compatibilityShell?.refresh()
    this.#tray?.setContextMenu(Menu.buildFromTemplate(this.#options.buildTrayTemplate()))
  }

  refreshThemeMaterial(): void {
    const { platform, spec } = this.#options
    if (this.#live) platform.refreshThemeMaterial(this.#live.window, spec.material)
  }

  reloadRenderer(): void {
    this.#require('renderer reload requires').supervisor.reloadRenderer()
  }

  /** Whether the page lacks something for its boot and is about to be replaced. Its report counts for nothing then. */
  get isPageIncomplete(): boolean {
    return this.#networkChanges?.isPageIncomplete ?? false
  }

  reportRendererRecovery(report: RendererBootReport): void {
    this.#networkChanges?.pageBooted()
    this.#mounted?.supervisor.report(report)
  }

  stopRendererRecovery(): void {
    this.#mounted?.supervisor.stop()
  }

  toggleDeveloperTools(): void {
    const { renderer } = this.#require('Developer Tools require')
    if (!renderer.isDestroyed()) toggleDeveloperTools(renderer)
  }

  runMenuAction(action: DesktopMenuAction): void {
    const { window, renderer } = this.#require('application menu actions require')
    // In an isolated mode the page lives in a view of its own and can be gone while the window
    // still stands.
    if (renderer.isDestroyed()) return
    const { spec, platform } = this.#options
    runMenuAction(action, {
      window,
      renderer,
      productName: spec.productName,
      profilePath: platform.profilePath,
    })
  }

  /**
   * Can be called in any phase, and only the first call acts. The fields are cleared before the
   * undo steps, so a step that leads back into show finds nothing live. Running backwards, the
   * tray goes first, then the page's listeners, the supervisor, the behaviour and the title bar,
   * and last a window created here.
   */
  release(): void {
    if (this.#phase === 'released') return
    this.#phase = 'released'
    this.#options.stopRendererBootMonitoring()
    this.#mounted = undefined
    this.#tray = undefined
    for (const undo of this.#undo.splice(0).reverse()) undo()
  }

  /**
   * The subject begins the message: 'renderer reload requires' becomes 'renderer reload requires a
   * mounted window'.
   */
  #require(subject: string): Mounted {
    if (!this.#live) throw desktopError(`${subject} a mounted window`)
    return this.#live
  }

  #buildWindow(): Mounted {
    const { platform: strategy, spec, bridgeScriptPath, chromeActions, isQuitting } = this.#options
    const { platform } = strategy
    // On Linux, and in 'advanced' mode elsewhere, the window shows the page itself. Otherwise the
    // page gets a view below our title bar.
    const isolated = spec.mode !== 'advanced' && platform !== 'linux'
    const bounds = new BoundsKeeper(this.#options.mainWindowState, this.#options.logError)
    // Reads the saved bounds into the keeper, which then goes to WindowBehaviour. Knowing them, it
    // skips the write for a window that has not moved.
    const window = this.#obtainWindow(isolated, bounds)

    window.accessibleTitle = spec.windowTitle
    strategy.configureWindow(window)
    strategy.refreshThemeMaterial(window, spec.material)
    if (platform === 'win32') {
      // An application menu older than the window would paint inside it.
      window.setAutoHideMenuBar(true)
      window.setMenuBarVisibility(false)
    }

    const compatibilityShell = isolated
      ? new CompatibilityShell(window, spec, platform, bridgeScriptPath, chromeActions)
      : undefined
    this.#undo.push(() => compatibilityShell?.dispose())
    const behaviour = new WindowBehaviour(window, { platform, bounds, isQuitting, show: () => this.show() })
    this.#undo.push(() => behaviour.dispose())
    const renderer = compatibilityShell?.content ?? window.webContents
    const supervisor = new RendererSupervisor({
      ...this.#options,
      window,
      renderer,
      chrome: compatibilityShell?.chrome,
      url: spec.url,
      show: () => this.show(),
    })
    this.#undo.push(() => supervisor.dispose())
    return { window, behaviour, supervisor, compatibilityShell, renderer }
  }

  /**
   * Creates a window or takes over the resident one. The saved bounds are read in both cases, but
   * only a new window is opened with them.
   */
  #obtainWindow(isolated: boolean, bounds: BoundsKeeper): BrowserWindow {
    const { platform: strategy, spec, bridgeScriptPath, residentWindow } = this.#options
    // Throws for an icon that cannot be loaded, before there is a window to take down.
    const icon = loadIcon('application', spec.iconPath)
    strategy.configureApplication(icon, spec.productName, this.#options.buildApplicationMenuItems())
    if (strategy.platform !== 'linux') nativeTheme.themeSource = spec.readThemeSource()
    const minimum = { width: spec.minWidth, height: spec.minHeight }
    // The display is the one that matches the saved bounds best now, so bounds from a monitor that
    // has been unplugged are fitted to one that is present.
    const restored = bounds.restore(minimum, (saved) => screen.getDisplayMatching(saved).workArea)
    // The web preferences of a window are fixed when it is created, so an isolated mode needs a
    // new one. No destroy is pushed for the resident window, as it must outlive this generation.
    if (residentWindow && !isolated) {
      if (spec.material === 'transparent') this.#undo.push(lendVibrancy(residentWindow))
      return residentWindow
    }

    // The later spreads win: the isolated webPreferences replace the whole object from
    // desktopWindowOptions, and restored bounds replace the default size. With nothing saved,
    // spreading undefined adds nothing.
    const window = new BrowserWindow({
      ...desktopWindowOptions(spec, icon, strategy.platform, bridgeScriptPath),
      // The window's own document stays empty then, and gets neither the bridge nor the page's storage.
      ...(isolated
        ? { webPreferences: { ...SANDBOXED_PAGE, partition: 'tovu-desktop-compatibility-host' } }
        : {}),
      ...restored,
    })
    // destroy skips the close event, so no close handler can keep the window open.
    this.#undo.push(() => {
      if (!window.isDestroyed()) window.destroy()
    })
    return window
  }

  async #loadProductPage({ behaviour, renderer, compatibilityShell }: Mounted): Promise<void> {
    const { spec, logError } = this.#options
    const { origin } = new URL(spec.url)
    // Goes in before the product page is asked for, so that its first navigation already falls
    // under the policy.
    this.#undo.push(installNavigationPolicy(renderer, origin, logError))
    // Both pages are given renderer as the target, so zoom keys pressed in the title bar act on
    // the product page.
    for (const page of compatibilityShell ? [renderer, compatibilityShell.chrome] : [renderer]) {
      this.#undo.push(installZoomKeys(page, renderer))
    }

    await compatibilityShell?.load()
    await authenticateRendererSession(renderer, spec)
    this.#refuseIfReleased()
    // Has to precede loadURL, or the page's first request would go out before the header is
    // installed.
    this.#undo.push(installRendererAccessHeader(renderer, origin, spec.rendererAccessHeader))
    behaviour.revealAtStartup()
    // The load ends with the last picture, which may never come. Once there is a document, its boot report decides.
    const arrived = Promise.withResolvers<void>()
    this.#undo.push(listen(renderer, { 'did-navigate': arrived.resolve }))
    const networkChanges = new NetworkChanges(renderer, spec.url)
    this.#networkChanges = networkChanges
    this.#undo.push(() => networkChanges.dispose())
    // A passing failure counts as a finished load and lets the mount go on. For a destroyed page
    // it is thrown all the same, since nothing can load there again.
    const loaded = renderer.loadURL(spec.url).catch((cause: unknown) => {
      // Any navigation of the page aborts its load, even one that is refused. A lost document is asked for again.
      const isPassing = isAbortedLoad(cause) || networkChanges.isPageIncomplete
      if (!isPassing || renderer.isDestroyed()) throw cause
    })
    // The first to settle decides. A load that fails after did-navigate no longer ends the mount,
    // and race has already taken care of its rejection.
    await Promise.race([arrived.promise, loaded])
    this.#refuseIfReleased()
    // With two views in the window, the keyboard has to be given to the product page explicitly.
    if (compatibilityShell) renderer.focus()
  }

  /** A mount that was given up on may still wake, and nobody would undo its further steps. */
  #refuseIfReleased(): void {
    if (this.#phase === 'released') throw desktopError('native shell generation was released while mounting')
  }

  #createTray(): void {
    const { spec, platform } = this.#options
    const tray = new Tray(prepareTrayIcon(spec.trayIcons, platform.platform))
    // Set before refreshTrayMenu, which reaches the tray through this field.
    this.#tray = tray
    // Undone in reverse, so the click listener is removed while the tray still exists.
    this.#undo.push(() => tray.destroy(), listen(tray, { click: () => this.show() }))
    tray.setToolTip(spec.productName)
    this.refreshTrayMenu()
  }
}
