import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import { removeTree } from './remove-tree.ts'

test.runIf(process.platform === 'linux')('removes a file whose name is no text', () => {
  const folder = temporaryFolder({ 'unpacked/a': '' })
  writeFileSync(Buffer.concat([Buffer.from(`${folder}/unpacked/`), Buffer.from([0xd6, 0xd0])]), '')
  removeTree(join(folder, 'unpacked'))
  expect(readdirSync(folder)).toEqual([])
})
