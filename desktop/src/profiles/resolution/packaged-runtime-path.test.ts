/*
 * Checks how a dependency's file is located from a module inside an archive, here an ordinary
 * folder named `app.asar`, and which entry strings are refused.
 */
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { installPackage } from '../../../testing/profiles.ts'
import { packagedDependencyPath } from './packaged-runtime-path.ts'

test('finds the root of a package that does not export its manifest, inside the archive', () => {
  const archive = join(temporaryFolder(), 'app.asar')
  const files = { 'dist/main.js': '', 'dist/package.json': '{"type":"module"}' }
  // Only the main entry is exported, so the root is found by climbing from `dist`. The manifest
  // there has no name and is passed over.
  const root = installPackage(archive, '@scope/tool', { exports: './dist/main.js' }, files)
  const moduleUrl = pathToFileURL(join(archive, 'lib/main.js')).href
  expect(packagedDependencyPath(moduleUrl, '@scope/tool/bin/run.js')).toBe(join(root, 'bin/run.js'))
  // The first failure is the one reported, hence the manifest in the message.
  expect(() => packagedDependencyPath(moduleUrl, 'absent/bin.js')).toThrow("'absent/package.json'")
})

test.each(['', '../outside', '/yaml', 'yaml//x', 'yaml\\x', 'yaml/./x', '@scope'])(
  'refuses the entry %j',
  (entry) => {
    expect(() => packagedDependencyPath(import.meta.url, entry)).toThrow('must be a relative POSIX path')
  },
)
