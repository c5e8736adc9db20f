/*
 * Finds the UUID stored under a user data folder, or creates and stores one. The path and the
 * directory are checked first, then the file is read without a lock. Only when that yields no
 * valid id does the code take the lock, read again and write. Failures reach the caller as one
 * error type, with the original error as the cause where there was one.
 */
import { randomUUID } from 'node:crypto'
import { dirname, join, resolve } from 'node:path'
import { isOneLineAbsolutePath } from '../base/absolute-path.ts'
import { ensurePrivateDirectory, examine, readStateFile, type StateFileFault } from '../base/state-file.ts'
import type { DesktopInstallationId } from '../contracts/updates.ts'
import { whileLocked, writeAtomically } from '../profiles/state/atomic-write.ts'

export const DESKTOP_INSTALLATION_ID_HEADER = 'X-TOVU-Desktop-Installation-Id'
export const DESKTOP_INSTALLATION_ID_RELATIVE_PATH = join('identity', 'installation-id')
/**
 * A stored id takes 37 bytes, 36 characters and a newline. A file above the limit counts as damage
 * and is replaced.
 */
export const MAX_DESKTOP_INSTALLATION_ID_BYTES = 128

/**
 * The fixed 4 is the UUID version and [89ab] the variant. Without the m flag, $ matches only at
 * the very end, so a trailing newline fails.
 */
const UUID_V4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/** Faults that are refused. Any other is damage, which a new id repairs. */
const REFUSALS: Partial<Record<StateFileFault, string>> = {
  'not-a-file': 'Desktop installation identity state must be an ordinary file.',
  changed: 'Desktop installation identity state changed while it was being opened.',
}

export interface DesktopInstallationIdOptions {
  readonly randomUUID?: () => string
}

export class DesktopInstallationIdError extends Error {
  override readonly name = 'DesktopInstallationIdError'
}

export function desktopInstallationIdPath(userDataPath: string): string {
  if (!isOneLineAbsolutePath(userDataPath)) {
    throw new DesktopInstallationIdError(
      'Desktop userData must be an absolute path without control characters.',
    )
  }
  return resolve(userDataPath, DESKTOP_INSTALLATION_ID_RELATIVE_PATH)
}

function isInstallationId(value: unknown): value is DesktopInstallationId {
  return typeof value === 'string' && UUID_V4.test(value)
}

export function parseDesktopInstallationId(value: unknown): DesktopInstallationId | undefined {
  return isInstallationId(value) ? value : undefined
}

export function assertDesktopInstallationId(value: string): DesktopInstallationId {
  if (isInstallationId(value)) return value
  throw new DesktopInstallationIdError('Desktop installation identity must be a canonical lowercase UUID v4.')
}

/** The id of this data folder. Never hands out one that is not stored. */
export async function getOrCreateDesktopInstallationId(
  userDataPath: string,
  options: DesktopInstallationIdOptions = {},
): Promise<DesktopInstallationId> {
  const path = desktopInstallationIdPath(userDataPath)
  await failingAs('Desktop identity state directory is unavailable.', () =>
    ensurePrivateDirectory(
      dirname(path),
      () => new DesktopInstallationIdError('Desktop identity state directory must be an ordinary directory.'),
    ),
  )
  // The second read is needed because another caller may have stored an id while this one waited
  // for the lock. Without it, three first callers could each write their own, and two would hold
  // an id that is no longer on disk.
  const findOrStore = async () => (await readId(path)) ?? storeId(path, (options.randomUUID ?? randomUUID)())
  // Every start comes here, and all but the first can do without the lock, which something may have left behind.
  return failingAs(
    'Desktop installation identity could not be persisted safely.',
    async () => (await readId(path)) ?? whileLocked(path, findOrStore),
  )
}

async function readId(path: string): Promise<DesktopInstallationId | undefined> {
  await failingAs('Desktop installation identity state could not be inspected.', () => examine(path))
  const text = await failingAs('Desktop installation identity state could not be read safely.', () =>
    readStateFile(path, {
      maxBytes: MAX_DESKTOP_INSTALLATION_ID_BYTES,
      otherMode: 'repair',
      refuse: (fault) => (REFUSALS[fault] ? new DesktopInstallationIdError(REFUSALS[fault]) : undefined),
    }),
  )
  // Removes one newline at most: the bare id and the id with one newline pass, while an id with
  // two keeps one and is rejected. Absent text gives undefined as well.
  return parseDesktopInstallationId(text?.replace(/\n$/, ''))
}

async function storeId(path: string, uuid: string): Promise<DesktopInstallationId> {
  // The generator can come from the options, so its result is checked before anything is written.
  const id = assertDesktopInstallationId(uuid)
  await writeAtomically(path, `${id}\n`)
  return id
}

async function failingAs<T>(message: string, step: () => T | Promise<T>): Promise<T> {
  try {
    // The await must stay inside the try, or a rejected promise would bypass the catch.
    return await step()
  } catch (cause) {
    // Calls are nested, and the innermost message wins: a failed inspection in the first read is
    // not relabelled as a failure to persist.
    throw cause instanceof DesktopInstallationIdError
      ? cause
      : new DesktopInstallationIdError(message, { cause })
  }
}
