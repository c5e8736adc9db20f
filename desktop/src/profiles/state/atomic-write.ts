// The framework's way to replace a file, and to lock one against its other writers. Whether it tries again while
// Windows refuses for a moment is the framework's business, so these do.
// biome-ignore lint/style/noRestrictedImports: this is the door that the rule names
import { type FileLockOptions, withFileLock, writeFileAtomic } from '@tarnel-ai/tovu-atomic-write'
import { retryInBackground } from '../../base/patient-files.ts'
import { PRIVATE_DIRECTORY_MODE, PRIVATE_FILE_MODE } from '../../base/state-file.ts'
import { onceAsync } from '../../contracts/single-run.ts'

export function writeAtomically(path: string, text: string, mode = PRIVATE_FILE_MODE): Promise<void> {
  return retryInBackground(() => writeFileAtomic(path, text, { mode, dirMode: PRIVATE_DIRECTORY_MODE }))
}

/** The latest task of this process under each lock. The next waits for it, and so never at a lock that stays held. */
const latest = new Map<string, Promise<unknown>>()

/** The locks that this process holds. One whose release was refused stays held, and serves every later task. */
const held = new Set<string>()

export function whileLocked<T>(path: string, task: () => Promise<T>, options?: FileLockOptions): Promise<T> {
  const result = (latest.get(path) ?? Promise.resolve()).then(() => runLocked(path, task, options))
  latest.set(path, Promise.allSettled([result]))
  return result
}

async function runLocked<T>(path: string, task: () => Promise<T>, options?: FileLockOptions): Promise<T> {
  if (held.has(path)) return task()
  const result = onceAsync(task)
  const run = async () => {
    held.add(path)
    await Promise.allSettled([result()])
  }
  await retryInBackground(async () => {
    try {
      await withFileLock(path, run, options)
      held.delete(path)
    } catch (cause) {
      // Once the lock is held, only its release can fail here.
      if (!held.has(path)) throw cause
    }
  })
  return result()
}
