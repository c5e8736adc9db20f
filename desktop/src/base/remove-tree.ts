import { lstatSync, readdirSync, rmdirSync, unlinkSync } from 'node:fs'
import { sep, toNamespacedPath } from 'node:path'
import { errorCode } from '../contracts/errors.ts'
import { isOneOf } from '../contracts/records.ts'
import { withPlainFiles } from './application-archive.ts'

/** What a virus scanner, or a process that is still ending, causes for a moment. */
const PASSING_FAILURES = ['EBUSY', 'EMFILE', 'ENFILE', 'ENOTEMPTY', 'EPERM']
const RETRY_WAITS_MS = [100, 200, 300]

const SEPARATOR = Buffer.from(sep)

/**
 * Removes whatever is there, and of a link only the link. On Windows, Electron's recursive `rmSync` would empty
 * what a junction leads to: the installation, or a user's own folder that holds a plugin.
 */
export function removeTree(path: string): void {
  // As bytes, since on Linux a name need not be text.
  withPlainFiles(() => removeEntry(Buffer.from(toNamespacedPath(path))))
}

function removeEntry(path: Buffer): void {
  const entry = lstatSync(path, { throwIfNoEntry: false })
  if (!entry) return
  try {
    if (entry.isDirectory()) {
      for (const name of readdirSync(path, 'buffer')) removeEntry(Buffer.concat([path, SEPARATOR, name]))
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
