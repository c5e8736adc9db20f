/*
 * Presents one browser page as an Electron webContents. Methods that steer the page go through
 * #live, which throws once the object is closed. In the other direction, the page calls the
 * functions built by #owner, which turn what happened into Electron events and return the
 * listeners' verdict where one is needed. Messages from scripts in the page arrive at #receive,
 * which updates state, emits events or has #answer run an IPC handler and post its result.
 */
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Frame } from '../chromium/frames.ts'
import { Page, type PageOwner } from '../chromium/page.ts'
import type { PageMessage } from '../page/messages.ts'
import { unsupported } from '../unsupported.ts'
import { app } from './app.ts'
import { nativeTheme, shell } from './desktop.ts'
import { IpcMain, ipcMain } from './ipc.ts'
import { type Session, session } from './session.ts'
import { complete, completeClass, createEvent, destroyedError, emitAllowed, type Subset } from './surface.ts'

type Linked = 'session' | 'ipc' | 'mainFrame' | 'navigationHistory'
type OpenHandler = Parameters<Electron.WebContents['setWindowOpenHandler']>[0]

/** What a real window on a display reports to the `BrowserWindow` that it shows. */
export interface WindowLink {
  closedByUser(): void
  focusedByUser(focused: boolean): void
}

let lastId = 0

export class WebContents extends EventEmitter implements Subset<Electron.WebContents, Linked> {
  readonly id = ++lastId
  readonly ipc = new IpcMain()
  /**
   * The arrow function looks up #live at the time of the call, since the page does not exist yet
   * when this field is set.
   */
  readonly navigationHistory = complete('NavigationHistory', { clear: () => this.#live.clearHistory() })
  readonly session: Session
  /** Not Electron's: the page behind this object, and the window around it. */
  readonly page: Page
  readonly #window: WindowLink | undefined
  #title = ''
  #zoomLevel = 0
  #devToolsOpen = false
  #destroyed = false
  #onWindowOpen: OpenHandler | undefined
  /**
   * Kept as a field because close must hand the very same function to off; otherwise the theme
   * would keep a closed page subscribed.
   */
  readonly #followTheme = () => this.page.present({ theme: nativeTheme.themeSource })

  constructor(preferences: Electron.WebPreferences = {}, window?: WindowLink) {
    super()
    // Preferences that cannot be honoured are refused before a page is created, so none is left
    // behind.
    if (preferences.nodeIntegration) throw unsupported('webPreferences.nodeIntegration')
    if (preferences.session) throw unsupported('webPreferences.session')
    if (preferences.contextIsolation === false) throw unsupported('a page without context isolation')
    const { preload, partition = '', enablePreferredSizeMode = false } = preferences
    this.#window = window
    this.session = session.fromPartition(partition)
    // The owner's functions reach this.page only when called, so they can be built before it is
    // assigned.
    this.page = new Page(this.session.partition, this.#owner(), {
      preload: preload ? readFileSync(preload, 'utf8') : undefined,
      reportsSize: enablePreferredSizeMode,
    })
    nativeTheme.on('updated', this.#followTheme)
    // 'updated' tells only of later changes, so the theme in force now is applied by hand.
    this.#followTheme()
    // Comes last, so that listeners receive an object whose page and session are ready.
    app.emit('web-contents-created', createEvent(), this)
  }

  get #live(): Page {
    if (this.#destroyed) throw destroyedError()
    return this.page
  }

  get mainFrame(): Frame {
    return this.#live.frames.main
  }

  loadURL(url: string, options?: Electron.LoadURLOptions): Promise<void> {
    if (options) throw unsupported('options of loadURL')
    return this.#live.load(url)
  }

  loadFile(filePath: string, { query, search, hash = '' }: Electron.LoadFileOptions = {}): Promise<void> {
    // A relative path starts at the application's folder; an absolute one replaces it.
    const url = pathToFileURL(resolve(app.getAppPath(), filePath))
    // Both halves are encoded before joining: { state: 'a b&c' } becomes 'state=a%20b%26c', so the
    // ampersand cannot split the pair. If search is given, it wins and query is ignored.
    const pairs = Object.entries(query ?? {}).map((pair) => pair.map(encodeURIComponent).join('='))
    return this.loadURL(Object.assign(url, { search: search ?? pairs.join('&'), hash }).href)
  }

  reload(): void {
    this.#live.reload({ ignoreCache: false })
  }

  reloadIgnoringCache(): void {
    this.#live.reload({ ignoreCache: true })
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    await this.#live.whenLoaded()
    // #live is read again because the object may have been closed during the wait; the promise
    // then rejects with the destroyed error.
    return this.#live.evaluate(code, userGesture)
  }

  getURL(): string {
    return this.mainFrame.url
  }

  getTitle(): string {
    return this.#title
  }

  isLoading(): boolean {
    return this.#live.loading
  }

  isLoadingMainFrame(): boolean {
    return this.#live.loading
  }

  isCrashed(): boolean {
    return this.#live.crashed
  }

  getOSProcessId(): number {
    return this.#live.processId
  }

  forcefullyCrashRenderer(): void {
    void this.#live.crash()
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.#onWindowOpen = handler
  }

  send(channel: string, ...args: unknown[]): void {
    this.#live.post({ type: 'event', channel, args })
  }

  focus(): void {
    this.#live.bringToFront()
  }

  getZoomLevel(): number {
    return this.#zoomLevel
  }

  setZoomLevel(level: number): void {
    this.#zoomLevel = level
    // Each level is a factor of 1.2: level 0 gives 1, level 2 gives 1.44, and level -1 about 0.83.
    this.#live.present({ zoom: 1.2 ** level })
  }

  readonly undo = () => this.#live.edit('undo')
  readonly redo = () => this.#live.edit('redo')
  readonly cut = () => this.#live.edit('cut')
  readonly copy = () => this.#live.edit('copy')
  readonly paste = () => this.#live.edit('paste')
  readonly pasteAndMatchStyle = () => this.#live.edit('pasteAndMatchStyle')
  readonly delete = () => this.#live.edit('delete')
  readonly selectAll = () => this.#live.edit('selectAll')

  isDevToolsOpened(): boolean {
    return this.#devToolsOpen
  }

  openDevTools(): void {
    this.#devToolsOpen = true
  }

  closeDevTools(): void {
    this.#devToolsOpen = false
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  close(): void {
    if (this.#destroyed) return
    // Set before anything else, so a nested close returns at once and 'destroyed' listeners
    // already see isDestroyed as true.
    this.#destroyed = true
    nativeTheme.off('updated', this.#followTheme)
    this.page.close()
    this.emit('destroyed')
  }

  #owner(): PageOwner {
    return {
      // Every frame is asked about through will-frame-navigate. will-navigate follows for the main
      // frame only, and not at all if the first event was prevented.
      allowsNavigation: (url, frame) => {
        const allowed = this.#askAbout('will-frame-navigate', url, frame)
        return allowed && (frame.parent !== null || this.#askAbout('will-navigate', url, frame))
      },
      allowsRedirect: (url, frame) => this.#askAbout('will-redirect', url, frame),
      // Inverted on purpose: preventing will-prevent-unload means leaving anyway. With no listener
      // this is false, and the page stays.
      overrulesObjection: () => !emitAllowed(this, 'will-prevent-unload'),
      leftForSystem: (url, frame) => void this.#openExternal(url, frame),
      headersFor: (request) => this.session.headersFor(request, this),
      requestFailed: (request) => this.session.requestFailed(request, this),
      loadStarted: () => this.emit('did-start-loading'),
      documentArrived: (url) => this.emit('did-navigate', createEvent(), url),
      loadStopped: () => this.emit('did-stop-loading'),
      loadFinished: () => this.emit('did-finish-load'),
      loadFailed: ({ errno, code, url }, frame) =>
        this.emit('did-fail-load', createEvent(), errno, code, url, frame.parent === null),
      processGone: (details) => this.emit('render-process-gone', createEvent(), details),
      windowRequested: (url, frameName) => this.#refuseWindow(url, frameName),
      closedByUser: () => this.#window?.closedByUser(),
      received: (message) => this.#receive(message),
    }
  }

  #askAbout(name: string, url: string, frame: Frame): boolean {
    const isMainFrame = frame.parent === null
    const event = createEvent({ url, frame, isMainFrame, isSameDocument: false })
    this.emit(name, event, url, false, isMainFrame)
    return !event.defaultPrevented
  }

  async #openExternal(externalURL: string, frame: Frame): Promise<void> {
    const details = { externalURL, requestingUrl: frame.url, isMainFrame: frame.parent === null }
    // The system gets the address only after the session has granted it.
    if (await this.session.grants(this, 'openExternal', details)) await shell.openExternal(externalURL)
  }

  #refuseWindow(url: string, frameName: string): void {
    const referrer: Electron.Referrer = { url: this.page.frames.main.url, policy: 'default' }
    const answer = this.#onWindowOpen?.({
      url,
      frameName,
      referrer,
      features: '',
      disposition: 'foreground-tab',
    })
    // Only an explicit deny passes. With no handler the answer is undefined, which counts as a
    // request for a window and throws.
    if (answer?.action !== 'deny') throw unsupported('windows opened by a page')
  }

  #receive(message: Exclude<PageMessage, { type: 'navigation' }>): void {
    if (message.type === 'title') {
      this.#title = message.title
      this.emit('page-title-updated', createEvent(), message.title, true)
    } else if (message.type === 'preferred-size')
      this.emit('preferred-size-changed', createEvent(), message.size)
    else if (message.type === 'focus') this.#window?.focusedByUser(message.focused)
    else if (message.type === 'invoke') void this.#answer(message)
    else for (const ipc of [this.ipc, ipcMain]) ipc.emit(message.channel, this.#ipcEvent(), ...message.args)
  }

  async #answer({ id, channel, args }: Extract<PageMessage, { type: 'invoke' }>): Promise<void> {
    try {
      // A handler registered on this page takes precedence over a global one for the same channel.
      const handler = this.ipc.handlers.get(channel) ?? ipcMain.handlers.get(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      // Awaiting covers handlers that return a value and those that return a promise; a throw or
      // rejection from either lands in the catch below, so the caller gets an error under its id.
      this.page.post({ type: 'result', id, value: await handler(this.#ipcEvent(), ...args) })
    } catch (error) {
      this.page.post({ type: 'result', id, error: `Error invoking remote method '${channel}': ${error}` })
    }
  }

  /** Bridge scripts run in the main frame only. */
  #ipcEvent(): object {
    return createEvent({ type: 'frame', sender: this, senderFrame: this.page.frames.main })
  }
}

completeClass(WebContents)
