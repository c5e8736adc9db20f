/*
 * Tests atomic writing and the file lock against the real file system. Exclusion between processes
 * needs real ones, so `inChild` runs snippets in separate Node processes that share a temporary
 * folder.
 */
import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../../../desktop/testing/files.ts'
import { withFileLock, writeFileAtomic } from './index.ts'

function inChild(body: string) {
  // The module address is resolved here because code passed with `-e` has no file of its own to
  // resolve a relative import from.
  const imports = `import * as fs from 'node:fs/promises'; import { withFileLock } from '${import.meta.resolve('./index.ts')}'`
  return promisify(execFile)(process.execPath, ['--input-type=module', '-e', `${imports}\n${body}`])
}

test('writes a whole file with its modes, and leaves nothing behind when the write fails', async () => {
  const folder = temporaryFolder({ 'taken/by-a-folder': '' })
  await writeFileAtomic(join(folder, 'new/state'), 'text', { mode: 0o666, dirMode: 0o700 })
  // The exact 0o666 matters: a common umask of 0o022 would leave 0o644.
  expect([permissions(join(folder, 'new')), permissions(join(folder, 'new/state'))]).toEqual([0o700, 0o666])
  await expect(writeFileAtomic(join(folder, 'taken'), 'text', { mode: 0o600 })).rejects.toThrow()
  expect(readdirSync(folder)).toEqual(['new', 'taken'])
})

test('excludes other processes and reclaims the lock of a killed one', async () => {
  const folder = temporaryFolder({ count: '0' })
  const path = JSON.stringify(join(folder, 'count'))
  await expect(
    inChild(`await withFileLock(${path}, () => process.kill(process.pid, 'SIGKILL'))`),
  ).rejects.toThrow()
  const increment = `for (let i = 0; i < 20; i++) await withFileLock(${path}, async () =>
    fs.writeFile(${path}, String(Number(await fs.readFile(${path}, 'utf8')) + 1)))`
  await Promise.all([1, 2, 3].map(() => inChild(increment)))
  // Three processes add 20 each, so a single lost update would leave less than 60.
  expect(readFileSync(join(folder, 'count'), 'utf8')).toBe('60')
  expect(readdirSync(folder)).toEqual(['count'])
})

test('gives up after the longest wait', async () => {
  const path = join(temporaryFolder(), 'state')
  // The lock is not reentrant: the inner call waits for the claim of the outer one and fails after
  // about 20 ms.
  await expect(withFileLock(path, () => withFileLock(path, () => {}, { waitMs: 20 }))).rejects.toThrow(
    'timed out',
  )
})
