// The framework's way to replace a file, and to lock one against its other writers. Whether it tries again while
// Windows refuses for a moment is the framework's business, so these do.
// biome-ignore lint/style/noRestrictedImports: this is the door that the rule names
import { type FileLockOptions, withFileLock, writeFileAtomic } from '@tarnel-ai/tovu-atomic-write'
import { retryInBackground } from '../../base/patient-files.ts'
import { PRIVATE_DIRECTORY_MODE, PRIVATE_FILE_MODE } from '../../base/state-file.ts'

export function writeAtomically(path: string, text: string, mode = PRIVATE_FILE_MODE): Promise<void> {
  return retryInBackground(() => writeFileAtomic(path, text, { mode, dirMode: PRIVATE_DIRECTORY_MODE }))
}

export function whileLocked<T>(path: string, task: () => Promise<T>, options?: FileLockOptions): Promise<T> {
  let result: Promise<T> | undefined
  const run = () => {
    result = task()
    return result
  }
  // A refusal after the task has run can only concern the release of the lock.
  return retryInBackground(() => result ?? withFileLock(path, run, options))
}
