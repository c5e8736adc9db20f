import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import { removeTree, retryWhileBusy } from './remove-tree.ts'

test.runIf(process.platform === 'linux')('removes a file whose name is no text', () => {
  const folder = temporaryFolder({ 'unpacked/a': '' })
  writeFileSync(Buffer.concat([Buffer.from(`${folder}/unpacked/`), Buffer.from([0xd6, 0xd0])]), '')
  removeTree(join(folder, 'unpacked'))
  expect(readdirSync(folder)).toEqual([])
})

test.each([
  ['EBUSY', 4, [100, 200, 300]],
  ['EACCES', 1, []],
])('tries a removal that fails with %s %i times', (code, attempts, expectedWaits) => {
  const waits: number[] = []
  const remove = vi.fn(() => {
    throw Object.assign(new Error(code), { code })
  })
  expect(() => retryWhileBusy(remove, (ms) => waits.push(ms))).toThrow(code)
  expect([remove.mock.calls.length, waits]).toEqual([attempts, expectedWaits])
})
