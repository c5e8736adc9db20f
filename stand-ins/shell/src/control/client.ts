// Starts an application on the shell stand-in and drives it through the control socket.
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { type IncomingMessage, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import type { Browser, Page } from 'playwright-core'
import { kill } from '../process/liveness.ts'
import type { ChooserAnswer, KeyPress, ShellState, WindowState } from './protocol.ts'

export type * from './protocol.ts'

export const SHELL_EXECUTABLE = resolve(import.meta.dirname, '../../bin/shell')

const POLL_MS = 25
const WAIT_MS = 60_000
const STOP_WAIT_MS = 10_000

export interface ShellOptions {
  /** The main script; a packaged application has its own. */
  main?: string
  args?: string[]
  /** Laid over this process's environment, less its display. `undefined` removes a variable. */
  env?: NodeJS.ProcessEnv
  cwd?: string
  executable?: string
}

/** A window, or one of its views by position. */
export type WindowRef = number | { id: number } | { window: number; view: number }

/** Resolves once the control socket answers or the process has ended. */
export async function startShell(options: ShellOptions): Promise<Shell> {
  const shell = new Shell(options)
  await shell.until(() => true).catch(() => {})
  return shell
}

export class Shell {
  readonly process: ChildProcess
  /** The end of the first process; a relaunch outlives it. */
  readonly exited: Promise<{ code: number | null; signal: NodeJS.Signals | null }>
  readonly socket: string
  readonly #folder = mkdtempSync(join(tmpdir(), 'shell-'))
  /** Every relaunch inherits the output pipes, so they close only when the last process has ended. */
  readonly #allEnded: Promise<unknown>
  #hasEnded = false
  #output = ''
  readonly #playwright: Browser[] = []

  constructor({ main, args = [], env, cwd, executable = SHELL_EXECUTABLE }: ShellOptions) {
    this.socket = join(this.#folder, 'control')
    const headless = { DISPLAY: undefined, WAYLAND_DISPLAY: undefined, XDG_SESSION_TYPE: undefined }
    this.process = spawn(executable, main ? [main, ...args] : args, {
      cwd,
      env: { ...process.env, ...headless, STAND_IN_CONTROL: this.socket, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: true,
    })
    const collect = (chunk: unknown) => {
      this.#output += chunk
    }
    this.process.on('error', collect)
    for (const stream of [this.process.stdout, this.process.stderr])
      stream?.setEncoding('utf8').on('data', collect)
    this.exited = new Promise((done) => this.process.once('exit', (code, signal) => done({ code, signal })))
    this.#allEnded = new Promise((done) => this.process.once('close', done)).then(() => {
      this.#hasEnded = true
    })
  }

  /** Standard output and standard error so far, of relaunches too. */
  output(): string {
    return this.#output
  }

  state(): Promise<ShellState> {
    return this.#call('/state')
  }

  /** Polls, across a relaunch too, until `find` gives something other than `undefined` or `false`. */
  async until<T>(find: (state: ShellState) => T | undefined | false, timeoutMs = WAIT_MS): Promise<T> {
    const deadline = Date.now() + timeoutMs
    let last: ShellState | undefined
    while (!this.#hasEnded && Date.now() < deadline) {
      const state = await this.state().catch(() => undefined)
      const found = state && find(state)
      if (found !== undefined && found !== false) return found
      last = state ?? last
      await delay(POLL_MS)
    }
    const pages = last?.windows.map(({ url }) => url.split('?')[0]).join(', ') || 'none'
    const reason = this.#hasEnded ? 'The application ended' : 'Timed out'
    throw new Error(`${reason} while waiting for ${find}\nWindows: ${pages}\nOutput:\n${this.#output}`)
  }

  /** Waits for a window that has loaded an address containing or matching `url`. */
  window(url: string | RegExp): Promise<WindowState> {
    const matches = (address: string) => (typeof url === 'string' ? address.includes(url) : url.test(address))
    return this.until(({ windows }) => windows.find((window) => matches(window.url) && !window.loading))
  }

  eval(window: WindowRef, script: string): Promise<unknown> {
    return this.#evaluate('/eval', { ...address(window), script })
  }

  /** Runs the body of an async function in the main process, with `electron` in scope. */
  evalMain(script: string): Promise<unknown> {
    return this.#evaluate('/eval-main', { script })
  }

  /** Clicks an entry of the tray's menu, or with no labels the tray icon. */
  async tray(...path: string[]): Promise<void> {
    await this.#call('/tray', { path })
  }

  async menu(...path: string[]): Promise<void> {
    await this.#call('/menu', { path })
  }

  async clickNotification(index = -1): Promise<void> {
    await this.#call('/notification', { index })
  }

  /** Answers the open native chooser of that kind, or else the next one. */
  async answer(answer: ChooserAnswer): Promise<void> {
    await this.#call('/answer', answer)
  }

  async close(window: WindowRef): Promise<void> {
    await this.#call('/close', address(window))
  }

  async crash(window: WindowRef): Promise<void> {
    await this.#call('/crash', address(window))
  }

  /** Without a window, the user turns to another application. */
  async focus(window?: WindowRef): Promise<void> {
    await this.#call('/focus', window === undefined ? {} : address(window))
  }

  async activate(): Promise<void> {
    await this.#call('/activate', {})
  }

  async key(window: WindowRef, press: KeyPress): Promise<void> {
    await this.#call('/key', { ...address(window), ...press })
  }

  async screenshot(window: WindowRef, file?: string): Promise<Buffer> {
    const image = Buffer.from(
      (await this.#call<{ png: string }>('/screenshot', address(window))).png,
      'base64',
    )
    if (file) writeFileSync(file, image)
    return image
  }

  /** A new connection each time, because Playwright never forgives a page that has crashed once. */
  async page(window: WindowRef): Promise<Page> {
    const { window: id, view } = address(window)
    const target = await this.until(({ windows }) => {
      const found = windows.find((candidate) => candidate.id === id)
      return (view === undefined ? found : found?.views[view])?.target ?? undefined
    })
    const { chromium } = await import('playwright-core')
    const browser = await chromium.connectOverCDP(target.devtools, { noDefaults: true })
    this.#playwright.push(browser)
    // Playwright answers every dialog that nobody listens for, but a page's objection is the application's to answer.
    for (const context of browser.contexts())
      context.on('dialog', (dialog) => dialog.type() === 'beforeunload' || dialog.dismiss().catch(() => {}))
    for (const page of browser.contexts().flatMap((context) => context.pages())) {
      const info = await page
        .context()
        .newCDPSession(page)
        .then((session) => session.send('Target.getTargetInfo'))
        .catch(() => undefined)
      if (info?.targetInfo.targetId === target.id) return page
    }
    throw new Error(`Playwright does not see window ${id}`)
  }

  /** Asks the running instance to end, and then ends whatever is left of it. */
  async stop(): Promise<void> {
    await Promise.allSettled(this.#playwright.splice(0).map((browser) => browser.close()))
    const { pid } = this.process
    if (pid && !this.#hasEnded) {
      const ended = () => Promise.race([this.#allEnded, delay(STOP_WAIT_MS, undefined, { ref: false })])
      const running = await Promise.race([this.state(), delay(1000)]).catch(() => undefined)
      kill(running?.pid ?? -pid, 'SIGTERM')
      await ended()
      if (!this.#hasEnded) kill(-pid)
      await ended()
    }
    rmSync(this.#folder, { recursive: true, force: true })
  }

  async #evaluate(path: string, body: object): Promise<unknown> {
    const { value, isUndefined } = await this.#call<{ value: unknown; isUndefined?: true }>(path, body)
    return isUndefined ? undefined : value
  }

  async #call<Answer>(path: string, body?: object): Promise<Answer> {
    const response = await new Promise<IncomingMessage>((done, fail) => {
      request({ socketPath: this.socket, path, method: body ? 'POST' : 'GET', agent: false }, done)
        .on('error', (cause) => fail(new Error(`${cause.message}\nOutput:\n${this.#output}`, { cause })))
        .end(body && JSON.stringify(body))
    })
    const answer: Answer & { error?: string } = JSON.parse(await text(response))
    if (answer.error !== undefined) throw new Error(answer.error)
    return answer
  }
}

function address(ref: WindowRef): { window: number; view?: number } {
  if (typeof ref === 'number') return { window: ref }
  return 'id' in ref ? { window: ref.id } : ref
}
