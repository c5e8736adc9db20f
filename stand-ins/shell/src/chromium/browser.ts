import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { Duplex } from 'node:stream'
import { isRunning, kill } from '../process/liveness.ts'
import { type Channel, Connection } from './connection.ts'
import { launchChromium } from './launch.ts'
import { socketRelayPort } from './socket-relay.ts'

/** What a new page shows until the application loads something. */
export const OPENING_URL = 'about:blank#opening'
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
  readonly #attached = new Map<string, Channel>()
  readonly #opening = new Set<Promise<unknown>>()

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
    void this.connection.root.ended.then(() => running.delete(this))
    this.connection.root.on('Target.attachedToTarget', async ({ sessionId, targetInfo }) => {
      this.#attached.set(targetInfo.targetId, this.connection.channel(sessionId))
      await Promise.allSettled(this.#opening)
      this.#dismissUnclaimed(targetInfo.targetId)
    })
  }

  /** The address at which Playwright connects; there is one only under control. */
  get devtools(): string | undefined {
    const file = join(this.folder, 'DevToolsActivePort')
    return existsSync(file) ? `http://127.0.0.1:${readFileSync(file, 'utf8').split('\n')[0]}` : undefined
  }

  /** The new page is paused until it is told `Runtime.runIfWaitingForDebugger`. */
  openPage(browserContextId: string | undefined, size: Electron.Size): Promise<Target> {
    const opening = this.connection.root
      .send('Target.createTarget', { url: OPENING_URL, newWindow: true, browserContextId, ...size })
      .then(({ targetId }) => {
        const channel = this.#attached.get(targetId)
        if (!channel) throw new Error('Chromium did not attach the new page')
        this.#attached.delete(targetId)
        return { browser: this, id: targetId, channel }
      })
      .finally(() => this.#opening.delete(opening))
    this.#opening.add(opening)
    return opening
  }

  /** Only the application opens windows. One that a page opened goes before it can make a request. */
  #dismissUnclaimed(targetId: string): void {
    const channel = this.#attached.get(targetId)
    if (!channel) return
    this.#attached.delete(targetId)
    channel.tell('Fetch.enable')
    // Its opener may be blocked for as long as it is paused.
    channel.tell('Runtime.runIfWaitingForDebugger')
    this.connection.root.tell('Target.closeTarget', { targetId })
  }
}
