/*
 * Turns the chosen profile into a generation that can boot. Stored preferences feed a reusable
 * compose function, which first `composeWithPackages` and then `settleSettings` receive, so that
 * either can compose again. Checkpoints are opened afterwards if the caller had none, and on
 * Windows the framework command is installed. The stage entered before each half names any failure
 * in it.
 */
import { join } from 'node:path'
import { app } from 'electron'
import { orLogFailure } from '../../../base/error-log.ts'
import { maskSecrets } from '../../../base/mask-secrets.ts'
import { desktopLanAddresses } from '../../../host/lan/addresses.ts'
import type { DesktopProfileCheckpoint } from '../../../profiles/checkpoints/store.ts'
import { healDesktopProfileModuleFallback } from '../../../profiles/composition/module-fallback.ts'
import { prepareDesktopProfile } from '../../../profiles/composition/prepare.ts'
import type { PreparedDesktopProfile } from '../../../profiles/composition/prepared-profile.ts'
import { desktopPluginStatePath } from '../../../profiles/plugins/disabled-state.ts'
import {
  type DesktopProfilePreferences,
  readDesktopProfilePreferences,
} from '../../../profiles/state/preferences.ts'
import {
  desktopTovuRuntimeStateDirectory,
  installDesktopTovuRuntime,
} from '../../../terminal/command-runtime.ts'
import type { Start } from '../begin.ts'
import { composeWithPackages } from './packages.ts'
import type { Profile } from './profile.ts'
import type { Launch } from './readiness.ts'
import { openCheckpoints } from './recovery.ts'
import { type Compose, settleSettings } from './settings.ts'

/** One generation, ready to boot. */
export interface Composed {
  readonly prepared: PreparedDesktopProfile
  readonly preferences: DesktopProfilePreferences
  /**
   * Undefined when the caller brought none and opening them after composition failed too, which is
   * only logged.
   */
  readonly checkpoints: DesktopProfileCheckpoint | undefined
  /**
   * Undefined on every platform but Windows.
   */
  readonly releaseTovuRuntime: (() => void) | undefined
}

export async function composeGeneration(
  start: Start,
  launch: Launch,
  profile: Profile,
  earlierCheckpoints: DesktopProfileCheckpoint | undefined,
): Promise<Composed> {
  start.progress.enter('profile-composition')
  const stored = readDesktopProfilePreferences(start.profileStateDir, profile.profileDir)
  const compose = composer(start, profile, stored)
  // Runs before the first composition with the home folder alone; the call at the end repeats it
  // with the profile that composition produced.
  await healDesktopProfileModuleFallback(profile.homeDir)
  const first = await composeWithPackages(start, launch, profile, earlierCheckpoints, compose)
  // The settled result replaces `first`, so everything below must use this `prepared` and these
  // `preferences`.
  const { prepared, preferences } = await settleSettings(start, profile, stored, first, compose)
  // Composition repairs the profile's folder, which may be all that the first attempt lacked.
  const checkpoints =
    earlierCheckpoints ??
    orLogFailure(start.logger, 'healthy profile checkpoints remain unavailable', () =>
      openCheckpoints(start, profile),
    )

  start.progress.enter('runtime-bootstrap')
  const releaseTovuRuntime = installFrameworkCommand(start, launch, profile)
  // Not fatal: the generation goes on without the bundle, and the masked reason goes to the log.
  if (prepared.frFailure) {
    start.logger.error(
      `tovu-plugin-desktop: requested FR bundle was disabled for this generation: ${maskSecrets(prepared.frFailure)}`,
    )
  }
  await healDesktopProfileModuleFallback(profile.homeDir, prepared.profile)
  return { prepared, preferences, checkpoints, releaseTovuRuntime }
}

/**
 * Everything but the composition itself is read once here. Repeated calls of the returned function
 * therefore share the same LAN addresses, telemetry setting and stored FR choice.
 */
function composer(
  start: Start,
  { homeDir, profileName }: Profile,
  stored: DesktopProfilePreferences | undefined,
): Compose {
  // FR needs an explicit stored `true`: without stored preferences, or in Safe Mode, it is off.
  const preparationHooks = {
    frEnabled: !start.safeMode && stored?.frEnabled === true,
    lanAddresses: desktopLanAddresses(),
    systemPresetRoot: app.isPackaged ? join(process.resourcesPath, 'presets') : undefined,
    // Corrects the settings path that the Recovery Assistant offers as soon as composition has
    // resolved it, so a failure later in the start already shows the right file.
    onSettingsDocumentResolved: (path: string) => start.recovery.correctSettingsDocument(path),
  }
  const statePath = desktopPluginStatePath(start.profileStateDir)
  const telemetry = process.env.TOVU_TELEMETRY_DISABLED
  return () =>
    prepareDesktopProfile(
      telemetry,
      homeDir,
      start.runtime.platform,
      profileName,
      statePath,
      undefined,
      preparationHooks,
    )
}

function installFrameworkCommand(start: Start, { commands }: Launch, { profileName, homeDir }: Profile) {
  if (start.runtime.platform !== 'win32') return undefined
  const runtime = installDesktopTovuRuntime({
    platform: 'win32',
    appExecutable: commands.appExecutable,
    tovuBootstrapPath: commands.tovuBootstrapPath,
    profileName,
    homeDir,
    stateDir: desktopTovuRuntimeStateDirectory(start.profileStateDir, profileName),
  })
  // The generation owns the disposal, and the caller gets the handle that `own` returns as
  // `releaseTovuRuntime`.
  return start.generation.own(() => runtime.dispose())
}
