/*
 * Checks the session projection cache under a home folder and renames it to a timestamped backup
 * when its size exceeds a limit. Bad arguments throw, while the states of the cache come back as a
 * `status`. The new backup is in place before older ones are removed, so a failed rename costs no
 * backup.
 */
import { readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isAbsolutePath } from '../../base/absolute-path.ts'
import { renameSync, unlinkSync } from '../../base/patient-files.ts'
import { examine } from '../../base/state-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'

export const SESSION_PROJCACHE_RELATIVE_PATH = join('storages', 'session_projcache.json')
export const SESSION_PROJCACHE_MAX_BYTES = 128 * 1024 * 1024

export interface SessionProjectionCacheRecoveryOptions {
  readonly maxBytes?: number
  readonly now?: () => Date | number
}

export type SessionProjectionCacheRecoveryResult =
  | { readonly status: 'missing' | 'within-limit' | 'non-file'; readonly cachePath: string }
  | {
      readonly status: 'quarantined'
      readonly cachePath: string
      readonly backupPath: string
      readonly sizeBytes: number
    }

/**
 * Used both to name backups and to find old ones for deletion. The live cache's name does not
 * start with it.
 */
const BACKUP_PREFIX = 'session_projcache.oversized-'

/**
 * Moves aside a cache too large for the framework to parse. The framework rebuilds it from the sessions, and
 * where it grows too large again, this happens at every start: so only the newest backup stays.
 */
export function recoverOversizedSessionProjectionCache(
  homeDir: string,
  { maxBytes = SESSION_PROJCACHE_MAX_BYTES, now = Date.now }: SessionProjectionCacheRecoveryOptions = {},
): SessionProjectionCacheRecoveryResult {
  if (!isAbsolutePath(homeDir))
    throw desktopError('session projection cache recovery requires an absolute Tovu home path')
  // Also refuses `NaN`, with which every size comparison would be false, and `Infinity`.
  if (!Number.isFinite(maxBytes) || maxBytes <= 0)
    throw desktopError('session projection cache recovery size limit must be positive')

  const cachePath = join(homeDir, SESSION_PROJCACHE_RELATIVE_PATH)
  const stats = examine(cachePath)
  if (!stats) return { status: 'missing', cachePath }
  if (!stats.isFile()) return { status: 'non-file', cachePath }
  // A cache of exactly the limit stays.
  if (stats.size <= maxBytes) return { status: 'within-limit', cachePath }
  const backupPath = freeBackupPath(dirname(cachePath), new Date(now()))
  renameSync(cachePath, backupPath)
  // Best effort: the cache has already been moved, so a backup that cannot be deleted does not
  // change the result.
  attempt(() => removeOtherBackups(backupPath))
  return { status: 'quarantined', cachePath, backupPath, sizeBytes: stats.size }
}

function freeBackupPath(folder: string, time: Date): string {
  // `2026-08-24T08:15:16.123Z` becomes `20260824T081516123Z`, without the colons that Windows
  // forbids in file names.
  const stem = `${BACKUP_PREFIX}${time.toISOString().replace(/[-:.]/g, '')}`
  // The first candidate has no counter; the next ones end in `.1`, `.2` and so on, so a backup
  // from the same millisecond is not overwritten.
  for (let counter = 0; counter < Number.MAX_SAFE_INTEGER; counter++) {
    const path = join(folder, counter === 0 ? `${stem}.json` : `${stem}.${counter}.json`)
    if (!examine(path)) return path
  }
  throw desktopError('could not allocate a unique oversized session projection cache backup path')
}

function removeOtherBackups(newest: string): void {
  const folder = dirname(newest)
  for (const name of readdirSync(folder)) {
    if (name.startsWith(BACKUP_PREFIX) && name !== basename(newest)) unlinkSync(join(folder, name))
  }
}
