/*
 * Signs users in through the login memory and enters the home that goes with each identity, on
 * real folders. The fallback `/unused` never has to exist, because the identity decides the home.
 * After each entry the tests compare the returned location with what the locator resolves to, or
 * check that entry was refused. Damage to the locator is repaired by entering again, except where
 * a folder stands in its place.
 */
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder, writeFiles } from '../../testing/files.ts'
import { writeDesktopLoginMemory } from '../account/login-memory.ts'
import { resolveDesktopDataDirectory } from './data-directory.ts'
import { desktopDataDirectoryStatePath } from './locator-file.ts'
import { enterDesktopUserHome } from './user-home.ts'

test('gives each user an empty home of their own, and the locator follows whoever signed in last', async () => {
  const userData = temporaryFolder()
  const enter = async (userKey: string) =>
    enterDesktopUserHome(userData, '/unused', 'default', await writeDesktopLoginMemory(userData, { userKey }))

  const first = await enter('alpha')
  writeFiles(first.homeDir, { 'work.txt': '' })
  // Entering the same home again returns an equal location, so the generation stays at 1 and the
  // next user gets 2.
  expect(await enter('alpha')).toEqual(first)
  const second = await enter('beta')

  expect([readdirSync(second.homeDir), permissions(second.homeDir)]).toEqual([[], 0o700])
  expect(second).toMatchObject({ previousHome: first.homeDir, generation: 2 })
  expect(resolveDesktopDataDirectory(userData, '/unused', 'default')).toEqual(second)
})

test('enters no home whose profiles cannot be listed, and leaves their link as it is', async () => {
  const userData = temporaryFolder()
  // `occupy` puts something at the `profiles` path before the home is entered. The home itself
  // stays between calls with the same key.
  const enter = async (userKey: string, occupy: (profiles: string) => void) => {
    const identity = await writeDesktopLoginMemory(userData, { userKey })
    mkdirSync(identity.homeDir, { recursive: true })
    occupy(join(identity.homeDir, 'profiles'))
    return enterDesktopUserHome(userData, '/unused', 'default', identity)
  }
  // Not created yet, so the link made below leads nowhere at first.
  const disk = join(temporaryFolder(), 'disk')
  await expect(enter('file', (path) => writeFileSync(path, ''))).rejects.toThrow('profiles')
  await expect(enter('linked', (path) => symlinkSync(disk, path))).rejects.toThrow(
    'profiles folder is unavailable',
  )
  // Nothing but the link's target changes here. The link from the failed attempt is still there
  // and now works, which shows that the refusal did not remove it.
  mkdirSync(disk)
  expect((await enter('linked', () => {})).homeDir).toContain('linked')
})

test('replaces a locator that cannot be used, but neither the target of a link nor a folder', async () => {
  const userData = temporaryFolder()
  const identity = await writeDesktopLoginMemory(userData, { userKey: 'alice' })
  const enter = () => enterDesktopUserHome(userData, '/unused', 'default', identity)
  await enter()
  const locator = desktopDataDirectoryStatePath(userData)
  const target = join(userData, 'target')
  // Applied one after another to the same locator; each entry must repair the file before the next
  // damage is done. `open` leaves the content valid and changes just the mode.
  const damages = {
    empty: () => writeFileSync(locator, ''),
    zeroed: () => writeFileSync(locator, Buffer.alloc(200)),
    open: () => chmodSync(locator, 0o644),
    // The valid record moves to `target` and the locator becomes a link to it, so a write through
    // the link would show up in that file.
    linked: () => {
      renameSync(locator, target)
      symlinkSync(target, locator)
    },
  }
  for (const [name, damage] of Object.entries(damages)) {
    damage()
    expect((await enter()).homeDir, name).toBe(identity.homeDir)
    expect(resolveDesktopDataDirectory(userData, '/unused', 'default').homeDir, name).toBe(identity.homeDir)
  }
  // The old record is still readable, so the link was replaced and the file behind it was not
  // deleted.
  expect(readFileSync(target, 'utf8')).toContain('alice')

  rmSync(locator)
  // A folder is not removed to make room for a locator, so even a sign-in fails here.
  mkdirSync(locator)
  await expect(enter()).rejects.toThrow('not a regular file')
})
