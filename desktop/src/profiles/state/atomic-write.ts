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

/**
 * The locks whose release was refused, each with the latest task under it. They are still this process's, and would
 * keep it waiting for ever.
 */
const keptLocks = new Map<string, Promise<unknown>>()

export async function whileLocked<T>(
  path: string,
  task: () => Promise<T>,
  options?: FileLockOptions,
): Promise<T> {
  const latest = keptLocks.get(path)
  if (latest) {
    const next = latest.then(task)
    keptLocks.set(path, Promise.allSettled([next]))
    return next
  }

  const result = onceAsync(task)
  let hasRun = false
  const run = async () => {
    hasRun = true
    await Promise.allSettled([result()])
  }
  await retryInBackground(() =>
    withFileLock(path, run, options).catch((cause) => {
      if (!hasRun) throw cause
      // A failure of the task comes with its result, so this is one of the release.
      keptLocks.set(path, Promise.resolve())
    }),
  )
  return result()
}
