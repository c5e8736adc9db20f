// A recovery controller over a real profile with one checkpoint. Only the package manager is left out.
import { join } from 'node:path'
import { vi } from 'vitest'
import { DesktopProfileCheckpoint } from '../src/profiles/checkpoints/store.ts'
import { DesktopStartupRecoveryController } from '../src/recovery/controller.ts'
import { temporaryFolder, writeFiles } from './files.ts'
import { WEB_BUNDLES, writeProfile } from './profiles.ts'

/**
 * The comment and the CRLF line ends would be lost if the YAML were parsed and written anew, so
 * comparing with this text shows whether the bytes came back.
 */
export const HEALTHY_PATCH = '# healthy\r\n[]\r\n'

export async function recoverableProfile() {
  const [homeDir, userDataDir] = [temporaryFolder(), temporaryFolder()]
  const bundles = [...WEB_BUNDLES, 'loose']
  const profileDir = writeProfile(homeDir, 'desktop', bundles)
  writeFiles(profileDir, { 'korvel.patch.yml': HEALTHY_PATCH })
  const checkpoints = new DesktopProfileCheckpoint({ userDataDir, profileDir })
  // Must come before the two writes below: the checkpoint holds three bundles and the healthy
  // patch, while the profile goes on with a fourth bundle and a patch that is not valid YAML.
  checkpoints.captureHealthy()
  writeProfile(homeDir, 'desktop', [...bundles, 'broken'], { dependencies: { broken: '1.0.0' } })
  writeFiles(profileDir, { 'korvel.patch.yml': '[unclosed' })

  // Shared with the test, which moves the clock or the generation by assigning here. The
  // controller got its own `generationId` as a string, so a later change makes the current
  // generation differ from it.
  const world = { now: 0, profileName: 'desktop', generationId: 'generation-1' }
  const hooks = {
    uninstallPlugin: vi.fn(async (_name: string) => void writeProfile(homeDir, 'desktop', bundles)),
    afterCheckpointRestore: vi.fn(async (_result: object) => {}),
    openCheckpointDirectory: vi.fn(async (_path: string) => {}),
  }
  const controller = new DesktopStartupRecoveryController({
    pluginState: { profileName: 'desktop', homeDir, statePath: join(userDataDir, 'plugins.json') },
    generationId: world.generationId,
    currentGeneration: () => world,
    now: () => world.now,
    checkpoints,
    ...hooks,
  })
  const snapshot = await controller.snapshot()
  // Searches the one snapshot taken above, so bundles that appear later are not found and give an
  // empty id.
  const idOf = (name: string) =>
    snapshot.bundles.find((bundle) => bundle.packageName === name)?.bundleId ?? ''
  return { controller, snapshot, idOf, world, hooks, checkpoints, profileDir }
}
