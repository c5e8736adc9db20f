import { readdirSync } from 'node:fs'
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

test('does not enter a home whose profiles cannot be listed', async () => {
  const userData = temporaryFolder()
  const identity = await writeDesktopLoginMemory(userData, { userKey: 'gamma' })
  writeFiles(identity.homeDir, { profiles: 'a file' })
  await expect(enterDesktopUserHome(userData, '/unused', 'default', identity)).rejects.toThrow('profiles')
})
