// On Windows a virus scanner, an indexer or a process that is still ending holds a file or folder for a moment,
// up to two seconds. Renaming, removing or opening it is refused until then, so these try again.
//
// The synchronous ones block the process meanwhile, for up to 3 s. Most of their callers run before the first window
// or as the process exits; what runs under the user's hands waits in the background, or with less patience.
import * as fs from 'node:fs'
import * as promises from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { errorCode } from '../contracts/errors.ts'
import { isOneOf, isRecord } from '../contracts/records.ts'

const PASSING_REFUSALS = ['EBUSY', 'EMFILE', 'ENFILE', 'EPERM']

const PATIENCE_MS = 3000
const LONGEST_WAIT_MS = 100

/**
 * Missing rights look the same on Windows, and a folder without them refuses many files in a row. So once a
 * refusal has lasted, others in that folder are believed sooner for a while, and after two folders all are. One
 * alone may be a log that a backup holds, which must not cost the start its patience with other files.
 */
const SHORT_PATIENCE_MS = 200
const WARY_MS = 60_000
const waryUntil = new Map<string, number>()

export function renameSync(from: string, to: string, patienceMs?: number): void {
  retryWhileRefused(() => fs.renameSync(from, to), { patienceMs })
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

interface BlockingRetryOptions {
  readonly refusals?: readonly string[]
  readonly patienceMs?: number | undefined
  wait?(ms: number): void
}

export function retryWhileRefused<Result>(
  operation: () => Result,
  { refusals = PASSING_REFUSALS, patienceMs, wait = block }: BlockingRetryOptions = {},
): Result {
  for (let ms = 10, waited = 0; ; ms = Math.min(ms + 10, LONGEST_WAIT_MS)) {
    try {
      return operation()
    } catch (cause) {
      throwUnlessPassing(cause, refusals, waited, patienceMs)
    }
    wait(ms)
    waited += ms
  }
}

/** The same without blocking, for whoever can wait longer. */
export async function retryInBackground<Result>(
  operation: () => Promise<Result>,
  patienceMs?: number,
  signal?: AbortSignal,
): Promise<Result> {
  for (let ms = 10, waited = 0; ; ms = Math.min(ms + 10, LONGEST_WAIT_MS)) {
    try {
      return await operation()
    } catch (cause) {
      throwUnlessPassing(cause, PASSING_REFUSALS, waited, patienceMs)
    }
    await pause(ms, undefined, { signal })
    waited += ms
  }
}

/** Returns only while the refusal may still pass. One that has lasted makes its folder one to be wary of. */
function throwUnlessPassing(
  cause: unknown,
  refusals: readonly string[],
  waited: number,
  patienceMs?: number,
): void {
  if (!isOneOf(refusals, errorCode(cause))) throw cause
  const folder = isRecord(cause) ? dirname(String(cause.path)) : ''
  const lasting = [...waryUntil].filter(([, until]) => performance.now() < until)
  const isWary = lasting.length > 1 || lasting.some(([name]) => name === folder)
  if (waited < (patienceMs ?? (isWary ? SHORT_PATIENCE_MS : PATIENCE_MS))) return
  if (!isWary && waited >= PATIENCE_MS) waryUntil.set(folder, performance.now() + WARY_MS)
  throw cause
}

function block(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
