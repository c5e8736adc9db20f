import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { packageRuntime } from '../../../testing/package-runtime.ts'
import { DesktopProfileCheckpoint } from '../../profiles/checkpoints/store.ts'
import { materializeProfile } from '../../profiles/packages/materializer.ts'
import { recoveryControllerHooks } from './controller-hooks.ts'

it('rolls a profile back to before its first plugin, when it had no lockfile', async () => {
  const runtime = packageRuntime({ 'plugin/package.json': '{"name":"plugin","version":"1.0.0"}' })
  const { profileDir } = runtime
  const checkpoints = new DesktopProfileCheckpoint({ userDataDir: temporaryFolder(), profileDir })
  checkpoints.captureHealthy()
  writeFiles(profileDir, { 'package.json': '{"dependencies":{"plugin":"file:../../plugin"}}' })
  await materializeProfile({ ...runtime, updateLockfile: true })
  const isInstalled = () => existsSync(join(profileDir, 'node_modules/plugin'))
  expect(isInstalled()).toBe(true)

  const hooks = recoveryControllerHooks(runtime, runtime, { error: vi.fn(), errorCause: vi.fn() })
  await hooks.afterCheckpointRestore(checkpoints.restoreSlot('slot-1'))
  expect(isInstalled()).toBe(false)
})
