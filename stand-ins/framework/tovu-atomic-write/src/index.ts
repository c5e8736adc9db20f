export { type FileLockOptions, withFileLock } from './file-lock.ts'
export { type WriteFileAtomicOptions, writeFileAtomic } from './write-file.ts'
