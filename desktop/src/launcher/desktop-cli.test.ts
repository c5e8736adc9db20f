/*
 * Checks how the command rewrites its arguments and environment, and how it behaves as a process.
 * The first group calls it directly with a loader that records what it sees. The others run the
 * built script in a temporary installation, where a small framework command prints its options and
 * whether it could import a package named "plugin".
 */
import { spawnSync } from 'node:child_process'
import { renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildArchivedInstallation } from '../../testing/archived-installation.ts'
import { temporaryFolder } from '../../testing/files.ts'
import { installPackage, writeProfile } from '../../testing/profiles.ts'
import { PACKAGED_PNPM_ONLY } from '../profiles/packages/policy.ts'
import { runDesktopTovuCli, selectedDesktopCliProfile } from './desktop-cli.ts'

/**
 * Built once for all tests; setUp then installs it into a new root each time.
 */
const install = await buildArchivedInstallation({ 'desktop-cli': 'launcher/desktop-cli.ts' })

/** Reports once `runCli` has settled, when a long-lived profile would still be loading plugins. */
const FRAMEWORK_COMMAND = `
  import { load } from '@tarnel-ai/korvel-plugin-loader'
  export async function runCli(options) {
    if (process.argv.includes('--fail')) throw new Error('no such command')
    setImmediate(async () => console.log(JSON.stringify([options, await load('plugin').then(() => true, () => false)])))
  }`

function setUp() {
  const root = temporaryFolder()
  const archive = install(root)
  installPackage(archive, '@tarnel-ai/tovu', { type: 'module' }, { 'lib/bin.js': FRAMEWORK_COMMAND })
  // This package exists only inside the profile, so importing it succeeds only if resolution
  // starts there. The profile's name, with its space and Chinese characters, must survive the
  // conversion to a file URL.
  installPackage(writeProfile(root, '工作 profile'), 'plugin', {}, { 'index.js': '' })
  const env = { TOVU_HOME: root, TOVU_DESKTOP_DEFAULT_PROFILE: '工作 profile' }
  const run = (script: string, args: string[] = [], more = {}) =>
    spawnSync(process.execPath, [script, ...args], { env: { ...env, ...more }, encoding: 'utf8' })
  return { root, archive, script: join(archive, 'lib/desktop-cli.js'), run }
}

// An empty "--profile=" still counts as given, so no default is added, but the selection skips it
// and finds "work". The default goes behind the word "plugin" and otherwise to the front.
test.each([
  ['', '--profile desktop', 'desktop'],
  ['--dump-config', '--profile desktop --dump-config', 'desktop'],
  ['plugin --config.minimumReleaseAge=0 remove x', 'plugin --profile desktop remove x', 'desktop'],
  ['plugin --profile=work update', 'plugin --profile=work update', 'work'],
  ['--profile= --profile work', '--profile= --profile work', 'work'],
  ['web --help', 'web --help', 'web'],
  ['-V', '-V', undefined],
])('hands "%s" on as "%s", in a clean environment', async (given, expected, profile) => {
  // Odd spellings are deliberate: Windows ignores the case of variable names, so the clean-up has
  // to do so too.
  const environment = {
    DESKTOP_RUN_AS_SCRIPT: '1',
    electron_run_as_node: '1',
    Tovu_Desktop_Default_Profile: 'desktop',
    Path: 'kept',
  }
  const argv = ['app', 'script', ...given.split(' ').filter(Boolean)]
  const seen: unknown[] = []
  const load = async () => {
    // Copied at the moment of loading, because both are edited in place. This shows that the edits
    // are done before the framework's module is loaded.
    seen.push({ ...environment }, argv.join(' '))
    return { runCli: async () => {} }
  }
  await runDesktopTovuCli(environment, load, argv)
  const packages = given.startsWith('plugin') ? PACKAGED_PNPM_ONLY : {}
  expect(seen).toEqual([{ Path: 'kept', ...packages }, `app script ${expected}`])
  expect(selectedDesktopCliProfile(argv.slice(2))).toBe(profile)
})

test('packaged, it keeps the plugins of the profile within reach until the process ends', () => {
  const { script, run } = setUp()
  // The second value is true only if the resolver is still installed after runCli has settled.
  expect(run(script)).toMatchObject({ status: 0, stdout: '[{"allowDesktopProfile":true},true]\n' })
})

test('packaged, it runs when a link leads to the folder of the application', () => {
  const { root, run } = setUp()
  // Node resolves the link for import.meta.filename but not in the argument list, so comparing the
  // two as they stand would run nothing.
  const link = join(temporaryFolder(), 'application')
  symlinkSync(root, link)
  expect(run(join(link, 'app.asar/lib/desktop-cli.js')).stdout).toContain('allowDesktopProfile')
})

test('unpackaged, it runs through a link too, and leaves resolution to the framework', () => {
  const { root, archive, run } = setUp()
  // Moved out of app.asar, the command no longer counts as packaged. No resolver is installed, and
  // the import of the plugin gives false.
  renameSync(archive, join(root, 'checkout'))
  symlinkSync(join(root, 'checkout/lib/desktop-cli.js'), join(root, 'tovu'))
  expect(run(join(root, 'tovu'))).toMatchObject({
    status: 0,
    stdout: '[{"allowDesktopProfile":true},false]\n',
  })
})

// An empty default is rejected rather than ignored. In the last case two spellings of one variable
// carry different values.
test.each([
  [['--fail'], {}, 'no such command'],
  [['--profile', '../outside'], {}, 'invalid profile name'],
  [[], { TOVU_DESKTOP_DEFAULT_PROFILE: '' }, 'invalid desktop profile name'],
  [[], { tovu_desktop_default_profile: 'other' }, 'conflicting default profile environment values'],
])('ends with status 1 for %j and %j', (args, environment, message) => {
  const { script, run } = setUp()
  const { status, stderr } = run(script, args, environment)
  expect(status).toBe(1)
  expect(stderr).toMatch(new RegExp(`^tovu-desktop: failed to start packaged tovu: .*${message}`))
})
