import { join } from 'node:path'
import { readProfileManifest } from '@tarnel-ai/tovu-app-boot'
import { app } from 'electron'
import { orLogFailure } from '../../../base/error-log.ts'
import { DESKTOP_PACKAGE_NAME } from '../../../base/identity.ts'
import { maskSecrets } from '../../../base/mask-secrets.ts'
import { desktopError, errorMessage } from '../../../contracts/errors.ts'
import { isRecord } from '../../../contracts/records.ts'
import { desktopLanAddresses } from '../../../host/lan/addresses.ts'
import type { DesktopProfileCheckpoint } from '../../../profiles/checkpoints/store.ts'
import { healDesktopProfileModuleFallback } from '../../../profiles/composition/module-fallback.ts'
import { prepareDesktopProfile } from '../../../profiles/composition/prepare.ts'
import type { PreparedDesktopProfile } from '../../../profiles/composition/prepared-profile.ts'
import { adoptInstalledStoreLimit } from '../../../profiles/composition/workspace.ts'
import { reportedError } from '../../../profiles/packages/launcher-run.ts'
import { materializeProfile, ProfileMaterializationError } from '../../../profiles/packages/materializer.ts'
import { desktopPluginStatePath } from '../../../profiles/plugins/disabled-state.ts'
import { PackageOverlayNotFoundError } from '../../../profiles/resolution/package-overlay.ts'
import {
  type DesktopProfilePreferences,
  readDesktopProfilePreferences,
} from '../../../profiles/state/preferences.ts'
import {
  desktopTovuRuntimeStateDirectory,
  installDesktopTovuRuntime,
} from '../../../terminal/command-runtime.ts'
import type { Start } from '../begin.ts'
import type { Profile } from './profile.ts'
import type { Launch } from './readiness.ts'
import { openCheckpoints } from './recovery.ts'
import { type Compose, settleSettings } from './settings.ts'

/** One generation, ready to boot. */
export interface Composed {
  readonly prepared: PreparedDesktopProfile
  readonly preferences: DesktopProfilePreferences
  readonly checkpoints: DesktopProfileCheckpoint | undefined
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
  await healDesktopProfileModuleFallback(profile.homeDir)
  const settle = () => settleSettings(start, profile, stored, compose)
  const settled = await settle().catch(async (cause: unknown) => {
    if (!isUnfinishedInstall(cause, profile)) throw cause
    start.progress.enter('runtime-bootstrap')
    start.logger.error('tovu-plugin-desktop: completing an interrupted package install with packaged pnpm')
    await installDependencies(start, launch, profile)
    start.progress.enter('profile-composition')
    return settle()
  })
  // Composition repairs the profile's folder, which may be all that the first attempt lacked.
  const checkpoints =
    earlierCheckpoints ??
    orLogFailure(start.logger, 'healthy profile checkpoints remain unavailable', () =>
      openCheckpoints(start, profile),
    )

  start.progress.enter('runtime-bootstrap')
  const releaseTovuRuntime = installFrameworkCommand(start, launch, profile)
  const prepared = settled.prepared.requiresDependencyMigration
    ? await migrateDependencies(start, launch, profile, compose)
    : settled.prepared
  if (prepared.frFailure) {
    start.logger.error(
      `tovu-plugin-desktop: requested FR bundle was disabled for this generation: ${maskSecrets(prepared.frFailure)}`,
    )
  }
  await healDesktopProfileModuleFallback(profile.homeDir, prepared.profile)
  return { prepared, preferences: settled.preferences, checkpoints, releaseTovuRuntime }
}

function composer(
  start: Start,
  { homeDir, profileName }: Profile,
  stored: DesktopProfilePreferences | undefined,
): Compose {
  const preparationHooks = {
    frEnabled: !start.safeMode && stored?.frEnabled === true,
    lanAddresses: desktopLanAddresses(),
    systemPresetRoot: app.isPackaged ? join(process.resourcesPath, 'presets') : undefined,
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
  return start.generation.own(() => runtime.dispose())
}

/** An install that was cut short, by a quit or a lost connection, can leave a plugin listed without its package. */
function isUnfinishedInstall(cause: unknown, { profileDir }: Profile): boolean {
  if (!(cause instanceof PackageOverlayNotFoundError)) return false
  const { dependencies } = readProfileManifest(DESKTOP_PACKAGE_NAME, profileDir)
  return isRecord(dependencies) && Object.hasOwn(dependencies, cause.packageName)
}

async function migrateDependencies(start: Start, launch: Launch, profile: Profile, compose: Compose) {
  start.logger.error('tovu-plugin-desktop: migrating legacy Profile dependency layout with packaged pnpm')
  await installDependencies(start, launch, profile)
  const prepared = compose()
  if (!prepared.requiresDependencyMigration) return prepared
  throw migrationFailure('packaged pnpm did not produce compatible Profile dependency metadata')
}

async function installDependencies(
  { generation, runtime }: Start,
  { commands }: Launch,
  { homeDir, profileDir }: Profile,
): Promise<void> {
  try {
    await generation.run((signal) =>
      materializeProfile({ ...commands, homeDir, profileDir, updateLockfile: true, signal }),
    )
    adoptInstalledStoreLimit(profileDir, runtime.platform)
  } catch (cause) {
    const result = cause instanceof ProfileMaterializationError ? cause.result : undefined
    throw migrationFailure((result && reportedError(result)) || errorMessage(cause))
  }
}

function migrationFailure(detail: string): Error {
  return desktopError(`Profile dependency migration failed: ${maskSecrets(detail)}`)
}
