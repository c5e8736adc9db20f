import { readProfileManifest } from '@tarnel-ai/tovu-app-boot'
import { logFailure, orLogFailure } from '../../../base/error-log.ts'
import { DESKTOP_PACKAGE_NAME } from '../../../base/identity.ts'
import { maskSecrets } from '../../../base/mask-secrets.ts'
import { desktopError, errorMessage } from '../../../contracts/errors.ts'
import { isRecord } from '../../../contracts/records.ts'
import type { DesktopProfileCheckpoint } from '../../../profiles/checkpoints/store.ts'
import type { PreparedDesktopProfile } from '../../../profiles/composition/prepared-profile.ts'
import { adoptInstalledStoreLimit } from '../../../profiles/composition/workspace.ts'
import { reportedError } from '../../../profiles/packages/launcher-run.ts'
import { materializeProfile, ProfileMaterializationError } from '../../../profiles/packages/materializer.ts'
import { PackageOverlayNotFoundError } from '../../../profiles/resolution/package-overlay.ts'
import type { Start } from '../begin.ts'
import type { Profile } from './profile.ts'
import type { Launch } from './readiness.ts'
import type { Compose } from './settings.ts'

/**
 * How long a start waits for packages that it can do without. What has arrived by then is kept for the next one.
 * Not as `--config.`, which would make texts of the numbers.
 */
const BRIEFLY = ['--fetch-retries=0', '--fetch-timeout=30000']

/**
 * Composes the profile with its packages complete. They are installed when it cannot do without, and when a
 * rollback that was cut short still owes them: then a failure is only logged, since those from before may do.
 */
export async function composeWithPackages(
  start: Start,
  launch: Launch,
  profile: Profile,
  checkpoints: DesktopProfileCheckpoint | undefined,
  compose: Compose,
): Promise<PreparedDesktopProfile> {
  const { logger, progress, exit } = start
  const owed = orLogFailure(
    logger,
    'cannot tell whether a rollback was completed',
    () => checkpoints?.dependencyMaterializationPending,
  )
  let composed: PreparedDesktopProfile | undefined
  let failure: unknown
  try {
    composed = compose()
  } catch (cause) {
    failure = cause
  }
  const isLegacy = composed?.requiresDependencyMigration === true
  const required = isLegacy || isUnfinishedInstall(failure, profile)
  if (!required && !owed) {
    if (composed) return composed
    throw failure
  }

  if (required) progress.enter('runtime-bootstrap')
  const task = isLegacy
    ? 'migrating legacy Profile dependency layout'
    : 'completing an interrupted package install'
  logger.error(`tovu-plugin-desktop: ${task} with packaged pnpm`)
  try {
    await install(start, launch, profile, required ? [] : BRIEFLY)
  } catch (cause) {
    // A quit ends the install, and the start with it.
    if (required || exit.shuttingDown) throw cause
    logFailure(logger, 'the interrupted package install is still owed')(cause)
    return compose()
  }
  orLogFailure(logger, 'failed to note a completed rollback', () =>
    checkpoints?.completeDependencyMaterialization(),
  )
  const prepared = compose()
  if (!prepared.requiresDependencyMigration) return prepared
  throw migrationFailure('packaged pnpm did not produce compatible Profile dependency metadata')
}

/** An install that was cut short, by a quit or a lost connection, can leave a plugin listed without its package. */
function isUnfinishedInstall(cause: unknown, { profileDir }: Profile): boolean {
  if (!(cause instanceof PackageOverlayNotFoundError)) return false
  const { dependencies } = readProfileManifest(DESKTOP_PACKAGE_NAME, profileDir)
  return isRecord(dependencies) && Object.hasOwn(dependencies, cause.packageName)
}

async function install(
  { generation, runtime }: Start,
  { commands }: Launch,
  { homeDir, profileDir }: Profile,
  patience: readonly string[],
): Promise<void> {
  try {
    await generation.run(async (signal) => {
      const options = { ...commands, homeDir, profileDir, updateLockfile: true, signal }
      await materializeProfile(options, patience)
    })
    adoptInstalledStoreLimit(profileDir, runtime.platform)
  } catch (cause) {
    const result = cause instanceof ProfileMaterializationError ? cause.result : undefined
    throw migrationFailure((result && reportedError(result)) || errorMessage(cause))
  }
}

function migrationFailure(detail: string): Error {
  return desktopError(`Profile dependency migration failed: ${maskSecrets(detail)}`)
}
