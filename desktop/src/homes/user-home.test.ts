import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder, writeFiles } from '../../testing/files.ts'
import { writeDesktopLoginMemory } from '../account/login-memory.ts'
import { resolveDesktopDataDirectory } from './data-directory.ts'
import { enterDesktopUserHome } from './user-home.ts'

test('gives each user an empty home of their own, and the locator follows whoever signed in last', async () => {
  const userData = temporaryFolder()
  const enter = async (userKey: string) =>
    enterDesktopUserHome(userData, '/unused', 'default', await writeDesktopLoginMemory(userData, { userKey }))

  const first = await enter('alpha')
  writeFiles(first.homeDir, { 'work.txt': '' })
  expect(await enter('alpha')).toEqual(first)
  const second = await enter('beta')

  expect([readdirSync(second.homeDir), permissions(second.homeDir)]).toEqual([[], 0o700])
  expect(second).toMatchObject({ previousHome: first.homeDir, generation: 2 })
  expect(resolveDesktopDataDirectory(userData, '/unused', 'default')).toEqual(second)
})

test('enters no home whose profiles cannot be listed, and leaves their link as it is', async () => {
  const userData = temporaryFolder()
  const enter = async (userKey: string, occupy: (profiles: string) => void) => {
    const identity = await writeDesktopLoginMemory(userData, { userKey })
    mkdirSync(identity.homeDir, { recursive: true })
    occupy(join(identity.homeDir, 'profiles'))
    return enterDesktopUserHome(userData, '/unused', 'default', identity)
  }
  const disk = join(temporaryFolder(), 'disk')
  await expect(enter('file', (path) => writeFileSync(path, ''))).rejects.toThrow('profiles')
  await expect(enter('linked', (path) => symlinkSync(disk, path))).rejects.toThrow(
    'profiles folder is unavailable',
  )
  mkdirSync(disk)
  expect((await enter('linked', () => {})).homeDir).toContain('linked')
})
