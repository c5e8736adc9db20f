/*
 * Covers the launcher's two package-manager runs, the install of a profile and the removal of a
 * plugin. Some tests let the real pnpm work on folders laid out by the test runtime and then look
 * at what is left on disk. Others put a short script in place of the package manager and the
 * framework's command, to see how exit codes, long output and deadlines turn into errors and
 * reports. The rest check policy arguments, refused options and the Windows environment, for which
 * no package manager has to run.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { packageRegistry } from '../../../testing/package-registry.ts'
import { packageRuntime, pretendMove, runPnpm } from '../../../testing/package-runtime.ts'
import { reconcileProfileWorkspace } from '../composition/workspace.ts'
import { formatProfileMaterializationFailure, materializeProfile } from './materializer.ts'
import {
  formatRecoveryPluginRemoveFailure,
  recoveryPluginEnvironment,
  removeRecoveryPlugin,
} from './plugin-removal.ts'
import { PACKAGED_PNPM_ONLY, withDesktopPnpmPolicy, withoutForwardedDesktopPnpmPolicy } from './policy.ts'

const RELEASE_AGE = '--config.minimumReleaseAge=0'
/**
 * In the order in which the policy puts them before the command, because the first test compares
 * the joined text.
 */
const POLICY = ['--config.strictDepBuilds=false', RELEASE_AGE]

/** A runtime in which both the package manager and the framework's command are this script. */
function scripted(script: string) {
  // Both entry paths name the same file, so one script serves either function and sees its
  // arguments only if it asks for them. The scoped package name passes the removal's check.
  const runtime = packageRuntime({ 'bootstrap.mjs': script })
  return { ...runtime, pnpmBinPath: runtime.tovuBootstrapPath, packageName: '@scope/plugin' }
}

it('installs a plugin, rebuilds it from the frozen lockfile and removes it, with the real pnpm', async () => {
  // Seen from profiles/work, ../../plugin is the plugin folder at the top of the runtime. Its
  // install script would leave a file named ran, which the listing below would show.
  const runtime = packageRuntime({
    'plugin/package.json':
      '{"name":"plugin","version":"1.0.0","tovu":{"bundle":{"patch":"./korvel.patch.yml"}},"scripts":{"install":"touch ran"}}',
    'profiles/work/package.json':
      '{"dependencies":{"plugin":"file:../../plugin"},"tovu":{"profile":{"bundles":["plugin"]}}}',
  })
  const inProfile = (name: string) => join(runtime.profileDir, name)
  // No lockfile exists yet and the default is a frozen one, so pnpm has to refuse. The catch turns
  // the rejection into its report; an install that succeeded would give an object and fail the
  // text checks.
  const refusal = await materializeProfile(runtime).catch(formatProfileMaterializationFailure)
  expect(refusal).toContain(
    `Command: pnpm ${POLICY.join(' ')} install --frozen-lockfile\n\nWorking directory: ${runtime.profileDir}`,
  )
  expect(refusal).toContain('ERR_PNPM_NO_LOCKFILE')

  // Writes the lockfile that the frozen install needs. The packages are then deleted, so that the
  // second install has to build them from the lockfile.
  await materializeProfile({ ...runtime, updateLockfile: true })
  rmSync(inProfile('node_modules'), { recursive: true })
  await materializeProfile(runtime)
  expect(readdirSync(inProfile('node_modules/plugin')), 'its script was skipped').toEqual(['package.json'])

  await removeRecoveryPlugin({ ...runtime, packageName: 'plugin' })
  expect(existsSync(inProfile('node_modules/plugin'))).toBe(false)
  // The manifest named the plugin twice, as a dependency and in the bundle list, so this holds
  // only when both entries are gone.
  for (const name of ['package.json', 'pnpm-lock.yaml'])
    expect(readFileSync(inProfile(name), 'utf8')).not.toContain('plugin')
})

it('removes a plugin from a moved profile with other settings and another pnpm in its manifest, and leaves the rest untouched', async () => {
  const runtime = packageRuntime({
    'broken/package.json': '{"name":"broken"}',
    'sound/package.json': '{"name":"sound"}',
    'profiles/work/package.json': '{"packageManager":"pnpm@10.4.0","tovu":{"profile":{"bundles":[]}}}',
  })
  reconcileProfileWorkspace(runtime.profileDir)
  await runPnpm(runtime, ['add', 'file:../../broken', 'file:../../sound'], PACKAGED_PNPM_ONLY)
  const installed = join(runtime.profileDir, 'node_modules')
  pretendMove(runtime, { virtualStoreDirMaxLength: 80 })
  // No package contains this file. It survives only if pnpm leaves the folder of the other plugin
  // alone instead of installing it again.
  writeFileSync(join(installed, 'sound/mark'), '')

  // Contradicts the 80 given to the pretended move, as a setting of the user's machine might.
  const environment = { ...process.env, pnpm_config_virtual_store_dir_max_length: '70' }
  await removeRecoveryPlugin({ ...runtime, environment, packageName: 'broken' })
  expect(existsSync(join(installed, 'broken'))).toBe(false)
  expect(existsSync(join(installed, 'sound/mark'))).toBe(true)
})

it('leaves a linked plugin whole when another takes its place', async () => {
  const runtime = packageRuntime({
    'mine/package.json': '{"name":"plugin"}',
    'mine/node_modules/tool/package.json': '{}',
    'published/package.json': '{"name":"plugin","version":"2.0.0"}',
    'profiles/work/pnpm-workspace.yaml': 'nodeLinker: hoisted\n',
  })
  const rule = import.meta.resolve('../../../testing/fixtures/remove-through-links.js')
  // The order matters: the link must be in place before a package of the same name replaces it.
  for (const source of ['link:../../mine', 'file:../../published'])
    await runPnpm(runtime, ['add', source], { NODE_OPTIONS: `--import=${rule}` })
  const installed = join(runtime.profileDir, 'node_modules/plugin')
  expect(readFileSync(join(installed, 'package.json'), 'utf8')).toContain('2.0.0')
  // Emptying the old plugin through its link would have taken these entries from the linked source
  // folder.
  expect([installed, join(runtime.homeDir, 'mine')].map((folder) => readdirSync(folder))).toEqual([
    ['package.json'],
    ['node_modules', 'package.json'],
  ])
})

describe('the release-age policy', () => {
  it.each(['0', 'invalid'])(
    'with the value %s lets pnpm take a version published in the future',
    async (value) => {
      const runtime = packageRuntime({ 'profiles/work/package.json': '{"dependencies":{"fresh":"1.0.0"}}' })
      // A date in 2999 is younger than a minimum age could allow, so the install succeeds only if
      // the age rule is off, also for a value that is no number.
      const { origin } = await packageRegistry([
        { manifest: { name: 'fresh', version: '1.0.0' }, published: '2999-01-01T00:00:00.000Z' },
      ])
      const args = [`--config.minimumReleaseAge=${value}`, `--registry=${origin}`]
      await runPnpm(runtime, ['install', ...args])
      expect(existsSync(join(runtime.profileDir, 'node_modules/fresh/package.json'))).toBe(true)
    },
  )

  it('reaches the package manager exactly once', () => {
    // An option that the caller already gave stays where it is, and only the missing one is put in
    // front.
    expect(withDesktopPnpmPolicy(['add', RELEASE_AGE])).toEqual([POLICY[0], 'add', RELEASE_AGE])
    expect(withoutForwardedDesktopPnpmPolicy(['plugin', 'add', ...POLICY, 'x'])).toEqual([
      'plugin',
      'add',
      'x',
    ])
    // Only the plugin command has the policy taken out again; the arguments of other commands pass
    // unchanged.
    expect(withoutForwardedDesktopPnpmPolicy(['other', ...POLICY])).toEqual(['other', ...POLICY])
  })
})

it('reports a failed run with its status and its streams', async () => {
  // Setting the exit code, rather than exiting at once, lets all 9000 characters reach the pipe.
  // The install's report cuts them at 8000, while the removal's report has no limit and shows the
  // remaining 1000 too.
  const options = scripted(`console.error('e'.repeat(9000)); process.exitCode = 7`)
  const ending = `Exit status: 7\n\nSignal: none\n\nstderr:\n${'e'.repeat(8000)}`
  expect(await materializeProfile(options).catch(formatProfileMaterializationFailure)).toContain(
    `${ending}\n… stderr truncated`,
  )
  expect(await removeRecoveryPlugin(options).catch(formatRecoveryPluginRemoveFailure)).toBe(
    'Tovu plugin uninstall failed.\n\nCommand: tovu plugin --profile work remove @scope/plugin\n\n' +
      `Package-manager policy: ${RELEASE_AGE}\n\n${ending}${'e'.repeat(1000)}`,
  )
})

it('fails a run that was cut short even when it exits with 0', async () => {
  // The handler is set before anything is printed, so the terminate signal cannot end the script
  // and it exits with 0 by itself. The text is longer than the 4 bytes allowed below.
  const options = scripted(`process.on('SIGTERM', () => {}); console.log('too much')`)
  const capped = { ...options, maxOutputBytes: 4 }
  await expect(materializeProfile(capped)).rejects.toThrow('profile materializer output exceeded 4 bytes')
  await expect(removeRecoveryPlugin(capped)).rejects.toThrow(
    'exited unsuccessfully (code=ERR_CHILD_PROCESS_STDIO_MAXBUFFER',
  )
  const hanging = { ...scripted('setInterval(() => {}, 1000)'), timeoutMs: 20 }
  await expect(materializeProfile(hanging)).rejects.toThrow('profile materializer timed out after 20ms')
  await expect(removeRecoveryPlugin(hanging)).rejects.toThrow('(code=ETIMEDOUT, signal=SIGTERM)')
})

it("ends the package manager below the framework's command when a removal is stopped", async () => {
  // The sleep runs in the background because a shell handles a trapped signal during wait, but
  // would put it off until a foreground command ended.
  const runtime = packageRuntime({
    'bin/pnpm': `#!/bin/sh\ntrap 'touch ended; exit' TERM\ntouch started\nsleep 600 & wait\n`,
  })
  const controller = new AbortController()
  const removal = removeRecoveryPlugin({ ...runtime, packageName: 'plugin', signal: controller.signal })
  // An abort before this point could stop the framework's command before it had started pnpm, and
  // would prove nothing about the process below it.
  await vi.waitUntil(() => existsSync(join(runtime.profileDir, 'started')), 60_000)
  controller.abort()
  await expect(removal).rejects.toThrow('code=ABORT_ERR')
  // Checked right after the rejection, so the removal may not settle before pnpm has had its
  // chance to clean up.
  expect(existsSync(join(runtime.profileDir, 'ended'))).toBe(true)
})

it.each([
  [{ packageName: '--global' }, 'package name is invalid'],
  [{ packageName: '@a/b/c' }, 'package name is invalid'],
  [{ pnpmBinDir: 'bin' }, 'pnpm command directory must be an absolute path without NUL'],
  [{ timeoutMs: 0 }, 'process limits are invalid'],
])('starts no removal with %j', async (change, problem) => {
  // The empty script would exit with 0 and the removal would succeed, so a rejection can only come
  // from the checks before the run.
  await expect(removeRecoveryPlugin({ ...scripted(''), ...change })).rejects.toThrow(
    `recovery plugin uninstall ${problem}`,
  )
})

it('puts the packaged commands first on the one search path of Windows, and lets the profile decide its layout', () => {
  // The search path is spelled Path here, as Windows often does. A copied environment is a plain
  // object that tells the spellings apart, so two entries could remain if the old one were not
  // removed.
  const environment = { Path: 'system', KEPT: 'yes', pnpm_config_node_linker: 'isolated' }
  const folders = { homeDir: 'home', nodeBinDir: 'node', nodeShimPath: 'node\\node.cmd', pnpmBinDir: 'pnpm' }
  const options = { ...folders, platformVersion: '43.0.0', environment }
  // The dropped layout variable is present with the value undefined, which toEqual treats as
  // absent.
  expect(recoveryPluginEnvironment(options, 'win32')).toEqual({
    KEPT: 'yes',
    PATH: 'node;pnpm;system',
    NODE: 'node\\node.cmd',
    DESKTOP_RUN_AS_SCRIPT: '1',
    ELECTRON_RUN_AS_NODE: '1',
    TOVU_HOME: 'home',
    CI: 'true',
    pnpm_config_pm_on_fail: 'ignore',
    npm_config_runtime: 'electron',
    npm_config_target: '43.0.0',
    npm_config_disturl: 'https://electronjs.org/headers',
  })
})
