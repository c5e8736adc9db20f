/*
 * Settles which home directory this start works in, publishes it as `TOVU_HOME`, and then checks
 * it for an oversized session projection cache and for Windows volumes that give concern. Safe
 * Mode brings its own directory; otherwise the locator, the account's identity and the environment
 * decide together. The order matters: locating still reads the inherited `TOVU_HOME`, which is
 * overwritten only afterwards, and both checks need the final directory. What they find is logged
 * here and travels in the result, so that the user can be told later.
 */
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import {
  clearDesktopLoginMemory,
  type DesktopLoginMemory,
  isUserHomePath,
} from '../../../account/login-memory.ts'
import { logFailure, orLogFailure } from '../../../base/error-log.ts'
import { unlinkSync } from '../../../base/patient-files.ts'
import {
  diagnoseWindowsVolumes,
  formatWindowsVolumeConcern,
  type WindowsVolumeConcern,
} from '../../../diagnostics/volumes/concerns.ts'
import { resolveDesktopDataDirectory } from '../../../homes/data-directory.ts'
import { desktopDataDirectoryStatePath } from '../../../homes/locator-file.ts'
import { enterDesktopUserHome, readableLocation } from '../../../homes/user-home.ts'
import { desktopProfileStatePath } from '../../../profiles/catalog/selection.ts'
import { assumeSelectionOwner } from '../../../profiles/catalog/selection-owner.ts'
import { recoverOversizedSessionProjectionCache } from '../../../profiles/sessions/projection-cache.ts'
import type { ChosenDataDirectory } from '../../recovery-actions/data-actions.ts'
import type { Start } from '../begin.ts'
import { type Account, rememberedIdentity } from './sign-in.ts'

export interface Home {
  readonly dir: string
  /** How the home was found. Safe Mode's is not the user's to change, so it has none. */
  readonly chosen: ChosenDataDirectory | undefined
  readonly cacheQuarantined: boolean
  readonly volumeConcerns: readonly WindowsVolumeConcern[]
}

export async function chooseHome(start: Start, account: Account): Promise<Home> {
  const { dir, chosen } = start.safeMode
    ? { dir: start.safeMode.homeDir, chosen: undefined }
    : await locateHome(start, account)
  // Set only once `locateHome` is done, since it reads the inherited value to label the fallback
  // and to decide whether recovery follows the account. Set earlier, a default home would pass for
  // one named by the environment.
  process.env.TOVU_HOME = dir
  return {
    dir,
    chosen,
    cacheQuarantined: quarantineOversizedCache(start, dir),
    volumeConcerns: inspectVolumes(start, dir),
  }
}

async function locateHome(start: Start, account: Account): Promise<Pick<Home, 'dir' | 'chosen'>> {
  const { userDataDir, logger } = start
  const lastHome = readableLocation(userDataDir)?.homeDir
  // Before the locator moves on: it alone tells whose profile an earlier version selected.
  if (lastHome) {
    // A failure here is logged and does not stop the search for the home.
    orLogFailure(logger, 'failed to record whose profile is selected', () =>
      assumeSelectionOwner(desktopProfileStatePath(userDataDir), lastHome),
    )
  }

  // A requested recovery leaves `account.identity` aside and goes by what was remembered, which
  // may be nothing.
  const identity = start.recoveryRequested ? identityToRecover(start, lastHome) : account.identity
  const fallbackHome = resolveTovuHome()
  // An unset or empty `TOVU_HOME` counts as 'default', anything else as 'environment'.
  const fallbackSource = process.env.TOVU_HOME ? 'environment' : 'default'
  const location = identity
    ? await enterDesktopUserHome(userDataDir, fallbackHome, fallbackSource, identity).catch(async (cause) => {
        // The identity is dropped before the original cause is thrown on. No other home is tried
        // in its place, so this start still fails.
        await forgetIdentity(start, identity, lastHome)
        throw cause
      })
    : resolveDesktopDataDirectory(userDataDir, fallbackHome, fallbackSource)
  return { dir: location.homeDir, chosen: { location, fallbackHome, fallbackSource } }
}

/** After a change of user that was cut short, the locator still names the previous account's home. */
function identityToRecover(start: Start, lastHome: string | undefined): DesktopLoginMemory | undefined {
  // An inherited `TOVU_HOME` takes precedence over the remembered user unless the locator already
  // names a user's home. With `TOVU_HOME=/srv/tovu` and no locator this is false, so no identity
  // is returned and the directory is resolved without one.
  const followsAccount = !process.env.TOVU_HOME || (lastHome !== undefined && isUserHomePath(lastHome))
  return followsAccount ? rememberedIdentity(start) : undefined
}

/** Remembered, a user whose home cannot be entered would keep everybody from the sign-in page. */
async function forgetIdentity(
  { userDataDir, logger }: Start,
  { homeDir }: DesktopLoginMemory,
  lastHome: string | undefined,
): Promise<void> {
  // Recovery mode would then follow the locator, and reset the previous user's home in place of this one.
  if (lastHome && lastHome !== homeDir && isUserHomePath(lastHome)) {
    // A locator that names the failing home itself, or a home that is no user's, stays in place.
    orLogFailure(logger, "failed to forget the previous user's home", () =>
      unlinkSync(desktopDataDirectoryStatePath(userDataDir)),
    )
  }
  // Logged instead of thrown, so that the caller can still report why the home could not be
  // entered.
  await clearDesktopLoginMemory(userDataDir).catch(logFailure(logger, 'failed to forget the signed-in user'))
}

function quarantineOversizedCache({ logger }: Start, homeDir: string): boolean {
  const result = recoverOversizedSessionProjectionCache(homeDir)
  // Any other status counts as nothing to tell the user.
  if (result.status !== 'quarantined') return false
  logger.error(
    `tovu-plugin-desktop: quarantined oversized session projection cache (${result.sizeBytes} bytes) at ${result.cachePath}; backup saved to ${result.backupPath}`,
  )
  return true
}

function inspectVolumes(
  { runtime, userDataDir, logger }: Start,
  homeDir: string,
): readonly WindowsVolumeConcern[] {
  // The labels double as lookup keys for the translated names in `notices.ts`, so a label changed
  // here must change there too.
  const concerns = diagnoseWindowsVolumes(runtime.platform, [
    { label: 'application install', path: process.execPath },
    { label: 'desktop user data', path: userDataDir },
    { label: 'Tovu home', path: homeDir },
  ])
  for (const concern of concerns)
    logger.error(`tovu-plugin-desktop: Windows volume warning: ${formatWindowsVolumeConcern(concern)}`)
  return concerns
}
