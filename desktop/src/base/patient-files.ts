// On Windows a virus scanner, an indexer or a process that is still ending holds a file or folder for a moment,
// up to two seconds. Renaming, removing or opening it is refused until then, so these try again. They block,
// since most of their callers run before the first window or as the process exits.
import * as fs from 'node:fs'
import * as promises from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { errorCode } from '../contracts/errors.ts'
import { isOneOf } from '../contracts/records.ts'

const PASSING_REFUSALS = ['EBUSY', 'EMFILE', 'ENFILE', 'EPERM']

/** On Windows missing rights look the same, and those must soon be told. */
const PATIENCE_MS = 3000
const LONGEST_WAIT_MS = 100

export function renameSync(from: string, to: string): void {
  retryWhileRefused(() => fs.renameSync(from, to))
}

export function unlinkSync(path: fs.PathLike): void {
  retryWhileRefused(() => fs.unlinkSync(path))
}

export function rmdirSync(path: fs.PathLike): void {
  retryWhileRefused(() => fs.rmdirSync(path))
}

export function openSync(path: string, flags: fs.OpenMode, mode?: fs.Mode): number {
  return retryWhileRefused(() => fs.openSync(path, flags, mode))
}

export function rename(from: string, to: string, patienceMs?: number): Promise<void> {
  return retryInBackground(() => promises.rename(from, to), patienceMs)
}

export function unlink(path: string, patienceMs?: number): Promise<void> {
  return retryInBackground(() => promises.unlink(path), patienceMs)
}

export function retryWhileRefused<Result>(
  operation: () => Result,
  refusals: readonly string[] = PASSING_REFUSALS,
  wait: (ms: number) => void = block,
): Result {
  for (const ms of waits(PATIENCE_MS)) {
    try {
      return operation()
    } catch (cause) {
      if (!isOneOf(refusals, errorCode(cause))) throw cause
    }
    wait(ms)
  }
  return operation()
}

/** The same without blocking, for whoever can wait longer. */
export async function retryInBackground<Result>(
  operation: () => Promise<Result>,
  patienceMs = PATIENCE_MS,
): Promise<Result> {
  for (const ms of waits(patienceMs)) {
    try {
      return await operation()
    } catch (cause) {
      if (!isOneOf(PASSING_REFUSALS, errorCode(cause))) throw cause
    }
    await pause(ms)
  }
  return operation()
}

function* waits(patienceMs: number): Generator<number> {
  for (let ms = 10, waited = 0; waited < patienceMs; ms = Math.min(ms + 10, LONGEST_WAIT_MS)) {
    yield ms
    waited += ms
  }
}

function block(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
