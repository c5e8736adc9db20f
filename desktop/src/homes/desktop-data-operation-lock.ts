// Keeps two launcher processes from changing the desktop's data at the same time.
import { randomUUID } from 'node:crypto'
import { lstatSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRunning } from '../base/is-running.ts'
import { unlinkSync } from '../base/patient-files.ts'
import { createFile, ensurePrivateDirectory, readStateBytes } from '../base/state-file.ts'
import { attemptJson } from '../contracts/attempt.ts'
import { errorCode } from '../contracts/errors.ts'
import { hasExactKeys, isWholeNumber } from '../contracts/records.ts'
import { once } from '../contracts/single-run.ts'
import { desktopDataDirectoryStatePath } from './locator-file.ts'
import { DesktopDataDirectoryError } from './paths.ts'

const MAX_LOCK_BYTES = 8192
const MAX_OPERATION_LENGTH = 128

/**
 * `id` is the token that a child process hands to `assertDesktopDataOperationLockOwner`. The
 * holder must call `release` itself; nothing here does so at exit.
 */
export interface DesktopDataOperationLease {
  readonly id: string
  readonly operation: string
  release(): void
}

/**
 * What the checks need from the record. `createdAt` must be present as a string but is dropped
 * after reading.
 */
interface LockOwner {
  readonly id: string
  readonly pid: number
  readonly operation: string
}

const busy = (message: string) => new DesktopDataDirectoryError('busy', message)

/**
 * Next to the locator, hence outside the homes, so moving a home to the trash leaves the lock in
 * place.
 */
export function desktopDataOperationLockPath(userDataDir: string): string {
  return join(dirname(desktopDataDirectoryStatePath(userDataDir)), 'operation.lock')
}

/**
 * Does not wait: it returns a lease or throws at once. A lock left by a process that has ended is
 * removed and taken over, while a record that cannot be read or validated stops the attempt.
 */
export function acquireDesktopDataOperationLock(
  userDataDir: string,
  operation: string,
): DesktopDataOperationLease {
  // The name is repeated in the error that other processes show, so it must be non-empty, at most
  // 128 characters long and free of NUL.
  if (!operation || operation.length > MAX_OPERATION_LENGTH || operation.includes('\0')) {
    throw busy('Desktop data operation name is invalid')
  }
  const path = desktopDataOperationLockPath(userDataDir)
  ensurePrivateDirectory(dirname(path), () => busy('Desktop data operation lock directory is unsafe'))
  // Tells apart two leases taken by the same process, which share a pid.
  const id = randomUUID()
  const record = `${JSON.stringify({ id, pid: process.pid, operation, createdAt: new Date().toISOString() })}\n`

  // At most one takeover per call. If the first create fails and the owner is dead, the file goes
  // and the second create runs with `mayReclaim` false; should another process have got in
  // between, that create fails too and its operation is named in the error.
  for (let mayReclaim = true; !tryCreate(path, record); mayReclaim = false) {
    const owner = readOwner(path)
    if (!mayReclaim || isRunning(owner.pid)) throw busy(`Desktop data is busy with ${owner.operation}`)
    unlinkSync(path)
  }
  // The record is read again first, so a lease whose file was replaced by another owner throws and
  // does not delete that owner's lock.
  const release = once(() => {
    const owner = readOwner(path)
    if (owner.id !== id || owner.pid !== process.pid)
      throw busy('Desktop data operation lock ownership changed')
    unlinkSync(path)
  })
  return { id, operation, release }
}

/** For a child process that must prove that it runs inside the operation holding the lock. */
export function assertDesktopDataOperationLockOwner(userDataDir: string, id: string): void {
  if (!id || id.includes('\0')) throw busy('Desktop data operation token is invalid')
  const owner = readOwner(desktopDataOperationLockPath(userDataDir))
  // A matching id is not enough: the record outlives a crashed owner, so the process must still be
  // running as well.
  if (owner.id !== id || !isRunning(owner.pid)) throw busy('Desktop data operation token is stale')
}

function tryCreate(path: string, record: string): boolean {
  try {
    createFile(path, record)
    return true
  } catch (cause) {
    // An existing file is the expected sign that the lock is taken. Other failures, such as a full
    // disk, are passed on, since retrying would hide them.
    if (errorCode(cause) === 'EEXIST') return false
    throw cause
  }
}

/**
 * Shared by taking, releasing and checking the lock. It returns a complete owner or throws, so no
 * caller has to deal with a partly written record.
 */
function readOwner(path: string): LockOwner {
  lstatSync(path) // a lock that has vanished fails with the system's error
  const bytes = readStateBytes(path, {
    maxBytes: MAX_LOCK_BYTES,
    refuse: () => busy('Desktop data operation lock is unsafe'),
  })
  const record = attemptJson(String(bytes))
  if (hasExactKeys(record, ['id', 'pid', 'operation', 'createdAt'])) {
    const { id, pid, operation, createdAt } = record
    const named = typeof id === 'string' && typeof operation === 'string' && typeof createdAt === 'string'
    // The pid must be a whole number from 1 before it is used to ask whether the owner is running.
    if (named && isWholeNumber(pid, 1)) return { id, pid, operation }
  }
  throw busy('Desktop data operation lock is invalid')
}
