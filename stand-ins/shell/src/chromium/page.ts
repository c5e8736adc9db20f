/*
 * Keeps one logical page going while the Chromium tabs behind it come and go. The frame tree and
 * the appearance live here and outlast a tab, so a new one can be given the same address and look.
 * Operations chain on one shared promise of the tab: `load` and `evaluate` open a tab when there
 * is none, while messages and edits are dropped. When the tab's channel ends that promise is
 * cleared, and a shown page whose browser still runs loads its address again.
 */
import type { MainMessage } from '../page/messages.ts'
import type { ScriptOptions } from '../page/scripts.ts'
import { HAS_DISPLAY } from '../process/environment.ts'
import { type Appearance, applyAppearance, centreWindow } from './appearance.ts'
import type { Target } from './browser.ts'
import { keepSessionCookies } from './cookies.ts'
import { FrameTree } from './frames.ts'
import { LoadError } from './load-error.ts'
import type { Partition } from './partition.ts'
import { Tab, type TabOwner } from './tab.ts'

export interface PageOwner extends TabOwner {
  closedByUser(): void
}

/**
 * The page of a window or view. It opens a tab for its first load, and another whenever it is needed after
 * the last one was lost: Chromium lets nobody refuse the closing of a window, and may itself be killed.
 */
export class Page {
  readonly frames = new FrameTree()
  readonly #partition: Partition
  readonly #owner: PageOwner
  readonly #scripts: ScriptOptions
  readonly #appearance: Appearance = {
    width: 800,
    height: 600,
    shown: true,
    zoom: 1,
    theme: 'system',
    background: undefined,
  }
  /** What every operation waits for. It keeps them in order behind an opening or a crash. */
  #ready: Promise<Tab> | undefined
  /**
   * Set at the very end of an opening, so `target` stays undefined while a tab is still being
   * prepared.
   */
  #tab: Tab | undefined
  #restoreCookies: (() => Promise<void>) | undefined
  /**
   * Counts calls of `load` from the moment they are made, so the page is loading even before it
   * has a tab. With two overlapping loads it goes from 2 to 1 to 0.
   */
  #ownLoads = 0
  #tabIsLoading = false
  #startReported = false
  #idle = Promise.withResolvers<void>()
  #closed = false

  constructor(partition: Partition, owner: PageOwner, scripts: ScriptOptions) {
    this.#partition = partition
    this.#owner = owner
    this.#scripts = scripts
  }

  get target(): Target | undefined {
    return this.#tab?.target
  }

  get loading(): boolean {
    return this.#ownLoads > 0 || this.#tabIsLoading
  }

  get crashed(): boolean {
    return this.#tab?.crashed ?? false
  }

  get processId(): number {
    return this.#tab?.processId ?? 0
  }

  load(url: string): Promise<void> {
    this.#ownLoads++
    const loaded = this.#open()
      .then((tab) => {
        // The page may have been closed while this load waited for its tab.
        if (this.#closed) throw new LoadError('ERR_FAILED', url)
        return tab.navigation.load(url)
      })
      .finally(() => {
        this.#ownLoads--
        this.#idle.resolve()
      })
    // As in Electron, nobody has to listen: the failure is also an event.
    loaded.catch(() => {})
    return loaded
  }

  reload(options: { ignoreCache: boolean }): void {
    this.#withTab((tab) => {
      this.#tabIsLoading = true
      tab.navigation.reload(options)
    })
    // Without a tab the step above did nothing, and this loads the main frame's address in a new
    // one instead.
    this.#regain()
  }

  clearHistory(): void {
    this.#withTab(({ target }) => target.channel.tell('Page.resetNavigationHistory'))
  }

  async whenLoaded(): Promise<void> {
    this.#regain()
    // A promise left resolved by an earlier load wakes this at once, so the state is checked again
    // and a fresh promise awaited.
    while (this.loading && !this.#closed) {
      await this.#idle.promise
      this.#idle = Promise.withResolvers()
    }
  }

  async evaluate(script: string, userGesture: boolean): Promise<unknown> {
    // A lost page is first loaded again, so that the script finds its document. With a tab open or
    // opening, the script does not wait for loads.
    if (!this.#ready) await this.whenLoaded()
    return (await this.#open()).evaluate(script, userGesture)
  }

  post(message: MainMessage): void {
    this.#withTab((tab) => tab.post(message))
  }

  edit(command: string): void {
    this.#withTab(({ target }) =>
      target.channel.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }),
    )
  }

  bringToFront(): void {
    if (HAS_DISPLAY) this.#withTab(({ target }) => target.channel.tell('Page.bringToFront'))
  }

  present(changes: Partial<Appearance>): void {
    // Merged before anything else, so that a tab opened later starts with these changes even if
    // there is none now.
    Object.assign(this.#appearance, changes)
    if (changes.shown) this.#regain()
    this.#withTab(({ target }) => applyAppearance(target, this.#appearance, changes))
  }

  async crash(): Promise<void> {
    // Putting the crash into the shared promise makes later operations wait until it is over. They
    // then get the same tab, because a crash does not end its channel.
    this.#ready = this.#ready?.then((tab) => tab.crash().then(() => tab))
    await this.#ready?.catch(() => {})
  }

  close(): void {
    // Set before the channel ends, so that `#lose` returns without telling the owner or opening
    // another tab.
    this.#closed = true
    this.#idle.resolve()
    this.#withTab(({ target }) => {
      // Ended here and now, so that a closed page reports nothing more.
      target.channel.end()
      target.browser.connection.root.tell('Target.closeTarget', { targetId: target.id })
    })
  }

  /** Without a tab, or once it has gone, there is nothing to act on. */
  #withTab(act: (tab: Tab) => void | Promise<void>): void {
    this.#ready?.then(act).catch(() => {})
  }

  #regain(): void {
    const { url } = this.frames.main
    if (!this.#ready && !this.#closed && url) void this.load(url)
  }

  #open(): Promise<Tab> {
    // Callers during an opening share it. If it fails they all get the error, and the next call
    // starts afresh.
    this.#ready ??= this.#openTab().catch((error: unknown) => {
      this.#ready = undefined
      throw error
    })
    return this.#ready
  }

  async #openTab(): Promise<Tab> {
    const context = await this.#partition.context()
    const { browser, id } = context
    const { width, height } = this.#appearance
    // A page of 0 by 0 is opened as 1 by 1.
    const target = await browser.openPage(id, { width: Math.max(width, 1), height: Math.max(height, 1) })
    const tab = new Tab(target, this.frames, {
      ...this.#owner,
      loadStarted: () => {
        this.#tabIsLoading = true
        // Chromium reports what begins while the page is still loading as one load.
        if (!this.#startReported) this.#owner.loadStarted()
        this.#startReported = true
      },
      loadStopped: () => {
        this.#stopLoading()
        if (HAS_DISPLAY) this.#restoreCookies = keepSessionCookies(context)
        this.#owner.loadStopped()
      },
      processGone: (details) => {
        this.#stopLoading()
        this.#owner.processGone(details)
      },
    })
    // Cookies and page scripts must be in place before the tab is handed out, because a waiting
    // `load` navigates as soon as this resolves.
    await this.#restoreCookies?.()
    await tab.prepare(this.#scripts)
    if (HAS_DISPLAY) await centreWindow(target, this.#appearance)
    await applyAppearance(target, this.#appearance, this.#appearance)
    this.#tab = tab
    void target.channel.ended.then(() => this.#lose(target))
    return tab
  }

  #stopLoading(): void {
    this.#tabIsLoading = false
    this.#startReported = false
    this.#idle.resolve()
  }

  #lose({ browser }: Target): void {
    // Cleared first, since `#regain` loads only when no tab is open or opening.
    this.#ready = undefined
    this.#tab = undefined
    this.#stopLoading()
    if (this.#closed) return
    if (browser.connection.root.isEnded) {
      this.#owner.processGone({ reason: 'crashed', exitCode: -1 })
      return
    }
    this.#owner.closedByUser()
    // The owner has just been told and may have closed or hidden the page in response, so both are
    // looked at only now.
    if (this.#appearance.shown) this.#regain()
  }
}
