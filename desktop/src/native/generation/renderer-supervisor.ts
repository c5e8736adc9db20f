import { app, type BrowserWindow, dialog, type RenderProcessGoneDetails, type WebContents } from 'electron'
import type { LogError } from '../../base/error-log.ts'
import { errorMessage } from '../../contracts/errors.ts'
import type { DesktopLocale } from '../../contracts/locale.ts'
import type { RendererBootReport } from '../../contracts/runtime.ts'
import { formatDesktopExitCode } from '../../diagnostics/crashes/process-watchers.ts'
import { LOAD_ABORTED } from '../../local-windows/aborted-load.ts'
import { listen } from '../../local-windows/listen.ts'
import { DesktopRendererRecovery } from '../renderer/reload.ts'
import { RENDERER_SURFACE_PROBE } from '../renderer/surface-probe.ts'
import { RendererSurfaceWatchdog } from '../renderer/watchdog.ts'
import { rendererRecoveryCopy } from '../texts/confirmation-texts.ts'
import { logRendererHangForensics } from './hang-report.ts'
import { NETWORK_CHANGED } from './network-changes.ts'

export interface RendererSupervisorOptions {
  readonly window: BrowserWindow
  readonly renderer: WebContents
  /** The compatibility chrome's page, in an isolated mode. */
  readonly chrome: WebContents | undefined
  readonly url: string
  readonly logError: LogError
  locale(): DesktopLocale
  isQuitting(): boolean
  /** Whether the first boot was healthy. Until then a failing page fails the start instead. */
  canRecoverRenderer(): boolean
  failRendererBoot(error: string): void
  show(): void
}

/** Keeps the product page working under the same Host: it reloads a page that is dead, blank or stuck. */
export class RendererSupervisor {
  readonly #options: RendererSupervisorOptions
  readonly #recovery: DesktopRendererRecovery
  readonly #watchdog: RendererSurfaceWatchdog
  readonly #stopListening: (() => void)[]
  /** The pages that the current automatic reload is still waiting for. */
  #loading = new Set<WebContents>()
  /** The pages whose process someone meant to end. They stay dead until the user turns to the window. */
  readonly #ended = new Set<WebContents>()
  #disposed = false
  #prompting = false
  #unresponsive = false
  #expectingCrash = false

  constructor(options: RendererSupervisorOptions) {
    const { window, renderer, logError } = options
    this.#options = options
    this.#recovery = new DesktopRendererRecovery({
      available: () => this.#available,
      // Nobody can look at a page that is still loading, and a lost picture can keep it so.
      requireSurface: () => this.#onScreen && !renderer.isLoadingMainFrame(),
      reload: () => this.#reloadAllPages(),
      log: logError,
      exhausted: () => {
        this.#logForensics(this.#recovery.detail ?? 'renderer recovery exhausted')
        void this.offerRecovery()
      },
    })
    this.#watchdog = new RendererSurfaceWatchdog({
      active: () => this.#canProbe,
      probe: () => renderer.executeJavaScript(RENDERER_SURFACE_PROBE),
      healthy: () => this.#recovery.confirmSurface(),
      hidden: () => this.#recovery.surfaceBecameHidden(),
      failed: (detail, unresponsive) => {
        logError(detail)
        this.#unresponsive = unresponsive
        this.#logForensics(detail)
        this.#recovery.fail(detail)
      },
    })

    const changed = () => {
      this.#watchdog.reset()
      this.#recovery.visibilityChanged()
    }
    const revive = () => this.reviveEndedPages()
    this.#stopListening = [
      listen(app, { activate: revive }),
      listen(window, { focus: revive }),
      listen(window, { hide: changed, minimize: changed, show: changed, restore: changed }),
      listen(renderer, { 'did-start-loading': () => this.#watchdog.reset() }),
      ...this.#pages.map((page) => this.#watch(page)),
    ]
  }

  start(): void {
    this.#watchdog.start()
  }

  report(report: RendererBootReport): void {
    this.#recovery.report(report)
  }

  reloadRenderer(): void {
    const { renderer } = this.#options
    this.#watchdog.reset()
    // A stuck page would never get round to unloading.
    if (this.#unresponsive) {
      this.#unresponsive = false
      this.#expectingCrash = true
      renderer.forcefullyCrashRenderer()
    }
    renderer.reloadIgnoringCache()
  }

  /** Leaves a living page alone, since a reload loses what the user has typed. */
  reviveEndedPages(): void {
    if (!this.#available) return
    for (const page of this.#ended) {
      this.#ended.delete(page)
      page.reloadIgnoringCache()
    }
  }

  /** Does nothing unless the budget is spent. The system's own box, because our pages may be what is failing. */
  async offerRecovery(): Promise<void> {
    if (this.#prompting || !this.#available || !this.#recovery.exhausted) return
    const { window, locale, show, logError } = this.#options
    const { title, message, detail, confirm, cancel } = rendererRecoveryCopy[locale()]
    this.#prompting = true
    try {
      show()
      const { response } = await dialog.showMessageBox(window, {
        type: 'warning',
        title,
        message,
        detail: `${detail}\n\n${this.#recovery.detail}`,
        buttons: [confirm, cancel],
        defaultId: 0,
        cancelId: 1,
        noLink: true,
      })
      if (response === 0 && this.#available) this.#recovery.retry()
    } catch (cause) {
      logError(`renderer recovery failed: ${errorMessage(cause)}`)
    } finally {
      this.#prompting = false
    }
  }

  stop(): void {
    this.#watchdog.stop()
    this.#recovery.stop()
  }

  dispose(): void {
    this.#disposed = true
    this.stop()
    for (const stop of this.#stopListening) stop()
  }

  get #pages(): WebContents[] {
    const { chrome, renderer } = this.#options
    return chrome ? [chrome, renderer] : [renderer]
  }

  get #available(): boolean {
    return !this.#disposed && !this.#options.isQuitting() && !this.#options.window.isDestroyed()
  }

  get #onScreen(): boolean {
    const { window } = this.#options
    return this.#available && window.isVisible() && !window.isMinimized()
  }

  get #canProbe(): boolean {
    const { renderer, canRecoverRenderer } = this.#options
    if (!this.#onScreen || !canRecoverRenderer() || !this.#recovery.canProbeSurface) return false
    return !renderer.isDestroyed() && !renderer.isLoadingMainFrame()
  }

  #watch(page: WebContents): () => void {
    return listen(page, {
      'render-process-gone': (_event, details) => this.#processGone(page, details),
      'did-start-loading': () => this.#ended.delete(page),
      'did-fail-load': (_event, code, description, _url, isMainFrame) => {
        this.#options.logError(`renderer failed to load (${code}: ${description})`)
        if (isMainFrame && code !== LOAD_ABORTED && code !== NETWORK_CHANGED)
          this.#fail(`renderer main frame failed to load (${code}: ${description})`)
      },
      'did-navigate': () => {
        if (page === this.#options.renderer) this.#expectingCrash = false
        if (this.#loading.delete(page) && this.#loading.size === 0) this.#recovery.loaded()
      },
    })
  }

  #processGone(page: WebContents, { reason, exitCode }: RenderProcessGoneDetails): void {
    this.#watchdog.reset()
    if (this.#expectingCrash && (reason === 'crashed' || reason === 'killed')) {
      this.#expectingCrash = false
      return
    }
    const text = `renderer process gone (reason: ${reason}, exitCode: ${formatDesktopExitCode(exitCode)})`
    this.#options.logError(text)
    // Someone meant these two: the system is shutting down, or the user ended the process.
    if (reason === 'clean-exit' || reason === 'killed') {
      this.#ended.add(page)
      this.#options.failRendererBoot(text)
    } else this.#fail(text)
  }

  #fail(text: string): void {
    this.#options.failRendererBoot(text)
    if (this.#options.canRecoverRenderer()) this.#recovery.fail(text)
  }

  #reloadAllPages(): void {
    this.#loading = new Set(this.#pages)
    this.#options.chrome?.reloadIgnoringCache()
    this.reloadRenderer()
  }

  #logForensics(reason: string): void {
    void logRendererHangForensics(this.#options, this.#recovery, reason, this.#unresponsive)
  }
}
