import { execFileSync } from 'node:child_process'
import { chmodSync, chownSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../testing/files.ts'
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
  // Root may do anything, so the removal runs as somebody else.
  const nobody = process.getuid?.() === 0 ? 65534 : undefined
  for (const [name, mode] of Object.entries({
    linked: 0o555,
    'home/module/package': 0,
    'home/module': 0o555,
    home: 0o755,
    '.': 0o755,
  })) {
    if (nobody) chownSync(join(folder, name), nobody, nobody)
    chmodSync(join(folder, name), mode)
  }

  const script = `import { removeTree } from ${JSON.stringify(import.meta.resolve('./remove-tree.ts'))}
    if (${nobody}) for (const drop of ['setgid', 'setuid']) process[drop](${nobody})
    removeTree(${JSON.stringify(join(folder, 'home'))})`
  execFileSync(process.execPath, ['--input-type=module', '-e', script])
  expect([readdirSync(folder), permissions(join(folder, 'linked'))]).toEqual([['linked'], 0o555])
  chmodSync(join(folder, 'linked'), 0o755) // so that the test's own clean-up can remove it
})
