import { readdirSync, rmdirSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { withPlainFiles } from '../base/application-archive.ts'
import { examine } from '../base/state-file.ts'
import { errorCode } from '../contracts/errors.ts'
import { isOneOf } from '../contracts/records.ts'

/** What a virus scanner, or a process that is still ending, causes for a moment. */
const PASSING_FAILURES = ['EBUSY', 'EMFILE', 'ENFILE', 'ENOTEMPTY', 'EPERM']
const RETRY_WAITS_MS = [100, 200, 300]

/** Walks by hand: a home holds junctions into the installation, which a recursive removal might follow. */
export function removeTree(path: string): void {
  withPlainFiles(() => removeEntry(path))
}

function removeEntry(path: string): void {
  const entry = examine(path)
  if (!entry) return
  try {
    if (entry.isDirectory()) {
      for (const name of readdirSync(path)) removeEntry(join(path, name))
      rmdirSync(path)
    } else unlinkSync(path)
  } catch (cause) {
    if (errorCode(cause) !== 'ENOENT') throw cause
  }
}

/** Blocks between attempts, since its callers run before the platform is ready and as the process exits. */
export function retryWhileBusy(operation: () => void, wait: (ms: number) => void = block): void {
  for (const ms of RETRY_WAITS_MS) {
    try {
      operation()
      return
    } catch (cause) {
      if (!isOneOf(PASSING_FAILURES, errorCode(cause))) throw cause
    }
    wait(ms)
  }
  operation()
}

function block(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
