// A profile's packages under the application, in the pnpm settings of ordinary users.
import { execFile } from 'node:child_process'
import { existsSync, globSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { outputPath, packagePath } from '../desktop/src/base/package-paths.ts'
import { DesktopProfileCheckpoint } from '../desktop/src/profiles/checkpoints/store.ts'
import { reconcileProfileWorkspace } from '../desktop/src/profiles/composition/workspace.ts'
import { packagedDependencyPath } from '../desktop/src/profiles/resolution/packaged-runtime-path.ts'
import { writeFiles } from '../desktop/testing/files.ts'
import { type PublishedPackage, packageRegistry } from '../desktop/testing/package-registry.ts'
import { confirm, Machine, PATIENTLY, pageOf, press } from './machine.ts'

/**
 * Resolved from the application's own package, so the tests run the pnpm it depends on and not one
 * from the PATH.
 */
const PNPM = packagedDependencyPath(packagePath('package.json'), 'pnpm/bin/pnpm.mjs')
const MIGRATION = 'migrating legacy Profile dependency layout'

/**
 * The layer is an empty list, so the plugin changes nothing in the composition. The tests look
 * only at its files and version.
 */
const plugin = (name: string) => ({
  manifest: { name, version: '1.0.0', tovu: { bundle: { patch: 'layer.yml' } } },
  files: { 'layer.yml': '[]' },
})

const profileOf = (machine: Machine) => join(machine.tovuHome, 'profiles/desktop')

/** Runs scripts in the profile's folder, as the user's own terminal does. */
function terminal(machine: Machine, env: NodeJS.ProcessEnv) {
  return (script: string, ...args: string[]) => {
    // Looked up at each call, because the command folders appear once the application has run.
    // Before the first start the glob is empty and the inherited PATH stands alone.
    const folders = [
      ...globSync(join(machine.userData, 'runtime-commands/generations/*/bin')),
      process.env.PATH,
    ]
    const inherited = { ...process.env, HOME: machine.home, TOVU_HOME: machine.tovuHome, CI: 'true' }
    // Later entries win: the test's settings override the inherited ones, and PATH comes last so
    // that the generated commands are found first. HOME makes pnpm read this machine's user
    // configuration.
    const options = { cwd: profileOf(machine), env: { ...inherited, ...env, PATH: folders.join(':') } }
    // Rejects when the script exits with another status than 0, so awaiting a run also checks that
    // it succeeded.
    return promisify(execFile)(process.execPath, [script, ...args], options)
  }
}

test("a sound profile starts in spite of the user's own pnpm settings, and installs nothing twice", async (context) => {
  const { origin } = await packageRegistry([
    plugin('first'),
    plugin('second'),
    { manifest: { name: 'shared-settings', version: '1.0.0' } },
  ])
  // The application and the terminal both get these settings, so the two work on the profile under
  // the same user preferences.
  const env = {
    pnpm_config_registry: origin,
    pnpm_config_node_linker: 'isolated',
    PNPM_CONFIG_AUTO_INSTALL_PEERS: 'true',
  }
  const machine = new Machine(context, { env })
  const profile = profileOf(machine)
  const run = terminal(machine, env)
  writeFiles(machine.home, { '.config/pnpm/config.yaml': 'virtualStoreDirMaxLength: 80\n' })
  writeFiles(profile, { 'package.json': '{}' })
  // Plain pnpm fills the profile before the application has ever started, with the isolated linker
  // from `env`. This is the layout that the first start has to migrate.
  await run(PNPM, 'add', 'first')
  await run(PNPM, 'add', '--config', 'shared-settings')

  // The first round must migrate and the second must not, although a plugin was added and removed
  // in between. That shows the command line tool leaves the migrated layout intact.
  for (const migrates of [true, false]) {
    const shell = await machine.start()
    expect(shell.output().includes(MIGRATION)).toBe(migrates)
    await shell.stop()
    await run(outputPath('desktop-cli.js'), 'plugin', '--profile', 'desktop', 'add', 'second')
    expect(existsSync(join(profile, 'node_modules/second/layer.yml'))).toBe(true)
    await run(outputPath('desktop-cli.js'), 'plugin', '--profile', 'desktop', 'remove', 'second')
  }
})

test('a quit ends the install of a start, the next start completes it, and one that fails tells what pnpm said', async (context) => {
  // Kept in a variable because the test later clears `download` on this same object, which lets
  // the running registry deliver the package.
  const late: PublishedPackage = { ...plugin('late'), download: 'hangs' }
  const { origin } = await packageRegistry([late])
  const machine = new Machine(context, { env: { pnpm_config_registry: origin } })
  const depend = (dependencies: Record<string, string>) => {
    const manifest = { dependencies, tovu: { profile: { bundles: Object.keys(dependencies) } } }
    writeFiles(machine.tovuHome, { 'profiles/desktop/package.json': JSON.stringify(manifest) })
  }
  depend({ late: '1.0.0' })
  const quitting = await machine.launch()
  // The install is recognised by this flag on the command line of a process of this machine.
  const installs = () => machine.processes().some(({ command }) => command.includes('--no-frozen-lockfile'))
  // The download hangs, so the install cannot finish by itself before the signal is sent.
  await expect.poll(installs, PATIENTLY).toBe(true)
  quitting.process.kill('SIGTERM')
  expect(await quitting.exited, quitting.output()).toMatchObject({ code: 0 })
  // Checked as soon as the application has exited, without polling: the install must be gone by
  // then, not some time later.
  expect(installs()).toBe(false)
  await machine.allEnded()

  late.download = undefined
  // `start` resolves on a healthy run, so the interrupted install did not leave the profile stuck.
  await (await machine.start()).stop()

  // The folder does not exist, so pnpm fails, and its message repeats a path with a password in
  // it. The expected reason has `****` in place of `hunter2`, in the Assistant and in the output
  // alike.
  depend({ gone: 'file:/gone/password=hunter2' })
  const failing = await machine.launch()
  expect((await machine.outcome(failing)).details).toMatchObject({ finalStage: 'runtime-bootstrap' })
  const reason =
    'migration failed: [ERR_PNPM_LINKED_PKG_DIR_NOT_FOUND] Could not install from "/gone/password=****'
  await (await pageOf(failing, 'recovery.html')).getByText(reason).waitFor()
  expect(failing.output()).toContain(reason)
})

test('a rollback that was cut short is completed by the first start that can, and harms none before it', async (context) => {
  // Version 1.0.0 of the plugin needs this library and 2.0.0 does not. While the download breaks
  // off, going back to 1.0.0 cannot be completed, yet 2.0.0 stays installable.
  const library: PublishedPackage = {
    manifest: { name: 'library', version: '1.0.0' },
    download: 'breaks off',
  }
  const { manifest, files } = plugin('plugin')
  const { origin } = await packageRegistry([
    { manifest: { ...manifest, dependencies: { library: '1.0.0' } }, files },
    { manifest: { ...manifest, version: '2.0.0' }, files },
    library,
  ])
  const env = { pnpm_config_registry: origin }
  const machine = new Machine(context, { env })
  const run = terminal(machine, env)
  const profileDir = profileOf(machine)
  // Gives the version found on disk, or false when the package is not there.
  const installed = (name: string) => {
    const path = join(profileDir, 'node_modules', name, 'package.json')
    return existsSync(path) && JSON.parse(readFileSync(path, 'utf8')).version
  }
  writeFiles(profileDir, {
    'package.json': JSON.stringify({
      dependencies: { plugin: '1.0.0' },
      tovu: { profile: { bundles: ['plugin'] } },
    }),
  })
  reconcileProfileWorkspace(profileDir)
  // Resolves 1.0.0 and its library into the lockfile without downloading them, since a full
  // install would fail on the library.
  await run(PNPM, 'install', '--lockfile-only')
  mkdirSync(machine.userData, { recursive: true })
  const checkpoints = new DesktopProfileCheckpoint({ userDataDir: machine.userData, profileDir })
  // Captured before the upgrade, so the slot holds the manifest and lockfile of 1.0.0.
  checkpoints.captureHealthy()
  await run(PNPM, 'add', 'plugin@2.0.0')
  // Brings the recorded files back but leaves `node_modules` at 2.0.0, as a rollback does that
  // stops before its install.
  checkpoints.restoreSlot('slot-1')

  await (await machine.start()).stop()
  // The library still cannot be fetched, so this start has to be healthy on the packages already
  // there.
  expect([installed('plugin'), installed('library')]).toEqual(['2.0.0', false])
  library.download = undefined
  await (await machine.start()).stop()
  // Now the download works, and the next start installs both packages at the versions of the slot.
  expect([installed('plugin'), installed('library')]).toEqual(['1.0.0', '1.0.0'])
  expect(checkpoints.dependencyMaterializationPending).toBe(false)
})

test('a quit also ends a removal that the Assistant has begun', async (context) => {
  const machine = new Machine(context)
  const manifest = { dependencies: { stuck: '1.0.0' }, tovu: { profile: { bundles: ['stuck'] } } }
  // pnpm loads `.pnpmfile.cjs` from the project folder and blocks in it, so the removal is still
  // under way when the signal comes.
  writeFiles(join(machine.tovuHome, 'profiles/desktop'), {
    'package.json': JSON.stringify(manifest),
    '.pnpmfile.cjs': 'Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0)',
  })
  const shell = await machine.launch('--tovu-desktop-recovery')
  await press(shell, 'recovery', 'Plugin management')
  await press(shell, 'recovery', 'Uninstall')
  await confirm(shell, 'Uninstall')
  // `processes` joins the arguments with spaces, so one pattern can cover the script and its
  // subcommand.
  const removes = () => machine.processes().some(({ command }) => /pnpm\.mjs .*remove stuck/.test(command))
  await expect.poll(removes, PATIENTLY).toBe(true)
  shell.process.kill('SIGTERM')
  expect(await shell.exited, shell.output()).toMatchObject({ code: 0 })
  expect(removes()).toBe(false)
})
