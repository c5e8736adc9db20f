/*
 * Exercises the smokes that start a finished package's commands and its Host child, without
 * needing such a package. The command smoke gets a runner that answers from a table, so a test can
 * spoil one chosen answer and inspect the environments handed over. The Host smoke starts real
 * processes with `SHELL_EXECUTABLE`, and swaps the script for the built entry or for a few lines
 * in a temporary folder. Tests that go through `outputPath` need the built scripts to exist.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { SHELL_EXECUTABLE } from 'stand-in-shell/client'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { outputPath } from '../../../src/base/package-paths.ts'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { ARCH } from '../gates/layout.ts'
import { PNPM_RUNTIME_VERSION, TOVU_RUNTIME_VERSION } from '../gates/required-entries.ts'
import { type PackagedScriptResult, smokePackagedScriptRuntime } from './command-smoke.ts'
import { runPackagedHostChild, smokePackagedHostChild } from './host-smoke.ts'
import { packagedRuntimeRunnable } from './runnable.ts'

/**
 * This machine's platform and no architecture, so the smokes do not skip it. The folder does not
 * exist, so a smoke that is given no runner fails to start.
 */
const CONTEXT = {
  appOutDir: '/nowhere',
  targetPlatform: process.platform,
  packager: { productFilename: 'app' },
}
/**
 * Indexed by the order in which the smoke runs its commands; a change of that order has to be
 * repeated here.
 */
const GOOD_OUTPUTS = [
  `${TOVU_RUNTIME_VERSION}\n`,
  `${PNPM_RUNTIME_VERSION}\n`,
  'TOVU_PACKAGED_RUNTIME_OK',
  '# == base\n- name: row',
  'Usage: tovu --profile headless',
]

afterEach(() => vi.unstubAllEnvs())

test('a package that this machine cannot execute is skipped', async () => {
  const mac = { ...CONTEXT, targetPlatform: 'darwin' }
  const onAppleSilicon = (arch?: number) =>
    packagedRuntimeRunnable({ ...mac, arch }, { platform: 'darwin', arch: 'arm64' })
  // A missing architecture and a universal build count as runnable. Otherwise the name has to
  // equal the host's, so x64 on an arm64 host gives false.
  expect([undefined, ARCH.universal, ARCH.arm64, ARCH.x64].map(onAppleSilicon)).toEqual([
    true,
    true,
    true,
    false,
  ])

  const foreign = { ...CONTEXT, targetPlatform: 'win32' }
  smokePackagedScriptRuntime(foreign)
  await smokePackagedHostChild(foreign)
})

test('an executable that is not there fails both smokes', async () => {
  expect(() => smokePackagedScriptRuntime(CONTEXT)).toThrow('packaged Tovu CLI smoke could not start')
  await expect(smokePackagedHostChild(CONTEXT)).rejects.toThrow('packaged Host child smoke could not start')
})

describe('the command smoke', () => {
  /** Answers as a sound package does, but for what `change` says of a command. */
  function smoke(change: (index: number, home: string) => Partial<PackagedScriptResult> | undefined) {
    const environments: NodeJS.ProcessEnv[] = []
    const run = () =>
      smokePackagedScriptRuntime(CONTEXT, (_executable, _args, env) => {
        // `push` returns the new length, so the first command gets index 0.
        const index = environments.push(env) - 1
        const sound = { status: 0, signal: null, stdout: GOOD_OUTPUTS[index] ?? '', stderr: '' }
        return { ...sound, ...change(index, env.TOVU_HOME ?? '') }
      })
    return { run, environments }
  }

  test('runs five commands in script mode, without credentials', () => {
    vi.stubEnv('APPLE_ID', 'secret')
    vi.stubEnv('WIN_CSC_LINK', 'secret')
    const { run, environments } = smoke(() => undefined)
    run()
    expect(environments).toHaveLength(5)
    expect(environments[4]).toMatchObject({ DESKTOP_RUN_AS_SCRIPT: '1', ELECTRON_RUN_AS_NODE: '1' })
    // Compares values, not names, so a credential passed on under another name is noticed too.
    expect(environments.flatMap(Object.values)).not.toContain('secret')
  })

  test.for<[number, Partial<PackagedScriptResult>, string]>([
    [0, { status: null, signal: 'SIGTERM' }, 'Tovu CLI smoke failed with status null; signal=SIGTERM'],
    [1, { stdout: '1.0.0\n' }, 'pnpm CLI smoke failed with status 0; signal=null; stdout="1.0.0"; stderr=""'],
    [2, { status: 1, stderr: 'broken\n' }, 'stderr="broken"'],
    [3, { stdout: 'name: row' }, 'Desktop CLI config composition smoke failed'],
    [4, { stdout: '' }, 'Desktop CLI Loader boot smoke failed'],
  ])('stops at a failure of command %i and removes its home', ([failing, result, message]) => {
    const { run, environments } = smoke((index) => (index === failing ? result : undefined))
    expect(run).toThrow(message)
    // A failure of command 2 leaves three environments, for 0, 1 and 2, which shows that nothing
    // ran after it.
    expect(environments).toHaveLength(failing + 1)
    // The root folder exists, so a missing `TOVU_HOME` fails here instead of passing for a removed
    // home.
    expect(existsSync(environments[0]?.TOVU_HOME ?? '/')).toBe(false)
  })

  test('refuses a command that brings the shared fallback back', () => {
    // `void` turns the change into undefined, so the answers stay sound and the written folder
    // alone causes the refusal.
    const { run } = smoke((_index, home) => void writeFiles(home, { 'profiles/node_modules/stale': '' }))
    expect(run).toThrow('recreated the obsolete shared Profile fallback')
  })
})

describe('the Host child smoke', () => {
  // Position 1 of the arguments is the script's path, after `--expose-internals`. A change set to
  // undefined removes that variable, because Node leaves undefined values out of a child's
  // environment.
  const smoke = (entry: string, changes: NodeJS.ProcessEnv = {}) =>
    smokePackagedHostChild(CONTEXT, (_executable, args, env) =>
      runPackagedHostChild(SHELL_EXECUTABLE, args.with(1, entry), { ...env, ...changes }),
    )
  const child = (source: string) => join(temporaryFolder({ 'child.js': source }), 'child.js')

  test('passes with the built entry, unless that has lost the script mode', async () => {
    const entry = outputPath('packaged-host-smoke.js')
    await smoke(entry)
    await expect(smoke(entry, { DESKTOP_RUN_AS_SCRIPT: undefined })).rejects.toThrow(
      'did not inherit the worker identity',
    )
  })

  // The child exits with the number of requests less one. One request gives status 0; a second one
  // within the 300 ms, prompted by the reply's own `ok`, would give status 1 and fail the smoke.
  test('asks for the echo once', () =>
    smoke(
      child(`let requests = 0
        process.on('message', ({ echo }) => {
          requests++
          process.send({ ok: true, echo })
          setTimeout(() => process.exit(requests - 1), 300)
        })
        process.send({ ok: true })`),
    ))

  // Status 0 is not enough: the first child starts, reports `ok` and exits properly, yet fails for
  // want of an echo.
  test.for([
    ['process.send({ ok: true }, () => process.exit())', 'status 0; messages=[{"ok":true}]'],
    ['process.exit(127)', 'status 127; messages=[]'],
  ] as const)('fails for a child that never echoes: %s', async ([source, message]) => {
    await expect(smoke(child(source))).rejects.toThrow(`packaged Host child smoke failed with ${message}`)
  })
})

test('the runtime entry refuses to vouch for anything but an archive', () => {
  expect(
    spawnSync(process.execPath, [outputPath('packaged-runtime-smoke.js')], { encoding: 'utf8' }),
  ).toMatchObject({
    status: 1,
    stdout: '',
    stderr: expect.stringContaining('did not start from the application archive'),
  })
})
