import { randomUUID } from 'node:crypto'
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

export interface FileLockOptions {
  /** The longest wait for the lock. By default there is no limit. */
  readonly waitMs?: number
}

/**
 * Runs the task while no other caller, in any process, holds the lock of this path.
 *
 * A contender writes a claim named after its process and holds the lock if it then sees no other live
 * claim; otherwise it withdraws and tries again. No two claims share a name, so removing that of a dead
 * process can never take the lock from a living one.
 */
export async function withFileLock<T>(
  path: string,
  task: () => T | Promise<T>,
  options: FileLockOptions = {},
): Promise<T> {
  const folder = dirname(path)
  const prefix = `${basename(path)}.lock.`
  const claim = `${prefix}${process.pid}.${randomUUID()}`
  const deadline = Date.now() + (options.waitMs ?? Number.POSITIVE_INFINITY)
  for (;;) {
    writeFileSync(join(folder, claim), '', { flag: 'wx', mode: 0o600 })
    try {
      if (liveClaims(folder, prefix).every((name) => name === claim)) return await task()
    } finally {
      rmSync(join(folder, claim), { force: true })
    }
    if (Date.now() >= deadline) throw new Error(`timed out waiting for the lock of ${path}`)
    await sleep(5 + Math.random() * 25)
  }
}

function liveClaims(folder: string, prefix: string): string[] {
  return readdirSync(folder).filter((name) => {
    if (!name.startsWith(prefix)) return false
    if (isRunning(Number.parseInt(name.slice(prefix.length), 10))) return true
    rmSync(join(folder, name), { force: true })
    return false
  })
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (cause) {
    return cause instanceof Error && 'code' in cause && cause.code === 'EPERM'
  }
}
