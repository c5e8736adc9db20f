import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { Duplex } from 'node:stream'
import type { Protocol } from '#devtools-protocol'
import { HAS_DISPLAY } from '../process/environment.ts'
import { isRunning, kill } from '../process/liveness.ts'
import { type Channel, Connection } from './connection.ts'
import { launchChromium, requestAppWindow } from './launch.ts'
import { socketRelayPort } from './socket-relay.ts'

/** What a new page shows until the application loads something. An application window refuses `about:`. */
const OPENING_URL = 'about:blank#opening'
const APP_OPENING_URL = 'data:text/html,#opening'
export const OPENING_URLS = [OPENING_URL, APP_OPENING_URL]
const CLOSE_WAIT_MS = 3000

export interface Target {
  browser: Browser
  id: string
  channel: Channel
}

/** One Chromium for each profile folder: a persistent partition needs a profile to itself. */
const byFolder = new Map<string, Promise<Browser>>()
const running = new Set<Browser>()

export function browserAt(folder: string): Promise<Browser> {
  const known = byFolder.get(folder)
  if (known) return known
  const browser = Browser.launch(folder)
  byFolder.set(folder, browser)
  const forget = () => byFolder.delete(folder)
  browser.then(({ connection }) => connection.root.ended.then(forget), forget)
  return browser
}

export function newestBrowser(): Promise<Browser> | undefined {
  return [...byFolder.values()].at(-1)
}

export function runningBrowsers(): Browser[] {
  return [...running]
}

/** Blocks until every Chromium has saved its profile and gone: an exit handler cannot await. */
export function closeBrowsers(): void {
  for (const { connection } of running) connection.root.tell('Browser.close')
  const deadline = Date.now() + CLOSE_WAIT_MS
  const neverSignalled = new Int32Array(new SharedArrayBuffer(4))
  for (const { pid, folder } of running) {
    while (isRunning(pid) && Date.now() < deadline) Atomics.wait(neverSignalled, 0, 0, 5)
    kill(-pid)
    // The addresses of its last pages, kept for a session restore that never comes.
    rmSync(join(folder, 'Default', 'Sessions'), { recursive: true, force: true })
  }
}

export class Browser {
  readonly pid: number
  readonly folder: string
  readonly connection: Connection
  #lastOpening: Promise<unknown> = Promise.resolve()
  #claimant: Omit<PromiseWithResolvers<Target>, 'promise'> | undefined

  static async launch(folder: string): Promise<Browser> {
    const child = await launchChromium(folder, await socketRelayPort())
    await once(child, 'spawn')
    const browser = new Browser(child, folder)
    const { root } = browser.connection
    const [{ product }] = await Promise.all([
      root.send('Browser.getVersion'),
      root.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
      root.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
    ]).catch((cause) => {
      throw new Error('Chromium ended while starting', { cause })
    })
    Object.assign(process.versions, { chrome: product.split('/')[1] })
    return browser
  }

  constructor({ pid, stdio: [, , , output, input] }: ChildProcess, folder: string) {
    if (!pid || !(input instanceof Duplex && output instanceof Duplex))
      throw new Error('Chromium has no pipe')
    this.pid = pid
    this.folder = folder
    this.connection = new Connection(input, output)
    running.add(this)
    void this.connection.root.ended.then(() => {
      running.delete(this)
      this.#claimant?.reject(new Error('Chromium ended while opening a window'))
    })
    this.connection.root.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const target = { browser: this, id: targetInfo.targetId, channel: this.connection.channel(sessionId) }
      if (this.#claimant) this.#claimant.resolve(target)
      else this.#dismiss(target)
    })
  }

  /** The address at which Playwright connects; there is one only under control. */
  get devtools(): string | undefined {
    const file = join(this.folder, 'DevToolsActivePort')
    return existsSync(file) ? `http://127.0.0.1:${readFileSync(file, 'utf8').split('\n')[0]}` : undefined
  }

  /** The new page is paused until it is told `Runtime.runIfWaitingForDebugger`. */
  openPage(browserContextId: string | undefined, size: Electron.Size): Promise<Target> {
    const opened = this.#lastOpening.then(() => {
      if (!HAS_DISPLAY) return this.#openWindow({ browserContextId, ...size })
      if (browserContextId) return this.#openPopup(browserContextId, size)
      return this.#claim(() => requestAppWindow(this.folder, APP_OPENING_URL))
    })
    this.#lastOpening = opened.catch(() => {})
    return opened
  }

  #openWindow(options: Partial<Protocol.Target.createTargetParameters>): Promise<Target> {
    const window = { url: OPENING_URL, newWindow: true, ...options }
    return this.#claim(() => this.connection.root.send('Target.createTarget', window))
  }

  /** Only a profile can have an application window. The next barest, a popup, needs a page to open it. */
  async #openPopup(browserContextId: string, { width, height }: Electron.Size): Promise<Target> {
    // The opener shows for a moment even when minimised, so it is as small as Chromium allows.
    const opener = { browserContextId, windowState: 'minimized', width: 1, height: 1 } as const
    const { id, channel } = await this.#openWindow(opener)
    channel.tell('Runtime.runIfWaitingForDebugger')
    const expression = `open('${OPENING_URL}', '', 'popup,noopener,width=${width},height=${height}')`
    return this.#claim(() => channel.send('Runtime.evaluate', { expression })).finally(() =>
      this.connection.root.tell('Target.closeTarget', { targetId: id }),
    )
  }

  /** Pages open one at a time, so the next one that appears is the one asked for. */
  #claim(ask: () => Promise<unknown>): Promise<Target> {
    return new Promise<Target>((resolve, reject) => {
      this.#claimant = { resolve, reject }
      ask().catch(reject)
    }).finally(() => {
      this.#claimant = undefined
    })
  }

  /** Only the application opens windows. One that a page opened goes before it can make a request. */
  #dismiss({ id, channel }: Target): void {
    channel.tell('Fetch.enable')
    // Its opener may be blocked for as long as it is paused.
    channel.tell('Runtime.runIfWaitingForDebugger')
    this.connection.root.tell('Target.closeTarget', { targetId: id })
  }
}
