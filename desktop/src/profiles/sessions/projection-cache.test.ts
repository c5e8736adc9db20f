/*
 * Checks the cache recovery on real folders, with a limit of four bytes and a fixed clock that
 * makes backup names predictable.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { recoverOversizedSessionProjectionCache } from './projection-cache.ts'

const CACHE = 'storages/session_projcache.json'
const recover = (home: string) =>
  recoverOversizedSessionProjectionCache(home, {
    maxBytes: 4,
    now: () => new Date('2026-08-24T08:15:16.123Z'),
  })

it('moves an oversized cache aside and keeps only the newest backup', () => {
  // Shares the start of its name with the backups but not their full prefix, so the cleanup must
  // leave it.
  const home = temporaryFolder({ 'storages/session_projcache.other.json': 'not a backup' })
  // Both contents exceed four bytes. The clock stands still and the first backup still exists when
  // the second is named, hence `.1`.
  for (const [content, counter] of Object.entries({ first: '', second: '.1' })) {
    writeFiles(home, { [CACHE]: content })
    const backupPath = join(home, `storages/session_projcache.oversized-20260824T081516123Z${counter}.json`)
    expect(recover(home)).toMatchObject({ status: 'quarantined', backupPath, sizeBytes: content.length })
    expect(readFileSync(backupPath, 'utf8')).toBe(content)
    expect(readdirSync(join(home, 'storages')).sort()).toEqual([
      'session_projcache.other.json',
      basename(backupPath),
    ])
  }
  expect(recover(home).status).toBe('missing')
})

it('leaves a cache of exactly the limit, and anything that is no file', () => {
  expect(recover(temporaryFolder({ [CACHE]: 'four' })).status).toBe('within-limit')
  // Writing a file below the cache's path makes that path a folder.
  expect(recover(temporaryFolder({ [`${CACHE}/inside`]: '' })).status).toBe('non-file')
})
