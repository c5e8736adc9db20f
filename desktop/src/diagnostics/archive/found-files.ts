// The archive is made of files that others are writing, locking and removing at the same time.
import { lstatSync, type Stats } from 'node:fs'
import { desktopError, errorCode } from '../../contracts/errors.ts'
import { isOneOf } from '../../contracts/records.ts'

const SKIPPABLE_ERRORS = ['EACCES', 'EBUSY', 'ELOOP', 'ENOENT', 'ENOTDIR', 'EPERM']

export interface FoundFile {
  /** Its name in the archive. */
  readonly name: string
  readonly path: string
  readonly stats: Stats
}

/** Nothing when the file vanished, is locked or is denied. Any other failure fails the export. */
export function unlessSkippable<T>(access: () => T): T | undefined {
  try {
    return access()
  } catch (cause) {
    if (isOneOf(SKIPPABLE_ERRORS, errorCode(cause))) return undefined
    throw cause
  }
}

export function tryExamine(path: string): Stats | undefined {
  return unlessSkippable(() => lstatSync(path))
}

/** Only a regular file; never a link to one. */
export function findFile(path: string, name: string): FoundFile | undefined {
  const stats = tryExamine(path)
  return stats?.isFile() ? { name, path, stats } : undefined
}

export function newestFirst(a: FoundFile, b: FoundFile): number {
  return b.stats.mtimeMs - a.stats.mtimeMs || b.name.localeCompare(a.name, 'en')
}

export function assertUnlinkedDirectory(stats: Stats, purpose: string): void {
  if (!stats.isDirectory()) throw desktopError(`refusing linked ${purpose} directory`)
}
