import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Context } from '@tarnel-ai/korvel'
import {
  type SubprocessHandle,
  type SubprocessSpawnSpec,
  scrubbedParentEnv,
} from '@tarnel-ai/tovu-subprocess'

const IS_WINDOWS = process.platform === 'win32'
const POLL_MS = 20

export const name = 'subprocess-local'

export function apply(ctx: Context): void {
  const running = new Set<SubprocessHandle>()
  ctx.effect(
    () => async () => {
      for (const handle of running) handle.terminate()
      await Promise.all([...running].map((handle) => handle.waitForExit()))
    },
    'running subprocesses',
  )
  ctx.provide('subprocess', {
    spawn(spec) {
      const handle = spawnTree(spec)
      running.add(handle)
      void handle.waitForExit().then(() => running.delete(handle))
      return handle
    },
  })
}

function spawnTree({ argv, cwd, env = {}, stdio, graceMs, signal }: SubprocessSpawnSpec): SubprocessHandle {
  signal?.throwIfAborted()
  const [program = '', ...args] = argv
  const child = spawn(program, args, {
    cwd,
    env: overParentEnv(env),
    stdio: [stdio.stdin, stdio.stdout, stdio.stderr],
    // The tree is the child's own process group.
    detached: !IS_WINDOWS,
    windowsHide: true,
  })
  const { pid } = child
  const done = once(child, 'exit').then(() => ({ exitCode: child.exitCode, signal: child.signalCode }))
  let isGone = pid === undefined
  let isKilled = false
  let forcing: NodeJS.Timeout | undefined

  const terminate = (): void => {
    if (isGone || pid === undefined) return
    if (IS_WINDOWS) {
      const taskkill = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe')
      execFile(taskkill, ['/pid', `${pid}`, '/t', '/f'], { windowsHide: true }, () => child.kill())
      return
    }
    signalGroup(pid, 'SIGTERM')
    forcing ??= setTimeout(() => {
      signalGroup(pid, 'SIGKILL')
      isKilled = true
    }, graceMs)
  }
  const gone = done
    .catch(() => {})
    .then(async () => {
      // Killed members that nobody reaps would keep the group in being for ever.
      while (!IS_WINDOWS && !isKilled && pid !== undefined && signalGroup(pid, 0)) await sleep(POLL_MS)
      isGone = true
      clearTimeout(forcing)
      signal?.removeEventListener('abort', terminate)
    })
  signal?.addEventListener('abort', terminate)
  return {
    stdout: child.stdout ?? undefined,
    stderr: child.stderr ?? undefined,
    done,
    terminate,
    waitForExit: () => gone,
  }
}

/** False when the group has no member left. */
function signalGroup(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-pid, signal)
  } catch {
    return false
  }
}

function overParentEnv(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const given = new Set(Object.keys(env).map((key) => key.toUpperCase()))
  const inherited = Object.entries(scrubbedParentEnv()).filter(
    ([key]) => !IS_WINDOWS || !given.has(key.toUpperCase()),
  )
  return { ...Object.fromEntries(inherited), ...env }
}
