/*
 * Fills the Recovery Assistant with what it may do to the selected profile: the configuration
 * files to open, the data directory actions, and a controller for plugins and checkpoints. The
 * checkpoint store comes first because the controller is built on it. When the store cannot be
 * opened, the start goes on without a controller, and callers get undefined. Work that changes
 * packages runs through the generation, which supplies its abort signal.
 */
import { dirname, join, resolve } from 'node:path'
import { PROFILE_PATCH_FILENAME } from '@tarnel-ai/tovu-app-boot'
import { defaultTovuHome } from '@tarnel-ai/tovu-home-paths'
import { app, shell } from 'electron'
import { orLogFailure } from '../../../base/error-log.ts'
import { DESKTOP_PACKAGE_NAME, DESKTOP_RELEASE_CHANNEL } from '../../../base/identity.ts'
import { openPath } from '../../../local-windows/open-path.ts'
import { DesktopProfileCheckpoint } from '../../../profiles/checkpoints/store.ts'
import { desktopPluginStatePath } from '../../../profiles/plugins/disabled-state.ts'
import { DesktopStartupRecoveryController } from '../../../recovery/controller.ts'
import { recoveryControllerHooks } from '../../recovery-actions/controller-hooks.ts'
import { type ChosenDataDirectory, recoveryDataActions } from '../../recovery-actions/data-actions.ts'
import type { Start } from '../begin.ts'
import type { Home } from './home.ts'
import type { Profile } from './profile.ts'
import type { Launch } from './readiness.ts'

/** Readies all that the Recovery Assistant can do to this profile, and returns its checkpoint store. */
export function prepareRecovery(
  start: Start,
  launch: Launch,
  home: Home,
  profile: Profile,
): DesktopProfileCheckpoint | undefined {
  // The failure is logged and leaves `checkpoints` undefined, which the rest of the start has to
  // allow for.
  const checkpoints = orLogFailure(start.logger, 'healthy profile checkpoints are unavailable', () =>
    openCheckpoints(start, profile),
  )
  // In Safe Mode `home.chosen` is undefined, so there are no data actions, while the configuration
  // paths are still offered.
  start.recovery.offer({
    configurationPaths: {
      settingsDocument: join(home.dir, 'settings.yaml'),
      profilePatch: join(profile.profileDir, PROFILE_PATCH_FILENAME),
      profileManifest: join(profile.profileDir, 'package.json'),
      profileDirectory: profile.profileDir,
    },
    dataActions: home.chosen && dataActions(start, home.chosen, profile),
  })
  if (checkpoints) start.recovery.offer({ controller: controller(start, launch, profile, checkpoints) })
  return checkpoints
}

/**
 * Throws when the store cannot be opened; it is up to the caller whether that is fatal.
 * `prepareRecovery` only logs it.
 */
export function openCheckpoints(
  start: Start,
  { profileName, profileDir, homeDir }: Profile,
): DesktopProfileCheckpoint {
  // `userDataDir` receives `profileStateDir` here, not the start's own `userDataDir`. Swapping
  // them would make the store look in another place whenever the two differ.
  return new DesktopProfileCheckpoint({
    userDataDir: start.profileStateDir,
    profileName,
    profileDir,
    homeDir,
    provider: 'desktop-profile',
    appVersion: start.appVersion,
    desktopPackageName: DESKTOP_PACKAGE_NAME,
    releaseChannel: DESKTOP_RELEASE_CHANNEL,
    tovuVersion: start.tovuVersion,
  })
}

function dataActions(start: Start, chosen: ChosenDataDirectory, { selection, releaseLocations }: Profile) {
  const { userDataDir, logger } = start
  // The spread supplies `location`, `fallbackHome` and `fallbackSource`, so the actions work from
  // the same decision that this start made. The protected paths are the folders that the user, the
  // system or the running application depends on.
  return recoveryDataActions({
    ...chosen,
    userDataDir,
    logger,
    selection,
    releaseLocations,
    defaultHome: resolve(defaultTovuHome()),
    protectedPaths: [
      app.getPath('home'),
      app.getPath('appData'),
      userDataDir,
      dirname(process.execPath),
      process.cwd(),
    ],
    trashItem: (path) => shell.trashItem(path),
  })
}

function controller(start: Start, launch: Launch, profile: Profile, checkpoints: DesktopProfileCheckpoint) {
  const { profileName, profileDir, homeDir, selection } = profile
  const { generation, logger } = start
  const generationId = generation.id
  // Built anew for each operation, because every `generation.run` hands over a signal that the
  // hooks must carry.
  const hooks = (signal: AbortSignal) =>
    recoveryControllerHooks(launch.commands, { profileName, profileDir, homeDir, signal }, logger)
  return new DesktopStartupRecoveryController({
    pluginState: { profileName, homeDir, statePath: desktopPluginStatePath(start.profileStateDir) },
    generationId,
    // Reads the stored selection at each call, while the id stays that of this start. If the user
    // has selected another profile since, the name differs from the one in `pluginState`.
    currentGeneration: () => ({ profileName: selection.stored, generationId }),
    checkpoints,
    async openCheckpointDirectory(path) {
      // The result is a failure text, not an exception; an empty one means that the folder was
      // opened. It is thrown here so that the controller sees a rejection.
      const failure = await openPath(path)
      if (failure) throw new Error(failure)
    },
    uninstallPlugin: (packageName) => generation.run((signal) => hooks(signal).uninstallPlugin(packageName)),
    afterCheckpointRestore: (result) =>
      generation.run((signal) => hooks(signal).afterCheckpointRestore(result)),
  })
}
