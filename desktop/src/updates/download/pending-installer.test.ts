/*
 * Checks the life of the pending-installer record in a temporary data folder: written, found due,
 * resolved, or refused. recorded() starts each test with an installer, a record of it and an
 * unrelated document that must never become a target for deletion. Most tests then change the
 * files on disk and ask through pending(), which stands for the start of a given version on win32.
 */
import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import {
  pendingDesktopUpdateArtifact,
  recordDesktopUpdateArtifact,
  resolveDesktopUpdateArtifact,
} from './pending-installer.ts'

async function recorded() {
  const data = temporaryFolder({ 'updates/setup.exe': 'installer', 'report.docx': 'precious' })
  const artifact = { platform: 'win32', version: '2.1.0', path: join(data, 'updates', 'setup.exe') } as const
  await recordDesktopUpdateArtifact(data, artifact)
  const pending = (version = '2.1.0') => pendingDesktopUpdateArtifact(data, version, 'win32')
  return { data, artifact, pending, record: join(data, 'updates', 'pending-installer.json') }
}

test('an installer is due once its version runs, on its own platform', async () => {
  const { data, artifact, pending, record } = await recorded()
  expect(readFileSync(record, 'utf8')).toBe(`${JSON.stringify({ stateVersion: 1, ...artifact })}\n`)
  expect([permissions(record), permissions(dirname(record))]).toEqual([0o600, 0o700])

  // A beta of 2.1.0 comes before 2.1.0, so the installer is not due yet. Neither this nor the
  // other platform removes the record, as the last line shows.
  expect(await pending('2.1.0-beta.1')).toBeUndefined()
  expect(await pendingDesktopUpdateArtifact(data, '2.1.0', 'darwin')).toBeUndefined()
  expect([await pending('2.1.0'), await pending('2.2.0')]).toEqual([artifact, artifact])
})

test.for([true, false])('resolving forgets the recorded installer only (remove: %s)', async (remove) => {
  const { data, artifact, pending } = await recorded()
  // The version differs from the recorded one, so nothing may be deleted even though removal is
  // asked for.
  await expect(resolveDesktopUpdateArtifact(data, { ...artifact, version: '2.2.0' }, true)).rejects.toThrow(
    'state changed',
  )
  await resolveDesktopUpdateArtifact(data, artifact, remove)
  expect([existsSync(artifact.path), await pending()]).toEqual([!remove, undefined])
})

test('refuses an installer that became a link, and forgets one that is gone', async () => {
  const { data, artifact, pending, record } = await recorded()
  rmSync(artifact.path)
  // The link leads to an existing regular file, so a check that followed it would accept the
  // document.
  symlinkSync(join(data, 'report.docx'), artifact.path)
  await expect(pending()).rejects.toThrow('not a regular file')
  await expect(recordDesktopUpdateArtifact(data, artifact)).rejects.toThrow('must be a regular file')
  rmSync(artifact.path)
  expect([await pending(), existsSync(record)]).toEqual([undefined, false])
})

test('a damaged record names nothing for deletion', async () => {
  const { data, artifact, pending, record } = await recorded()
  const changed = (changes: object) => JSON.stringify({ stateVersion: 1, ...artifact, ...changes })
  const changes = [
    { stateVersion: 2 },
    { extra: 1 },
    { version: 'v2.1.0' },
    { path: join(data, 'report.docx') },
  ]
  // The padded text is still valid JSON, but at 4097 bytes it is one over the limit. The last
  // change names an existing file whose extension does not fit the platform.
  for (const text of ['{', '{}', changed({}).padEnd(4097), ...changes.map(changed)]) {
    writeFileSync(record, text)
    await expect(pending(), text).rejects.toMatchObject({ code: 'invalid-options' })
  }
})
