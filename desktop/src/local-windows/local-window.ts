// The one way to make a window for a local page, load the page, hear its answers and send it news.
import { pathToFileURL } from 'node:url'
import { BrowserWindow, type BrowserWindowConstructorOptions, type Event } from 'electron'
import { outputPath } from '../base/package-paths.ts'
import { desktopTypeError } from '../contracts/errors.ts'
import { listen, refuse } from './listen.ts'
import { SANDBOXED_PAGE } from './page-security.ts'

export interface DesktopLocalWindowOptions extends Omit<BrowserWindowConstructorOptions, 'webPreferences'> {
  readonly partition: string
  /** Whether the page reports its preferred size, for a window that follows its content. */
  readonly preferredSizeMode?: boolean
}

/** Without a colon the name can never select a persistent partition. */
const LOCAL_PARTITION = /^tovu-[a-z0-9-]+$/

/** How long a loaded page waits for a `ready-to-show` that may never come. */
const READY_FALLBACK_MS = 250

export function createDesktopLocalWindow(options: DesktopLocalWindowOptions): BrowserWindow {
  const { partition, preferredSizeMode, ...windowOptions } = options
  if (!LOCAL_PARTITION.test(partition)) {
    throw desktopTypeError('local window partition must be a dedicated in-memory tovu-* partition')
  }
  const window = new BrowserWindow({
    ...windowOptions,
    webPreferences: {
      ...SANDBOXED_PAGE,
      nodeIntegrationInSubFrames: false,
      webviewTag: false,
      spellcheck: false,
      ...(preferredSizeMode === undefined ? {} : { enablePreferredSizeMode: preferredSizeMode }),
      partition,
    },
  })
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
  window.webContents.on('will-attach-webview', refuse)
  return window
}

/** A stand-alone window for a local page: named for assistive technology, without a menu, not yet shown. */
export function createTitledLocalWindow(
  options: DesktopLocalWindowOptions & { title: string },
  { holdTitle = true } = {},
): BrowserWindow {
  const window = createDesktopLocalWindow({ show: false, autoHideMenuBar: true, ...options })
  window.accessibleTitle = options.title
  window.removeMenu()
  // The document's own title is always English.
  if (holdTitle) window.on('page-title-updated', refuse)
  return window
}

export function localPageUrl(page: string, query: Record<string, string> = {}): string {
  const url = pathToFileURL(outputPath('native-ui', `${page}.html`))
  url.search = new URLSearchParams(query).toString()
  return url.href
}

export function loadLocalPage(
  window: BrowserWindow,
  page: string,
  query: Record<string, string> = {},
): Promise<void> {
  return window.loadURL(localPageUrl(page, query))
}

/**
 * Calls `ready` once, when the window can be shown, unless the result is called first. `ready-to-show` needs a
 * layout in the hidden window, which Wayland, and Windows with a title-bar overlay, may never make.
 */
export function onceReadyToShow(window: BrowserWindow, ready: () => void): () => void {
  let fallback: NodeJS.Timeout | undefined
  const stopListening = [
    listen(window, { 'ready-to-show': finish, closed: cancel }),
    listen(window.webContents, {
      'did-finish-load': () => {
        fallback ??= setTimeout(finish, READY_FALLBACK_MS)
      },
    }),
  ]
  function cancel(): void {
    clearTimeout(fallback)
    for (const stop of stopListening) stop()
  }
  function finish(): void {
    cancel()
    if (!window.isDestroyed()) ready()
  }
  return cancel
}

/** Cancels every navigation, so that the page never leaves its document, and reports where it wanted to go. */
export function onPageAnswer(window: BrowserWindow, listener: (address: string) => void): () => void {
  const intercept = (event: Event<{ url: string }>) => {
    event.preventDefault()
    listener(event.url)
  }
  return listen(window.webContents, { 'will-navigate': intercept, 'will-redirect': intercept })
}

/** Best effort: the window may close at any moment, and nothing depends on the page having heard. */
export async function dispatchPageEvent(
  window: BrowserWindow,
  name: string,
  detail: unknown,
  userGesture = false,
): Promise<void> {
  if (window.isDestroyed()) return
  const event = `new CustomEvent(${JSON.stringify(name)}, { detail: ${JSON.stringify(detail)} })`
  await window.webContents.executeJavaScript(`window.dispatchEvent(${event})`, userGesture).catch(() => {})
}
