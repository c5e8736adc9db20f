/*
 * Runs `prepareFileLockBinding` against a made-up addon folder and a fake build tool, so nothing
 * is compiled or downloaded. `installation` sets up the folder and records each build request; its
 * `outputs` decide what the build leaves behind. The tests then look at the recorded requests and
 * at the folders that remain.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import {
  type NativeBuildInvocation,
  type PrepareFileLockBindingOptions,
  prepareFileLockBinding,
} from './file-lock-binding.ts'

/**
 * The mixed quotes and the bare number check that the record is not read as strict JSON.
 */
const RECORD = `{ 'variables': { 'node_module_version': 148, "target_arch": "x64" } }`
/**
 * The contents name their origin, so a test can tell the new addon from the `for Node` one that
 * was installed before.
 */
const BUILT = { 'build/Release/fs_ext.node': 'for Electron', 'build/config.gypi': RECORD }

/** An installed addon, and a build tool that leaves the given files, or fails without any. */
function installation(outputs?: Record<string, string>, version = '2.1.1') {
  const root = temporaryFolder({
    'addon/package.json': JSON.stringify({ version }),
    'addon/binding.gyp': '',
    'addon/fs-ext.cc': '',
    'addon/build/Release/fs_ext.node': 'for Node',
    'nan/nan.h': '',
    'node-gyp.js': '',
  })
  const builds: NativeBuildInvocation[] = []
  // `x86_64` must come out as `x64`, and of the variables in `env` only `PATH` may reach the
  // build.
  const options = {
    platform: 'linux',
    hostPlatform: 'linux',
    arch: 'x86_64',
    addonRoot: join(root, 'addon'),
    nanRoot: join(root, 'nan'),
    nodeGypEntry: join(root, 'node-gyp.js'),
    electronVersion: '43.0.0',
    env: { PATH: '/bin', APPLE_ID: 'secret', WIN_CSC_LINK: 'secret', npm_config_nodedir: '/usr' },
    runBuild(build: NativeBuildInvocation) {
      builds.push(build)
      // The sources have to be checked during the build, because the copy is deleted before
      // `prepareFileLockBinding` returns.
      expect(readdirSync(build.cwd, { recursive: true })).toEqual(
        expect.arrayContaining(['fs-ext.cc', 'node_modules/nan/nan.h']),
      )
      if (!outputs) throw new Error('the compiler failed')
      writeFiles(build.cwd, outputs)
    },
  }
  return { options, builds, addon: (path: string) => join(root, 'addon', path) }
}

test('builds in a copy, without credentials, and installs only the result under its ABI', () => {
  const { options, builds, addon } = installation(BUILT)
  const path = addon('prebuilds/linux-x64/electron.abi148.node')

  expect(prepareFileLockBinding(options)).toMatchObject({ status: 'prepared', path, arch: 'x64', abi: '148' })

  // `slice(1)` drops the path of node-gyp, which lies in a random folder. The final `false` shows
  // that the build folder is gone.
  expect(builds.map(({ args, env, cwd }) => [args.slice(1).join(' '), env, existsSync(cwd)])).toEqual([
    [
      'rebuild --release --runtime=electron --target=43.0.0 --dist-url=https://electronjs.org/headers --arch=x64',
      { PATH: '/bin' },
      false,
    ],
  ])
  // The exact listing also proves that no staged `.tmp` file stays beside the result.
  expect(readdirSync(addon('prebuilds/linux-x64'))).toEqual(['electron.abi148.node'])
  expect(readFileSync(path, 'utf8')).toBe('for Electron')
  expect(readFileSync(addon('build/Release/fs_ext.node'), 'utf8')).toBe('for Node')
})

test.for<[string, Record<string, string> | undefined]>([
  ['the compiler failed', undefined],
  ['the compiled addon is missing: ', { 'build/config.gypi': RECORD }],
  ['config.gypi names no module ABI', { ...BUILT, 'build/config.gypi': '{}' }],
  ['built for arm64; expected x64', { ...BUILT, 'build/config.gypi': RECORD.replace('x64', 'arm64') }],
])('a bad build leaves nothing behind: %s', ([message, outputs]) => {
  const { options, builds, addon } = installation(outputs)
  expect(() => prepareFileLockBinding(options)).toThrow(message)
  // The first `false` is for `prebuilds`, the second for the folder of the single build. A second
  // build, or none, would change the length and fail the test.
  expect([addon('prebuilds'), ...builds.map(({ cwd }) => cwd)].map((path) => existsSync(path))).toEqual([
    false,
    false,
  ])
})

// The build would succeed in each of these cases, so the error can come only from the checks
// before it, and `builds` stays empty.
test.for<[string, PrepareFileLockBindingOptions, string?]>([
  ['arm64 or x64, not for ia32', { arch: 'ia32' }],
  ['not built for aix', { platform: 'aix', hostPlatform: 'aix' }],
  ['target win32, host linux', { platform: 'win32' }],
  ['node-gyp is missing: /nowhere', { nodeGypEntry: '/nowhere' }],
  ['2.1.1 is required; found 2.1.2', {}, '2.1.2'],
])('refuses before building: %s', ([message, changes, version]) => {
  const { options, builds } = installation(BUILT, version)
  expect(() => prepareFileLockBinding({ ...options, ...changes })).toThrow(message)
  expect(builds).toEqual([])
})

test('Windows needs neither the binding nor any of its inputs', () => {
  // `/nowhere` would fail as soon as an input was looked up there, so this passes only if Windows
  // returns earlier.
  const windows = { platform: 'win32', hostPlatform: 'win32', arch: 'x64', desktopRoot: '/nowhere' }
  expect(prepareFileLockBinding(windows)).toEqual({ status: 'not-required', platform: 'win32', arch: 'x64' })
})
