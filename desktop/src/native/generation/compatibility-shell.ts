/*
 * Lays a product view and a title bar view into one window and answers the commands that the title
 * bar page sends over IPC. The constructor builds both views, registers the handler and listeners
 * and does a first layout; load then fetches the title bar document, while the product page is
 * left for the caller to load. Window events and the popup state lead to #layOut, which takes its
 * bounds from chromeLayout. After dispose, commands are refused, and messages and layouts are
 * dropped.
 */
import {
  type BrowserWindow,
  type IpcMainInvokeEvent,
  type Rectangle,
  type WebContents,
  WebContentsView,
} from 'electron'
import { outputPath } from '../../base/package-paths.ts'
import {
  CHROME_COMMAND_CHANNEL,
  CHROME_DISMISS_CHANNEL,
  CHROME_STATE_CHANNEL,
  type CompatibilityChromeState,
} from '../../contracts/compatibility-chrome.ts'
import { desktopError } from '../../contracts/errors.ts'
import type { DesktopLocale } from '../../contracts/locale.ts'
import type { DesktopPlatform } from '../../contracts/presentation.ts'
import type { DesktopShellSpec } from '../../contracts/runtime.ts'
import { listen, refuse } from '../../local-windows/listen.ts'
import { localPageUrl } from '../../local-windows/local-window.ts'
import { SANDBOXED_PAGE } from '../../local-windows/page-security.ts'
import {
  DESKTOP_RENDERER_SESSION_PARTITION,
  TRANSPARENT_BACKGROUND,
} from '../main-window/main-window-options.ts'
import { sameMainWindowBounds } from '../main-window/main-window-state.ts'
import { chromeLayout } from './chrome-layout.ts'

/**
 * What the title bar's commands lead to. The locale is a method because it is read anew for each
 * state sent; the version is a plain value.
 */
export interface CompatibilityShellActions {
  readonly version: string
  locale(): DesktopLocale
  openTerminal(): void
  restart(): Promise<void>
  restartToRecovery(): Promise<void>
  reload(): void
  developerTools(): void
  checkForUpdates(): Promise<void>
}

/**
 * Splits the window into two views: the product page, and above it a transparent one with our own title bar.
 * No plugin can restyle or reach that one. It grows over the whole window while it shows a popup.
 */
export class CompatibilityShell {
  readonly content: WebContents
  readonly chrome: WebContents
  readonly #window: BrowserWindow
  readonly #spec: DesktopShellSpec
  readonly #platform: DesktopPlatform
  readonly #actions: CompatibilityShellActions
  readonly #contentView: WebContentsView
  readonly #chromeView: WebContentsView
  readonly #documentUrl = localPageUrl('compatibility-chrome')
  /**
   * The bounds last given to each view, so that a run of window events does not set the same ones
   * again.
   */
  readonly #placed = new Map<WebContentsView, Rectangle>()
  readonly #stopListening: (() => void)[]
  /**
   * Kept between layouts, so a resize under an open popup leaves the title bar view over the whole
   * window.
   */
  #expanded = false
  #disposed = false

  constructor(
    window: BrowserWindow,
    spec: DesktopShellSpec,
    platform: DesktopPlatform,
    bridgeScriptPath: string,
    actions: CompatibilityShellActions,
  ) {
    this.#window = window
    this.#spec = spec
    this.#platform = platform
    this.#actions = actions
    this.#contentView = createContentView(spec, platform, bridgeScriptPath)
    this.#chromeView = createChromeView()
    this.content = this.#contentView.webContents
    this.chrome = this.#chromeView.webContents
    // A child added later lies on top, so the title bar view has to come second to cover the page
    // when it grows.
    window.contentView.addChildView(this.#contentView)
    window.contentView.addChildView(this.#chromeView)

    this.chrome.setWindowOpenHandler(() => ({ action: 'deny' }))
    this.chrome.ipc.handle(CHROME_COMMAND_CHANNEL, (event, command: unknown) => this.#serve(event, command))
    this.#stopListening = this.#listen()
    this.#layOut()
  }

  load(): Promise<void> {
    return this.chrome.loadURL(this.#documentUrl)
  }

  refresh(): void {
    this.#send(CHROME_STATE_CHANNEL, this.#state())
  }

  /**
   * Runs once, whether the owner or the window's closed event calls first. The window or a page
   * may be gone by then, so each is checked before it is touched.
   */
  dispose(): void {
    if (this.#disposed) return
    this.#disposed = true
    for (const stop of this.#stopListening) stop()
    if (!this.chrome.isDestroyed()) this.chrome.ipc.removeHandler(CHROME_COMMAND_CHANNEL)
    if (!this.#window.isDestroyed()) {
      this.#window.contentView.removeChildView(this.#chromeView)
      this.#window.contentView.removeChildView(this.#contentView)
    }
    // Taking a view out of the window does not end its page. Closing without the beforeunload step
    // keeps a page from holding itself open.
    for (const page of [this.chrome, this.content]) {
      if (!page.isDestroyed()) page.close({ waitForBeforeUnload: false })
    }
  }

  #listen(): (() => void)[] {
    const layOut = () => this.#layOut()
    // A title bar page that has crashed or is loading anew cannot ask to collapse, and its grown
    // view would go on covering the product page.
    const collapse = () => this.#expand(false)
    // Tells the page to drop its popup and shrinks the view at once, without waiting for the page
    // to answer with a collapse.
    const dismiss = () => {
      this.#send(CHROME_DISMISS_CHANNEL)
      collapse()
    }
    return [
      listen(this.#window, {
        resize: layOut,
        restore: layOut,
        show: layOut,
        'enter-full-screen': layOut,
        'leave-full-screen': layOut,
        blur: dismiss,
        hide: dismiss,
        closed: () => this.dispose(),
      }),
      listen(this.chrome, {
        'render-process-gone': collapse,
        'did-start-loading': collapse,
        'will-navigate': refuse,
        'will-redirect': refuse,
        'will-attach-webview': refuse,
      }),
    ]
  }

  #serve({ sender, senderFrame }: IpcMainInvokeEvent, command: unknown): unknown {
    // The order matters: a missing senderFrame fails the comparison with mainFrame before its url
    // is read. The URL must match exactly, so even an added hash is refused.
    const trusted =
      !this.#disposed &&
      sender === this.chrome &&
      senderFrame === sender.mainFrame &&
      senderFrame.url === this.#documentUrl
    if (!trusted) throw desktopError('untrusted chrome sender')
    // A promise returned from here is awaited by the IPC handler, so the page's invoke settles
    // with the outcome of the action.
    switch (command) {
      case 'state':
        return this.#state()
      case 'expand':
      case 'collapse':
        return this.#expand(command === 'expand')
      case 'terminal':
        return this.#actions.openTerminal()
      case 'reload':
        return this.#actions.reload()
      case 'developer':
        return this.#actions.developerTools()
      case 'check-for-updates':
        return this.#actions.checkForUpdates()
      case 'restart':
        return this.#actions.restart()
      case 'restart-recovery':
        return this.#actions.restartToRecovery()
      default:
        throw desktopError('unsupported chrome command')
    }
  }

  #state(): CompatibilityChromeState {
    return {
      mode: this.#spec.mode === 'extended' ? 'extended' : 'compatibility',
      locale: this.#actions.locale(),
      platform: this.#platform,
      version: this.#actions.version,
      material: this.#spec.material,
    }
  }

  #send(channel: string, ...payload: unknown[]): void {
    if (!this.#disposed && !this.chrome.isDestroyed()) this.chrome.send(channel, ...payload)
  }

  /**
   * The flag is set even when the layout is skipped, as around a minimise on Windows, and the next
   * layout that goes through applies it.
   */
  #expand(expanded: boolean): void {
    this.#expanded = expanded
    this.#layOut()
  }

  #layOut(): void {
    if (this.#disposed || this.#window.isDestroyed()) return
    // The content area leaves out the native frame, so the views count from 0,0 inside it. At 1280
    // by 840 the title bar view is 36 high, or 840 when expanded.
    const [width = 0, height = 0] = this.#window.getContentSize()
    const layout = chromeLayout(
      this.#platform,
      { width, height, minimized: this.#window.isMinimized() },
      this.#expanded,
    )
    if (!layout) return
    this.#place(this.#contentView, layout.content)
    this.#place(this.#chromeView, layout.chrome)
  }

  #place(view: WebContentsView, bounds: Rectangle): void {
    const placed = this.#placed.get(view)
    if (placed && sameMainWindowBounds(placed, bounds)) return
    this.#placed.set(view, bounds)
    view.setBounds(bounds)
  }
}

function createContentView(
  spec: DesktopShellSpec,
  platform: DesktopPlatform,
  preload: string,
): WebContentsView {
  const view = new WebContentsView({
    webPreferences: {
      ...SANDBOXED_PAGE,
      preload,
      partition: DESKTOP_RENDERER_SESSION_PARTITION,
      // Keeps the page painting while the window is minimised.
      ...(platform === 'win32' ? { backgroundThrottling: false } : {}),
    },
  })
  // A view is opaque unless told otherwise and would hide the window's material behind the page.
  if (spec.mode === 'extended' && spec.material !== 'off') view.setBackgroundColor(TRANSPARENT_BACKGROUND)
  return view
}

/**
 * Has a partition of its own, apart from the product page's storage. Without the persist: prefix
 * that session lives in memory only.
 */
function createChromeView(): WebContentsView {
  const view = new WebContentsView({
    webPreferences: {
      ...SANDBOXED_PAGE,
      preload: outputPath('compatibility-preload.cjs'),
      partition: 'tovu-desktop-compatibility-chrome',
    },
  })
  view.setBackgroundColor(TRANSPARENT_BACKGROUND)
  return view
}
