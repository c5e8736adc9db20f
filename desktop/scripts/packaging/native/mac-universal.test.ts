/*
 * Checks the preparation of the universal macOS files on empty files in a temporary workspace, and
 * checks the inventory itself. `workspace` creates the files it is given, and `executables` tells
 * which of them have become executable.
 */
import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { MACOS_UNIVERSAL_NATIVE_ENTRIES as entries, macUniversalNativeEntries } from './inventory.ts'
import { prepareMacUniversalRuntime } from './mac-universal.ts'

const PATHS = entries.map(({ path }) => path)

/** The packages are hoisted to the workspace. */
function workspace(paths: string[]) {
  const root = temporaryFolder(Object.fromEntries(paths.map((path) => [path, ''])))
  const desktopRoot = join(root, 'desktop')
  return {
    root,
    // The `desktop` folder is never created, so each file must be found one level up, in the
    // workspace.
    prepare: () => prepareMacUniversalRuntime({ desktopRoot, entries, exists: existsSync, chmod: chmodSync }),
    executables: () => paths.filter((path) => permissions(join(root, path)) === 0o755),
  }
}

test('makes both terminal helpers executable, and nothing else', () => {
  const { prepare, executables } = workspace(PATHS)
  prepare()
  expect(executables()).toEqual([
    'node_modules/node-pty/prebuilds/darwin-arm64/spawn-helper',
    'node_modules/node-pty/prebuilds/darwin-x64/spawn-helper',
  ])
})

test('lists every missing file and changes no mode', () => {
  // The last two entries are the x64 `pty.node` and `spawn-helper`. The arm64 helper is present,
  // and its unchanged mode proves that the check of all files comes before the first `chmod`.
  const { root, prepare, executables } = workspace(PATHS.slice(0, -2))
  const missing = PATHS.slice(-2).map((path) => join(root, path))
  expect(prepare).toThrow(`universal macOS runtime is missing 2 native file(s): ${missing.join(', ')}`)
  expect(executables()).toEqual([])
})

test('a native file is required exactly when its package is in the closure', () => {
  // One package name keeps both of its slices and drops every other entry.
  expect(macUniversalNativeEntries(new Set(['fs-ext']))).toEqual([
    { arch: 'arm64', path: 'node_modules/fs-ext/prebuilds/darwin-arm64/electron.abi148.node' },
    { arch: 'x86_64', path: 'node_modules/fs-ext/prebuilds/darwin-x64/electron.abi148.node' },
  ])
  // Without an argument, the closure is that of the real installation.
  expect(macUniversalNativeEntries()).toContainEqual({
    arch: 'x86_64',
    path: 'node_modules/@vscode/ripgrep-darwin-x64/bin/rg',
  })
})

// The inventory spells out the versions in its file names, while `sharp` reports those it really
// uses. An upgrade of `sharp` fails here until the names follow.
test('names the files of the pinned image library', () => {
  expect(PATHS.filter((path) => path.includes('sharp') && path.includes('arm64'))).toEqual([
    expect.stringContaining(`-${sharp.versions.sharp}.node`),
    expect.stringContaining(`.${sharp.versions.vips}.dylib`),
  ])
})
