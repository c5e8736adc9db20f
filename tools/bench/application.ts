/*
 * Measures how long an application takes to start in the shell, and how much memory it then holds.
 * `run` does one launch: it clears old evidence, spawns the shell, polls a file until the expected
 * text appears, lets an observer turn the running process into a number, and ends the process. The
 * exported functions wrap such launches as repeatable runs and leave the alternating and the
 * medians to `compare`.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { SHELL_EXECUTABLE } from 'stand-in-shell/client'
import { USER_HOMES_ROOT_DIRECTORY, writeDesktopLoginMemory } from '../../desktop/src/account/login-memory.ts'
import { DESKTOP_DATA_DIRECTORY_NAME } from '../../desktop/src/base/identity.ts'
import { outputPath } from '../../desktop/src/base/package-paths.ts'
import { attempt } from '../../desktop/src/contracts/attempt.ts'
import { compare, millisecondsOf } from './compare.ts'

const START_LIMIT_MS = 60_000
const SETTLE_MS = 10_000
const USER = 'alice'

interface Application {
  readonly main: string
  /** The file below the home that says when the start is over, and what it then holds. */
  readonly evidence: [path: string, text: string]
  /**
   * Text sought in the command lines of the shell's children, to find the one whose memory counts
   * too.
   */
  readonly childScript: string
}

/**
 * The evidence is matched as plain text, not parsed, so even a space after the colon in the log
 * would keep the start from counting as over.
 */
const PRODUCT: Application = {
  main: outputPath('main.js'),
  evidence: [
    `.config/${DESKTOP_DATA_DIRECTORY_NAME}/lifecycle-events/startup.jsonl`,
    '"rendererStatus":"healthy"',
  ],
  childScript: 'host-process-entry',
}

const BARE: Application = {
  main: join(import.meta.dirname, 'fixtures', 'bare-application.mjs'),
  evidence: ['started', 'shown'],
  childScript: 'bare-server',
}

const read = (path: string) => attempt(() => readFileSync(path, 'utf8')) ?? ''

/** Starts the application, and gives the observer its process and the time that the start took. */
async function run(
  home: string,
  { main, evidence }: Application,
  observe: (shell: ChildProcess, startMs: number) => number | Promise<number>,
) {
  const [path, text] = [join(home, evidence[0]), evidence[1]]
  // Runs reuse a home, and evidence from the previous one would end the wait at once.
  rmSync(path, { force: true })
  // The start that users wait for every morning: that of someone who has signed in before.
  await writeDesktopLoginMemory(join(home, '.config', DESKTOP_DATA_DIRECTORY_NAME), { userKey: USER })
  const { PATH, STAND_IN_CHROMIUM, STAND_IN_PLATFORM } = process.env
  const env = { PATH, STAND_IN_CHROMIUM, STAND_IN_PLATFORM, HOME: home }
  const shell = spawn(SHELL_EXECUTABLE, [main], { env, cwd: home, stdio: ['ignore', 'ignore', 'inherit'] })
  // Subscribed before any waiting, so that an early close is not missed.
  const closed = once(shell, 'close')
  const deadline = AbortSignal.timeout(START_LIMIT_MS)
  try {
    const startMs = await millisecondsOf(async () => {
      // Checks about every 5 ms, which bounds how finely a start is timed. After a minute the
      // signal makes the sleep reject, and the shell is still ended below.
      while (!read(path).includes(text)) await sleep(5, undefined, { signal: deadline })
    })
    return await observe(shell, startMs)
  } finally {
    shell.kill()
    // The next run may use the same home, so this one has to be gone first.
    await closed
  }
}

export function start(home: string) {
  const timed = (application: Application) => () => run(home, application, (_, startMs) => startMs)
  return compare(9, timed(PRODUCT), timed(BARE))
}

/** The same start in a home that `grow` has filled, against one in an empty home. */
export function startAfterYears(grow: (tovuHome: string) => void) {
  return (folder: string) => {
    const [grown, empty] = [join(folder, 'grown'), join(folder, 'empty')]
    // The home is also the working directory of the launch, which must exist for the spawn to
    // succeed.
    mkdirSync(empty)
    grow(join(grown, USER_HOMES_ROOT_DIRECTORY, USER))
    const timed = (home: string) => () => run(home, PRODUCT, (_, startMs) => startMs)
    return compare(9, timed(grown), timed(empty))
  }
}

export function memory(home: string) {
  // The kernel reports kB, so 204800 becomes 200 MiB. A process that cannot be found gives NaN,
  // not a sum that silently lacks it.
  const residentMiB = (pid: unknown) => Number(/VmRSS:\s*(\d+)/.exec(read(`/proc/${pid}/status`))?.[1]) / 1024
  const weighed = (application: Application) => () =>
    run(home, application, async ({ pid }) => {
      await sleep(SETTLE_MS)
      // Lists only direct children, separated by spaces.
      const children = read(`/proc/${pid}/task/${pid}/children`).split(' ')
      return (
        residentMiB(pid) +
        residentMiB(
          children.find((child) => read(`/proc/${child}/cmdline`).includes(application.childScript)),
        )
      )
    })
  return compare(3, weighed(PRODUCT), weighed(BARE))
}
