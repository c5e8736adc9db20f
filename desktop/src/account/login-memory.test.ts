import {
  chmodSync,
  copyFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../testing/files.ts'
import {
  clearDesktopLoginMemory,
  desktopLoginMemoryStatePath,
  readDesktopLoginMemory,
  validDesktopUserKey,
  writeDesktopLoginMemory,
} from './login-memory.ts'

async function rememberingAlice() {
  const data = temporaryFolder()
  const { state } = await writeDesktopLoginMemory(data, { userKey: 'alice' })
  return { data, state, path: desktopLoginMemoryStatePath(data) }
}

test('remembers one user privately, until cleared', async () => {
  const data = temporaryFolder()
  const path = desktopLoginMemoryStatePath(data)
  await clearDesktopLoginMemory(data)
  expect([readDesktopLoginMemory(data), readdirSync(data)]).toEqual([undefined, []])

  mkdirSync(dirname(path), { mode: 0o755 })
  await writeDesktopLoginMemory(data, { userKey: ' alice ', displayName: ' 陈晓雯 ' })
  expect(readDesktopLoginMemory(data)).toMatchObject({
    state: { userKey: 'alice', displayName: '陈晓雯' },
    homeDir: join(homedir(), 'dravel', 'alice'),
  })
  expect([permissions(path), permissions(dirname(path))]).toEqual([0o600, 0o700])
  await writeDesktopLoginMemory(data, { userKey: 'bob', displayName: '陈'.repeat(86) })
  expect(readDesktopLoginMemory(data)?.state).toMatchObject({ userKey: 'bob', displayName: null })

  const cleared = clearDesktopLoginMemory(data)
  // At once, since a file that something holds is removed much later, or never.
  expect(readdirSync(dirname(path))).toContain('signed-out')
  await cleared
  expect([readdirSync(dirname(path)), readDesktopLoginMemory(data)]).toEqual([['signed-out'], undefined])
  await expect(clearDesktopLoginMemory('relative')).rejects.toMatchObject({ code: 'invalid-path' })
})

test('accepts only keys that name a folder inside the root', () => {
  const fit = ['admin', 'a b', '张三', '.a', 'x'.repeat(255)]
  const unfit = ['', '.', 'a..b', 'a/b', 'a\\b', 'a\n', 'a\0', '张'.repeat(86)]
  expect([...fit, ...unfit].filter(validDesktopUserKey)).toEqual(fit)
})

test.for<[object | string, string]>([
  ['{', 'valid JSON'],
  [{ token: 't' }, 'version-one fields'],
  [{ version: 2 }, 'version-one fields'],
  [{ userKey: '../bob' }, 'version-one fields'],
  [{ updatedAt: '2025-01-01T00:00:00Z' }, 'canonical ISO timestamp'],
])('refuses the content %j, which the next sign-in replaces', async ([change, detail]) => {
  const { data, state, path } = await rememberingAlice()
  writeFileSync(path, typeof change === 'string' ? change : JSON.stringify({ ...state, ...change }))
  expect(() => readDesktopLoginMemory(data)).toThrow(detail)
  await writeDesktopLoginMemory(data, { userKey: 'bob' })
  expect(readDesktopLoginMemory(data)?.state.userKey).toBe('bob')
})

function inPlaceOf(path: string, create: () => void): void {
  rmSync(path)
  create()
}

test.for<[string, (path: string) => void]>([
  ['permissions must be 600', (path) => chmodSync(path, 0o644)],
  ['exceeds 65536 bytes', (path) => writeFileSync(path, ' '.repeat(65_537))],
  ['not a regular file', (path) => inPlaceOf(path, () => symlinkSync(`${path}.real`, path))],
  ['not a regular file', (path) => inPlaceOf(path, () => mkdirSync(path))],
])('does not read an unsafe file, which the next sign-in replaces: %s', async ([detail, spoil]) => {
  const { data, path } = await rememberingAlice()
  copyFileSync(path, `${path}.real`)
  spoil(path)
  expect(() => readDesktopLoginMemory(data)).toThrow(detail)
  await writeDesktopLoginMemory(data, { userKey: 'bob' })
  expect(readDesktopLoginMemory(data)?.state.userKey).toBe('bob')
  expect(readFileSync(`${path}.real`, 'utf8')).toContain('alice')
})
