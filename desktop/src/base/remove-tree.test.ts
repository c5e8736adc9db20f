import { chmodSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../testing/files.ts'
import { runAsOwner } from '../../testing/ordinary-user.ts'
import { removeTree } from './remove-tree.ts'

test.runIf(process.platform === 'linux')('removes a file whose name is no text', () => {
  const folder = temporaryFolder({ 'unpacked/a': '' })
  writeFileSync(Buffer.concat([Buffer.from(`${folder}/unpacked/`), Buffer.from([0xd6, 0xd0])]), '')
  removeTree(join(folder, 'unpacked'))
  expect(readdirSync(folder)).toEqual([])
})

test.skipIf(process.platform === 'win32')('removes folders that their owner may not write or read', () => {
  const folder = temporaryFolder({ 'home/module/package/file': '', 'linked/file': '' })
  symlinkSync(join(folder, 'linked'), join(folder, 'home/module/link'))
  for (const [name, mode] of Object.entries({
    linked: 0o555,
    'home/module/package': 0,
    'home/module': 0o555,
  }))
    chmodSync(join(folder, name), mode)

  runAsOwner(
    folder,
    `import { removeTree } from ${JSON.stringify(import.meta.resolve('./remove-tree.ts'))}
    removeTree(${JSON.stringify(join(folder, 'home'))})`,
  )
  expect([readdirSync(folder), permissions(join(folder, 'linked'))]).toEqual([['linked'], 0o555])
  chmodSync(join(folder, 'linked'), 0o755) // so that the test's own clean-up can remove it
})
