/*
 * Models a window as recorded state plus a page that is told about each change. Setters compare
 * with the old state, pass size, background and visibility on to the page, and then emit the
 * matching events. The list and the focus in records are shared by all windows: a window counts as
 * destroyed when it is not in that list, and at most one has the focus. Creation requires a ready
 * app, and destruction reports to the app, which may then quit.
 */
import { EventEmitter } from 'node:events'
import { IS_WAYLAND } from '../process/environment.ts'
import { app } from './app.ts'
import { WORK_AREA } from './desktop.ts'
import { records } from './records.ts'
import { completeClass, createEvent, destroyedError, emitAllowed, type Subset } from './surface.ts'
import { View } from './view.ts'
import { WebContents } from './web-contents.ts'

/**
 * These members give this program's own classes instead of Electron's.
 */
type Linked = 'webContents' | 'contentView' | 'getParentWindow'
type Flag = 'visible' | 'minimized' | 'maximized' | 'fullScreen'

/** The events of a flag being raised and lowered. */
const FLAG_EVENTS: Record<Flag, [string, string]> = {
  visible: ['show', 'hide'],
  minimized: ['minimize', 'restore'],
  maximized: ['maximize', 'unmaximize'],
  fullScreen: ['enter-full-screen', 'leave-full-screen'],
}

/**
 * Ids start at 1 and are not reused after a window is destroyed.
 */
let lastId = 0

/** A window has no frame here, so its bounds are also those of its content. */
export class BrowserWindow extends EventEmitter implements Subset<Electron.BrowserWindow, Linked> {
  readonly id = ++lastId
  readonly contentView = new View()
  accessibleTitle = ''
  /** Not Electron's: the options and the requests that have no effect here. */
  readonly recorded: Record<string, unknown>
  readonly #contents: WebContents
  readonly #parent: BrowserWindow | null
  /**
   * The bounds are those of the normal state; they stay untouched while the window is maximized or
   * in full screen.
   */
  readonly #state: Record<Flag, boolean> & { title: string; bounds: Electron.Rectangle }

  static getAllWindows(): BrowserWindow[] {
    return [...records.windows]
  }

  static getFocusedWindow(): BrowserWindow | null {
    return records.focused ?? null
  }

  static fromId(id: number): BrowserWindow | null {
    return records.windows.find((window) => window.id === id) ?? null
  }

  constructor({ parent, ...options }: Electron.BrowserWindowConstructorOptions = {}) {
    super()
    app.assertReady('BrowserWindow')
    const { width = 800, height = 600, title = app.name } = options
    // Centres the window on each axis that has no position. In a work area 1920 wide, a window of
    // 800 gets x = 560.
    const { x = Math.round((WORK_AREA.width - width) / 2), y = Math.round((WORK_AREA.height - height) / 2) } =
      options
    const bounds = { x, y, width, height }
    this.#state = { title, bounds, visible: false, minimized: false, maximized: false, fullScreen: false }
    // Looks up this class's own object by id; a parent that is already destroyed counts as none.
    this.#parent = parent ? BrowserWindow.fromId(parent.id) : null
    this.recorded = { options }
    // A close by the user takes the same path as one by code, so listeners can refuse it. Focus
    // that comes from the page is only noted, without asking the page for it again.
    this.#contents = new WebContents(options.webPreferences, {
      closedByUser: () => this.close(),
      focusedByUser: (focused) => (focused ? this.#takeFocus() : this.blur()),
    })
    this.#contents.page.present({ width, height, background: options.backgroundColor })
    this.#contents.on('did-finish-load', () => {
      // Wayland lays out no hidden window.
      if (IS_WAYLAND && !this.#state.visible) return
      // Waits until the other listeners to did-finish-load have run; one of them may have
      // destroyed the window.
      setImmediate(() => this.isDestroyed() || this.emit('ready-to-show'))
    })
    this.#contents.on('page-title-updated', (_event, pageTitle: string) => {
      // A listener that prevents the event keeps the window's title as it was.
      if (emitAllowed(this, 'page-title-updated', pageTitle, true)) this.#state.title = pageTitle
    })
    // Must come before the event and before show: until it is in the list the window counts as
    // destroyed, and its methods throw.
    records.windows.push(this)
    app.emit('browser-window-created', createEvent(), this)
    // Runs inside the constructor, so listeners that the caller adds afterwards miss this first
    // show and focus.
    if (options.show ?? true) this.show()
  }

  /**
   * The state for use by public methods, which throw on a destroyed window by reading it through
   * here.
   */
  get #live() {
    this.#assertAlive()
    return this.#state
  }

  #assertAlive(): void {
    if (this.isDestroyed()) throw destroyedError()
  }

  get webContents(): WebContents {
    this.#assertAlive()
    return this.#contents
  }

  loadURL(url: string, options?: Electron.LoadURLOptions): Promise<void> {
    return this.webContents.loadURL(url, options)
  }

  loadFile(filePath: string, options?: Electron.LoadFileOptions): Promise<void> {
    return this.webContents.loadFile(filePath, options)
  }

  reload(): void {
    this.webContents.reload()
  }

  getTitle(): string {
    return this.#live.title
  }

  setTitle(title: string): void {
    this.#live.title = title
  }

  getParentWindow(): BrowserWindow | null {
    return this.#parent
  }

  // Closing

  close(): void {
    this.#assertAlive()
    // Listeners can refuse here; destroy asks nobody.
    if (emitAllowed(this, 'close')) this.destroy()
  }

  destroy(): void {
    if (this.isDestroyed()) return
    // Has to precede the removal, because blur throws on a destroyed window.
    this.blur()
    records.windows = records.windows.filter((window) => window !== this)
    // The parent is already out of the list, so a child that goes does not hand the focus back to
    // it.
    for (const child of records.windows.filter((window) => window.#parent === this)) child.destroy()
    this.#contents.close()
    this.emit('closed')
    // The focus returns to the parent only if no other window has it, and focus does nothing for a
    // parent that is hidden or minimized.
    if (this.#parent && !this.#parent.isDestroyed() && !records.focused) this.#parent.focus()
    app.windowClosed()
  }

  isDestroyed(): boolean {
    return !records.windows.includes(this)
  }

  // Visibility and focus

  readonly isVisible = () => this.#live.visible
  readonly isMinimized = () => this.#live.minimized
  readonly isMaximized = () => this.#live.maximized
  readonly isFullScreen = () => this.#live.fullScreen
  /**
   * Leaves the focus where it is, unlike show. This and the setters below do nothing, and emit
   * nothing, when the flag already has the value.
   */
  readonly showInactive = () => this.#set('visible', true)
  readonly hide = () => this.#set('visible', false)
  readonly minimize = () => this.#set('minimized', true)
  readonly restore = () => this.#set('minimized', false)
  readonly maximize = () => this.#set('maximized', true)
  readonly unmaximize = () => this.#set('maximized', false)

  /** Takes effect a moment later, like the animation that it stands for. */
  setFullScreen(flag: boolean): void {
    this.#assertAlive()
    // The check above throws to the caller at once, while a window destroyed in the meantime is
    // passed over quietly.
    setImmediate(() => this.isDestroyed() || this.#set('fullScreen', flag))
  }

  show(): void {
    this.showInactive()
    this.focus()
  }

  isFocused(): boolean {
    this.#assertAlive()
    return records.focused === this
  }

  focus(): void {
    // A window that cannot be seen takes no focus, so focus has no effect before show or restore.
    if (!this.isVisible() || this.isMinimized()) return
    this.#contents.focus()
    this.#takeFocus()
  }

  blur(): void {
    if (!this.isFocused()) return
    records.focused = undefined
    this.emit('blur')
  }

  #takeFocus(): void {
    // Also ends the round trip when the page reports a focus that the window already has.
    if (this.isFocused()) return
    // The old window emits blur before the new one emits focus, and no moment has two focused
    // windows.
    records.focused?.blur()
    records.focused = this
    this.emit('focus')
  }

  #set(flag: Flag, value: boolean): void {
    const state = this.#live
    if (state[flag] === value) return
    // Read before the flag changes, since maximized and fullScreen decide what getBounds gives.
    const before = this.getBounds()
    state[flag] = value
    // A visible window that is minimized is not shown: its pages are told so and it loses the
    // focus, yet isVisible stays true.
    const shown = state.visible && !state.minimized
    for (const { page } of [this.#contents, ...this.contentView.children.map((view) => view.webContents)]) {
      page.present({ shown })
    }
    if (!shown) this.blur()
    // Move and resize come before the flag's own event. Leaving full screen while still maximized
    // changes no bounds and emits just leave-full-screen.
    this.#announceBounds(before)
    this.emit(FLAG_EVENTS[flag][value ? 0 : 1])
  }

  // Geometry

  getBounds(): Electron.Rectangle {
    const { maximized, fullScreen, bounds } = this.#live
    // A copy, so that a caller who changes the result does not change the window.
    return { ...(maximized || fullScreen ? WORK_AREA : bounds) }
  }

  getNormalBounds(): Electron.Rectangle {
    return { ...this.#live.bounds }
  }

  setBounds(bounds: Partial<Electron.Rectangle>): void {
    // Members left out keep their normal values, even while the window is maximized.
    this.#place({ ...this.#live.bounds, ...bounds })
  }

  getSize(): [number, number] {
    const { width, height } = this.getBounds()
    return [width, height]
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height })
  }

  readonly getContentBounds = this.getBounds
  readonly getContentSize = this.getSize
  readonly setContentSize = this.setSize

  /**
   * While the window is maximized or in full screen the new bounds are stored without an event, as
   * getBounds does not change; they show once it returns to normal.
   */
  #place(bounds: Electron.Rectangle): void {
    const before = this.getBounds()
    this.#state.bounds = bounds
    this.#announceBounds(before)
  }

  #announceBounds(before: Electron.Rectangle): void {
    const { x, y, width, height } = this.getBounds()
    if (x !== before.x || y !== before.y) this.emit('move')
    if (width === before.width && height === before.height) return
    // The page gets its new size before listeners to resize run. A mere move does not concern it.
    this.#contents.page.present({ width, height })
    this.emit('resize')
  }

  setBackgroundColor(background: string): void {
    // Comes first because it throws on a destroyed window, before the page is touched.
    this.#record('backgroundColor', background)
    this.#contents.page.present({ background })
  }

  // Recorded only

  readonly flashFrame = (flag: boolean) => this.#record('flashFrame', flag)
  readonly removeMenu = () => this.#record('menuRemoved', true)
  readonly setAutoHideMenuBar = (hide: boolean) => this.#record('autoHideMenuBar', hide)
  readonly setMenuBarVisibility = (visible: boolean) => this.#record('menuBarVisible', visible)
  readonly setBackgroundMaterial = (material: string) => this.#record('backgroundMaterial', material)
  readonly setVibrancy = (type: string | null) => this.#record('vibrancy', type)

  /**
   * Keeps the latest value under each name, for inspection through recorded.
   */
  #record(name: string, value: unknown): void {
    this.#assertAlive()
    this.recorded[name] = value
  }
}

completeClass(BrowserWindow)
