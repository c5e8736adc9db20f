/*
 * Stores a version 2 session log in a temporary folder, opens it through the JSONL persistence
 * plugin, and checks the migrated header as well as both files on disk.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Context } from '@tarnel-ai/korvel'
import { SessionId } from '@tarnel-ai/tovu-session'
import JsonlSessionPersistence from '@tarnel-ai/tovu-session-persistence-jsonl'
import { readFileSync } from '../base/patient-files.ts'
import { check, withFixture } from './checks.ts'

/** A session of an older release opens in the current format, and its original log stays as it was. */
export function checkSessionMigration(): Promise<void> {
  const id = SessionId('packaged-migration')
  // Old and new log share a folder and differ only in the number: session.v2.jsonl and
  // session.v3.jsonl.
  const log = (version: number) => join('_no-cwd', id, `session.v${version}.jsonl`)
  const stored = { type: 'session', version: 2, id, createdAt: 1, isSeeded: false, delegationDepth: 0 }
  const original = `${JSON.stringify({ ...stored, agentPreset: 'code' })}\n`

  return withFixture('tovu-packaged-session-migration-', { [log(2)]: original }, async (root) => {
    const ctx = new Context()
    try {
      await ctx.plugin(JsonlSessionPersistence, { root, compression: 'none' })
      const handle = await ctx.sessionPersistence.open(id)
      try {
        // The stored version 2 with preset 'code' must come back as version 3 with 'ptc'.
        const { version, agentPreset } = handle.header
        check(
          version === 3 && agentPreset === 'ptc',
          'did not migrate the legacy preset through the upstream worker',
        )
      } finally {
        await handle.close()
      }
      // Close and flush come first, so the checks on disk do not race with pending writes.
      await ctx.sessionPersistence.flush()
      check(existsSync(join(root, log(3))), 'did not publish the V3 session log')
      check(readFileSync(join(root, log(2)), 'utf8') === original, 'changed the original V2 session log')
    } finally {
      // Shuts the plugin down while its folder still exists.
      await ctx.fiber.dispose()
    }
  })
}
