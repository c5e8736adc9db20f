// On Windows a virus scanner, an indexer or a process that is still ending holds a file or folder for a moment,
// up to two seconds. Renaming, removing or opening it is refused until then, so these try again. They block,
// since most of their callers run before the first window or as the process exits.
import * as fs from 'node:fs'
import * as promises from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { errorCode } from '../contracts/errors.ts'
import { isOneOf } from '../contracts/records.ts'

const PASSING_REFUSALS = ['EBUSY', 'EMFILE', 'ENFILE', 'EPERM']

const PATIENCE_MS = 3000
const LONGEST_WAIT_MS = 100

/**
 * Missing rights look the same on Windows, and a folder without them refuses many files in a row. So once a
 * refusal has lasted, others are believed sooner for a while.
 */
const SHORT_PATIENCE_MS = 200
const WARY_MS = 60_000
let waryUntil = 0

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

export function readFileSync(path: fs.PathOrFileDescriptor): Buffer
export function readFileSync(path: fs.PathOrFileDescriptor, encoding: 'utf8'): string
export function readFileSync(path: fs.PathOrFileDescriptor, encoding?: 'utf8'): Buffer | string {
  return retryWhileRefused(() => (encoding ? fs.readFileSync(path, encoding) : fs.readFileSync(path)))
}

export function rename(from: string, to: string, patienceMs?: number, signal?: AbortSignal): Promise<void> {
  return retryInBackground(() => promises.rename(from, to), patienceMs, signal)
}

/** Removes a file, which may be missing. */
export async function removeFile(path: string, patienceMs?: number): Promise<void> {
  await retryInBackground(() => promises.rm(path, { force: true }), patienceMs)
}

export function retryWhileRefused<Result>(
  operation: () => Result,
  refusals: readonly string[] = PASSING_REFUSALS,
  wait: (ms: number) => void = block,
): Result {
  for (const ms of waits()) {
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
  patienceMs?: number,
  signal?: AbortSignal,
): Promise<Result> {
  for (const ms of waits(patienceMs)) {
    try {
      return await operation()
    } catch (cause) {
      if (!isOneOf(PASSING_REFUSALS, errorCode(cause))) throw cause
    }
    await pause(ms, undefined, { signal })
  }
  return operation()
}

function* waits(patienceMs?: number): Generator<number> {
  const isWary = performance.now() < waryUntil
  const longest = patienceMs ?? (isWary ? SHORT_PATIENCE_MS : PATIENCE_MS)
  for (let ms = 10, waited = 0; waited < longest; ms = Math.min(ms + 10, LONGEST_WAIT_MS)) {
    yield ms
    waited += ms
  }
  if (!isWary) waryUntil = performance.now() + WARY_MS
}

function block(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
