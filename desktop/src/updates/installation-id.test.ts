/*
 * Runs the id lookup against real temporary folders and checks what it returns, stores and
 * refuses. Damage, symbolic links and a held lock are set up on disk, so the state file helpers
 * take part in each result.
 */
import { readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../testing/files.ts'
import { whileLocked } from '../profiles/state/atomic-write.ts'
import { desktopInstallationIdPath, getOrCreateDesktopInstallationId } from './installation-id.ts'

const ID = '01234567-89ab-4cde-8f01-23456789abcd'

test('gives concurrent first callers the one id that is stored', async () => {
  const folder = temporaryFolder()
  const ids = await Promise.all([1, 2, 3].map(() => getOrCreateDesktopInstallationId(folder)))
  const stored = readFileSync(desktopInstallationIdPath(folder), 'utf8')
  // The file ends in a newline that the returned ids lack. Adding it compares all three callers
  // with the file at once.
  expect(ids.map((id) => `${id}\n`)).toEqual([stored, stored, stored])
})

test('keeps a valid id, whoever holds its lock, and narrows its permissions', async () => {
  const folder = temporaryFolder({ 'identity/installation-id': ID })
  const path = desktopInstallationIdPath(folder)
  // The lock is held around the call, so a valid id has to come from the first read, which takes
  // no lock.
  expect(await whileLocked(path, () => getOrCreateDesktopInstallationId(folder))).toBe(ID)
  expect([permissions(dirname(path)), permissions(path)]).toEqual([0o700, 0o600])
})

// Upper case fails the pattern, two newlines leave one behind, 129 bytes exceed the limit by one,
// and 0xff 0xfe is not UTF-8.
test.for([ID.toUpperCase(), `${ID}\n\n`, 'a'.repeat(129), Uint8Array.of(0xff, 0xfe)])(
  'replaces damage %#',
  async (damage) => {
    const folder = temporaryFolder({ 'identity/installation-id': damage })
    const fresh = ID.replace('0', 'f')
    expect(await getOrCreateDesktopInstallationId(folder, { randomUUID: () => fresh })).toBe(fresh)
  },
)

test('refuses a linked folder, a folder in place of the file and a relative path', async () => {
  const [linked, target] = [temporaryFolder(), temporaryFolder()]
  symlinkSync(target, join(linked, 'identity'))
  await expect(getOrCreateDesktopInstallationId(linked)).rejects.toThrow('must be an ordinary directory')
  // An empty target shows that nothing was written through the link.
  expect(readdirSync(target)).toEqual([])

  const blocked = temporaryFolder({ 'identity/installation-id/x': '' })
  await expect(getOrCreateDesktopInstallationId(blocked)).rejects.toThrow('must be an ordinary file')
  await expect(getOrCreateDesktopInstallationId('data')).rejects.toThrow('must be an absolute path')
})
