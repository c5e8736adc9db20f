/*
 * Drives the recovery hooks through pnpm runs on temporary profiles, some of them fed by a test
 * registry whose downloads can break off. The rollback tests share one path: install something,
 * capture a healthy checkpoint at the chosen moment, disturb the profile, restore slot-1 and hand
 * the restore result to the hook. What then lies in node_modules is the evidence, because the
 * checkpoint restores files and the hook has to bring the packages back in line with them. The
 * last test covers uninstalling instead, up to the text that the failure dialog shows.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { packageRegistry } from '../../../testing/package-registry.ts'
import { packageRuntime, pretendMove, runPnpm } from '../../../testing/package-runtime.ts'
import { desktopRecoveryCopy } from '../../contracts/recovery-texts.ts'
import { DesktopProfileCheckpoint } from '../../profiles/checkpoints/store.ts'
import { reconcileProfileWorkspace } from '../../profiles/composition/workspace.ts'
import { materializeProfile } from '../../profiles/packages/materializer.ts'
import { failureDialog } from '../../recovery/assistant/dialogs.ts'
import { recoveryControllerHooks } from './controller-hooks.ts'

it('rolls a profile back to before its first plugin, when it had no lockfile', async () => {
  const runtime = packageRuntime({ 'plugin/package.json': '{"name":"plugin","version":"1.0.0"}' })
  const { profileDir } = runtime
  const checkpoints = new DesktopProfileCheckpoint({ userDataDir: temporaryFolder(), profileDir })
  // The capture comes before the profile has a manifest, so the state to return to has no plugin
  // in it.
  checkpoints.captureHealthy()
  writeFiles(profileDir, { 'package.json': '{"dependencies":{"plugin":"file:../../plugin"}}' })
  await materializeProfile({ ...runtime, updateLockfile: true })
  const isInstalled = () => existsSync(join(profileDir, 'node_modules/plugin'))
  expect(isInstalled()).toBe(true)

  // The test runtime serves as both the commands and the profile, since the hooks spread the two
  // into one options object.
  const hooks = recoveryControllerHooks(runtime, runtime, { error: vi.fn(), errorCause: vi.fn() })
  // The hook reads from the restore result whether a rebuild is needed. Restoring the files alone
  // would leave the plugin's folder in place, so the next expectation depends on both steps.
  await hooks.afterCheckpointRestore(checkpoints.restoreSlot('slot-1'))
  expect(isInstalled()).toBe(false)
})

it('rolls a profile back offline to a checkpoint whose last install was cut short', async () => {
  const { origin, server } = await packageRegistry([
    { manifest: { name: 'plugin', version: '1.0.0' } },
    { manifest: { name: 'late', version: '1.0.0' }, download: 'breaks off' },
  ])
  const runtime = packageRuntime({
    'profiles/work/package.json': '{"dependencies":{"plugin":"1.0.0"}}',
    'profiles/work/.npmrc': `registry=${origin}`,
  })
  const { profileDir } = runtime
  reconcileProfileWorkspace(profileDir)
  await materializeProfile({ ...runtime, updateLockfile: true })
  // The add must fail after the registry has answered with the manifest of late, because that is
  // what can leave a lockfile ahead of package.json. Without retries it fails at once.
  await expect(runPnpm(runtime, ['add', 'late', '--config.fetchRetries=0'])).rejects.toThrow('add late')
  const checkpoints = new DesktopProfileCheckpoint({ userDataDir: temporaryFolder(), profileDir })
  // Captured after the broken add, so the checkpoint holds the leftovers of the interrupted
  // install and not the tidy state before it.
  checkpoints.captureHealthy()
  // With node_modules gone, the plugin can come back only from the package store that the first
  // install filled.
  rmSync(join(profileDir, 'node_modules'), { recursive: true })
  writeFiles(profileDir, { 'package.json': '{}' })
  // Closing refuses new connections and closeAllConnections ends those still open, so the rollback
  // cannot reach the registry over a kept-alive socket.
  server.close().closeAllConnections()

  const hooks = recoveryControllerHooks(runtime, runtime, { error: vi.fn(), errorCause: vi.fn() })
  await hooks.afterCheckpointRestore(checkpoints.restoreSlot('slot-1'))
  expect(existsSync(join(profileDir, 'node_modules/plugin'))).toBe(true)
})

// The package named elsewhere is an optional dependency for another operating system, so pnpm
// leaves it out on the usual platforms. The rollback has to accept that gap and not try to fetch
// the package.
it('takes a plugin away without a download, even when nothing is left in the package store', async () => {
  const { origin, server } = await packageRegistry([
    { manifest: { name: 'kept', version: '1.0.0', optionalDependencies: { elsewhere: '1.0.0' } } },
    { manifest: { name: 'elsewhere', version: '1.0.0', os: ['aix'] } },
    { manifest: { name: 'taken', version: '1.0.0' } },
  ])
  const runtime = packageRuntime({
    'profiles/work/package.json': '{"dependencies":{"kept":"1.0.0"}}',
    'profiles/work/.npmrc': `registry=${origin}`,
  })
  const { profileDir } = runtime
  reconcileProfileWorkspace(profileDir)
  await materializeProfile({ ...runtime, updateLockfile: true })
  const checkpoints = new DesktopProfileCheckpoint({ userDataDir: temporaryFolder(), profileDir })
  checkpoints.captureHealthy()
  await runPnpm(runtime, ['add', 'taken'])
  const store = await runPnpm(runtime, ['store', 'path'])
  // Without the store, a package missing from node_modules could only be downloaded. The rollback
  // must therefore work with what is already installed.
  rmSync(store.stdout.trim(), { recursive: true })
  const requests: unknown[] = []
  // Recording starts only now, after the installs that do need the registry, so the empty list
  // expected below speaks for the rollback alone.
  server.on('request', ({ url }) => requests.push(url))

  const hooks = recoveryControllerHooks(runtime, runtime, { error: vi.fn(), errorCause: vi.fn() })
  await hooks.afterCheckpointRestore(checkpoints.restoreSlot('slot-1'))
  const isInstalled = (name: string) => existsSync(join(profileDir, 'node_modules', name))
  expect([isInstalled('kept'), isInstalled('taken'), requests]).toEqual([true, false, []])
})

// The optional case matters in its own right: pnpm tolerates an optional dependency that fails to
// install, so a rollback could otherwise end quietly without the library.
it.each(['dependencies', 'optionalDependencies'])(
  'keeps the installed packages whole while the %s of a checkpoint cannot be downloaded',
  async (kind) => {
    const { origin } = await packageRegistry([
      { manifest: { name: 'plugin', version: '1.0.0', [kind]: { library: '1.0.0' } } },
      { manifest: { name: 'plugin', version: '2.0.0', [kind]: { library: '2.0.0' } } },
      { manifest: { name: 'library', version: '1.0.0' }, download: 'breaks off' },
      { manifest: { name: 'library', version: '2.0.0' } },
    ])
    const runtime = packageRuntime({
      'profiles/work/package.json': '{"dependencies":{"plugin":"1.0.0"}}',
      'profiles/work/pnpm-workspace.yaml': 'fetchRetries: 0\n',
      'profiles/work/.npmrc': `registry=${origin}`,
    })
    const { profileDir } = runtime
    reconcileProfileWorkspace(profileDir)
    // Resolving only the lockfile needs no package archive, so the checkpoint can record plugin
    // 1.0.0 with library 1.0.0 although that library cannot be downloaded.
    await runPnpm(runtime, ['install', '--lockfile-only'])
    const checkpoints = new DesktopProfileCheckpoint({ userDataDir: temporaryFolder(), profileDir })
    checkpoints.captureHealthy()
    // Version 2.0.0 of both packages downloads normally. This is the working installation that the
    // failed rollback must leave alone.
    await runPnpm(runtime, ['add', 'plugin@2.0.0'])

    const hooks = recoveryControllerHooks(runtime, runtime, { error: vi.fn(), errorCause: vi.fn() })
    const rollback = hooks.afterCheckpointRestore(checkpoints.restoreSlot('slot-1'))
    // The text comes from the message shown for the dependency-materialization stage, which proves
    // that the failure went through the hook's own wrapping.
    await expect(rollback).rejects.toThrow('could not be rebuilt')
    // Both packages are checked, because a half-finished swap could leave plugin at one version
    // and library at the other or missing. The searched text is the tail of the version field, as
    // in "version":"2.0.0".
    for (const name of ['plugin', 'library'])
      expect(readFileSync(join(profileDir, 'node_modules', name, 'package.json'), 'utf8')).toContain(
        'n":"2.0.0',
      )
  },
)

it('rolls a moved profile back without installing everything again', async () => {
  const runtime = packageRuntime({
    'plugin/package.json': '{"name":"plugin"}',
    'profiles/work/package.json': '{"dependencies":{"plugin":"file:../../plugin"}}',
  })
  const { profileDir } = runtime
  reconcileProfileWorkspace(profileDir)
  await materializeProfile({ ...runtime, updateLockfile: true })
  const checkpoints = new DesktopProfileCheckpoint({ userDataDir: temporaryFolder(), profileDir })
  checkpoints.captureHealthy()
  // From here on the profile looks as if it had been moved since its packages were installed.
  pretendMove(runtime)
  // The emptied manifest gives the restore something to put back. The mark belongs to no package,
  // so it survives only if the plugin's folder is kept and not installed afresh.
  writeFiles(profileDir, { 'package.json': '{}', 'node_modules/plugin/mark': '' })

  const hooks = recoveryControllerHooks(runtime, runtime, { error: vi.fn(), errorCause: vi.fn() })
  await hooks.afterCheckpointRestore(checkpoints.restoreSlot('slot-1'))
  expect(existsSync(join(profileDir, 'node_modules/plugin/mark'))).toBe(true)
})

it('names the plugin that must go first when the files that it came from are gone', async () => {
  const runtime = packageRuntime({
    'gone/package.json': '{"name":"gone"}',
    'broken/package.json': '{"name":"broken"}',
    'profiles/work/package.json': '{"dependencies":{"gone":"file:../../gone","broken":"file:../../broken"}}',
  })
  reconcileProfileWorkspace(runtime.profileDir)
  await materializeProfile({ ...runtime, updateLockfile: true })
  // The profile still depends on gone, whose source folder no longer exists, so a package-manager
  // run for another plugin can fail because of it.
  rmSync(join(runtime.homeDir, 'gone'), { recursive: true })

  const hooks = recoveryControllerHooks(runtime, runtime, { error: vi.fn(), errorCause: vi.fn() })
  // The rejection is turned into a value so that the dialog can be built from the same error that
  // the recovery window would receive.
  const cause = await hooks.uninstallPlugin('broken').catch((error: unknown) => error)
  const dialog = failureDialog(desktopRecoveryCopy('en'), 'preview-uninstall', cause)
  expect(dialog?.message).toContain('First uninstall gone, ')
  // Following the dialog's advice has to work: once gone is removed, the same request for broken
  // succeeds. A rejection from either call fails the test.
  await hooks.uninstallPlugin('gone')
  await hooks.uninstallPlugin('broken')
})
