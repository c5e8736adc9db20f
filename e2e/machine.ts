// A user's computer for one test: a home folder of its own, and the built application started in it.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { type Shell, startShell, type WindowState } from 'stand-in-shell/client'
import { expect, onTestFinished, type TestContext } from 'vitest'
import { DESKTOP_DATA_DIRECTORY_NAME } from '../desktop/src/base/identity.ts'
import { outputPath } from '../desktop/src/base/package-paths.ts'
import { attempt } from '../desktop/src/contracts/attempt.ts'
import { temporaryFolder } from '../desktop/testing/files.ts'
import { requireProgram } from '../desktop/testing/programs.ts'

/** For `expect.poll`: generous, since a busy machine must not fail a test. */
export const PATIENTLY = { timeout: 60_000, interval: 50 }

export const WEB_CLIENT = /^http:\/\/127\.0\.0\.1/

export interface LifecycleEvent {
  readonly runId: string
  readonly eventName: string
  readonly stageId?: string
  readonly details: Record<string, unknown>
}

export interface MachineOptions {
  readonly platform?: 'linux' | 'darwin'
  /** Starts behind the sign-in gate of this ERP. Without one the home is explicit and nobody signs in. */
  readonly erpRoot?: string
  readonly env?: NodeJS.ProcessEnv
  /** A packaged application, in place of the built one. */
  readonly executable?: string
}

export class Machine {
  readonly home = temporaryFolder()
  readonly tovuHome = join(this.home, 'tovu')
  readonly userData = join(this.home, '.config', DESKTOP_DATA_DIRECTORY_NAME)
  readonly #env: NodeJS.ProcessEnv
  readonly #application: { main: string } | { executable: string }
  readonly #seenRuns = new Set<string>()

  constructor(context: TestContext, { platform, erpRoot, env, executable }: MachineOptions = {}) {
    requireProgram('chromium', context)
    this.#application = executable ? { executable } : { main: outputPath('main.js') }
    this.#env = {
      HOME: this.home,
      LANG: 'en_US.UTF-8',
      TOVU_DESKTOP_ENV: 'e2e',
      STAND_IN_PLATFORM: platform === 'darwin' ? platform : undefined,
      ...(erpRoot ? { DESKTOP_OFFICIAL_API_BASE_URL: erpRoot } : { TOVU_HOME: this.tovuHome }),
      ...env,
    }
  }

  async launch(...args: string[]): Promise<Shell> {
    for (const { runId } of this.lifecycle()) this.#seenRuns.add(runId)
    const shell = await startShell({ ...this.#application, args, env: this.#env, cwd: this.home })
    onTestFinished(() => shell.stop())
    return shell
  }

  /** Launches, and waits until the start is healthy. */
  async start(...args: string[]): Promise<Shell> {
    const shell = await this.launch(...args)
    await this.healthy(shell)
    return shell
  }

  lifecycle(): LifecycleEvent[] {
    const lines = this.read('lifecycle-events/startup.jsonl').split('\n').slice(0, -1)
    return lines.flatMap((line) => attempt(() => JSON.parse(line)) ?? [])
  }

  /** The last event of the next start to end, of this process or of its relaunch. */
  async outcome(shell: Shell): Promise<LifecycleEvent> {
    const ending = await shell.until(() =>
      this.lifecycle().find(
        ({ runId, eventName }) =>
          /^startup\.run\.(completed|failed)$/.test(eventName) && !this.#seenRuns.has(runId),
      ),
    )
    this.#seenRuns.add(ending.runId)
    return ending
  }

  async healthy(shell: Shell): Promise<WindowState> {
    expect((await this.outcome(shell)).details, shell.output()).toMatchObject({ rendererStatus: 'healthy' })
    return shell.window(WEB_CLIENT)
  }

  /** A file of the application's data folder, empty while it is missing. */
  read(path: string): string {
    return attempt(() => readFileSync(join(this.userData, path), 'utf8')) ?? ''
  }

  /** Every living process that was started on this machine, however it was detached. */
  processes(): { pid: number; command: string; env: Record<string, string> }[] {
    const entries = (pid: string, name: string) =>
      attempt(() => readFileSync(`/proc/${pid}/${name}`, 'utf8').split('\0')) ?? []
    return readdirSync('/proc').flatMap((pid) => {
      const env = Object.fromEntries(entries(pid, 'environ').map((entry) => entry.split(/=(.*)/s, 2)))
      return env.HOME === this.home
        ? { pid: Number(pid), command: entries(pid, 'cmdline').join(' '), env }
        : []
    })
  }

  host() {
    return this.processes().find(({ command }) => command.includes('host-process-entry'))
  }

  async allEnded(): Promise<void> {
    await expect.poll(() => this.processes().map(({ command }) => command), PATIENTLY).toEqual([])
  }
}

export async function pageOf(shell: Shell, url: string | RegExp): Promise<Page> {
  return shell.page(await shell.window(url))
}

/** Presses a button or link of a local page. Its answer is a navigation that never happens, so none is awaited. */
export async function press(shell: Shell, document: string, label: string): Promise<void> {
  if (document === 'recovery') await assistantSettled(shell)
  const control = `[...document.querySelectorAll('button, a')].find((control) =>
    control.textContent.trim() === ${JSON.stringify(label)} && control.checkVisibility() && !control.closest('[inert], [disabled], [aria-disabled=true]'))`
  const pressed = async () => {
    const window = await shell.window(`${document}.html`)
    // Later, so that the answer is out before the window can close over it.
    return shell
      .eval(
        window,
        `(() => { const found = ${control}; if (found) setTimeout(() => found.click()); return !!found })()`,
      )
      .catch(() => false)
  }
  await expect.poll(pressed, { ...PATIENTLY, message: `"${label}" in ${document}` }).toBe(true)
}

export function confirm(shell: Shell, label: string): Promise<void> {
  return press(shell, 'desktop-dialog', label)
}

/** The Assistant ignores clicks while it works, and its redraw after the background export undoes a chosen tab. */
async function assistantSettled(shell: Shell): Promise<void> {
  const stateOf = (url: string) => Buffer.from(URL.parse(url)?.searchParams.get('state') ?? '', 'base64url')
  await shell.until(({ windows }) =>
    windows.some(
      ({ url, loading }) =>
        !loading && stateOf(url).includes('"status":"saved"') && stateOf(url).includes('"busy":false'),
    ),
  )
}
