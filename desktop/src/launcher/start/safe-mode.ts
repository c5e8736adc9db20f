/*
 * Decides at each start whether Safe Mode paths apply, and builds or removes the environment
 * behind them. A Safe Mode start gets its paths from `settleSafeMode`; any other start gets
 * `undefined` after a cleanup whose failure is only logged. `prepareSafeMode` runs before the
 * relaunch and lets its failures through.
 */
import { orLogFailure } from '../../base/error-log.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'
import { createDesktopWebProfile } from '../../profiles/catalog/creation.ts'
import { desktopProfileStatePath, selectDesktopProfile } from '../../profiles/catalog/selection.ts'
import {
  cleanupDesktopSafeModeEnvironment,
  DESKTOP_SAFE_MODE_PROFILE_NAME,
  type DesktopSafeModePaths,
  desktopSafeModePaths,
  ensureDesktopSafeModeEnvironment,
  resetDesktopSafeModeEnvironment,
} from '../../recovery/safe-mode.ts'
import { desktopSafeModeRequested } from '../lifetime/command-line.ts'

/** The paths of a Safe Mode start. Any other start removes what an earlier visit left behind. */
export function settleSafeMode(userDataDir: string, logger: DesktopLogger): DesktopSafeModePaths | undefined {
  if (desktopSafeModeRequested()) return ensureDesktopSafeModeEnvironment(userDataDir)
  // A home inherited from a Safe Mode start would point this one into the environment that the
  // next step removes. Any other value stays.
  if (process.env.TOVU_HOME === desktopSafeModePaths(userDataDir).homeDir) delete process.env.TOVU_HOME
  orLogFailure(logger, 'failed to remove the previous Safe Mode environment', () =>
    cleanupDesktopSafeModeEnvironment(userDataDir),
  )
  return undefined
}

export function removeSafeModeEnvironment(userDataDir: string, logger: DesktopLogger): void {
  orLogFailure(logger, 'failed to remove the Safe Mode environment', () =>
    cleanupDesktopSafeModeEnvironment(userDataDir),
  )
}

/** Builds the disposable environment that the next start will run in: whole, or not at all. */
export function prepareSafeMode(userDataDir: string): void {
  const paths = resetDesktopSafeModeEnvironment(userDataDir)
  try {
    createDesktopWebProfile(paths.homeDir, DESKTOP_SAFE_MODE_PROFILE_NAME)
    selectDesktopProfile(
      desktopProfileStatePath(paths.userDataDir),
      paths.homeDir,
      DESKTOP_SAFE_MODE_PROFILE_NAME,
    )
  } catch (cause) {
    // A half-built environment must not remain for the next start; the rethrow tells the caller
    // that there is nothing to relaunch into.
    cleanupDesktopSafeModeEnvironment(userDataDir)
    throw cause
  }
}
