/*
 * Gives the Recovery Assistant its actions on the data directory: change it, go back to the
 * default, or reset it. All three run under the data operation lock, and only if the home resolved
 * at that moment is still the one this start was given. After a change to a home that already
 * exists, the profile selection is moved along so that it names a profile found there. That last
 * step only logs its failures, because the new directory has already been selected by then.
 */
import { existsSync } from 'node:fs'
import { logFailure } from '../../base/error-log.ts'
import { desktopError } from '../../contracts/errors.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'
import {
  type DesktopDataDirectoryLocation,
  type DesktopDataDirectorySelectionOptions,
  type DesktopFallbackSource,
  resolveDesktopDataDirectory,
  selectDesktopDataDirectory,
  usableProfileNames,
} from '../../homes/data-directory.ts'
import { acquireDesktopDataOperationLock } from '../../homes/desktop-data-operation-lock.ts'
import { resetDesktopDataDirectory } from '../../homes/factory-reset.ts'
import { isSamePath } from '../../homes/paths.ts'
import { handSelectionTo } from '../../profiles/catalog/selection-owner.ts'
import {
  clearDesktopProfileUsageHistory,
  type DesktopReleaseUserDataLocations,
} from '../../profiles/state/usage.ts'
import type { DesktopStartupRecoveryDataActions } from '../../recovery/capabilities.ts'
import type { WatchedSelection } from './profile-actions.ts'

/** A start's home, with all that is needed to resolve it again. */
export interface ChosenDataDirectory {
  /**
   * Doubles as the snapshot against which later actions are checked, so it has to be the location
   * that the Assistant displays.
   */
  readonly location: DesktopDataDirectoryLocation
  readonly fallbackHome: string
  readonly fallbackSource: DesktopFallbackSource
}

export interface DataActionOptions extends ChosenDataDirectory {
  readonly userDataDir: string
  readonly defaultHome: string
  readonly selection: WatchedSelection
  readonly releaseLocations: DesktopReleaseUserDataLocations
  readonly protectedPaths: readonly string[]
  readonly logger: DesktopLogger
  trashItem(path: string): Promise<void>
}

export function recoveryDataActions(options: DataActionOptions): DesktopStartupRecoveryDataActions {
  const { location, defaultHome } = options
  return {
    currentDirectory: location.homeDir,
    usingDefaultDirectory: isSamePath(location.homeDir, defaultHome),
    // Asked anew on each call, unlike the two values above, because the folder can appear or
    // vanish while the Assistant is open.
    defaultDirectoryMissing: () => !existsSync(defaultHome),
    changeDirectory: (target, signal) => selectRecoveryDataDirectory(options, 'change', target, { signal }),
    restoreDefaultDirectory: (signal, createIfMissing) =>
      selectRecoveryDataDirectory(options, 'restore default', defaultHome, { signal, createIfMissing }),
    // Does not pass the account check of the other two actions: a reset keeps the same home, so it
    // is allowed even when the home follows the signed-in account.
    resetDirectory: () =>
      whileCurrent(options, 'factory reset', () =>
        resetDesktopDataDirectory({
          ...options,
          homeDir: location.homeDir,
          // Profile history lies in the release data locations and not in the home, so trashing
          // the home alone would leave it behind.
          clearProfileUsageHistory: (profileDir) =>
            clearDesktopProfileUsageHistory(options.releaseLocations, profileDir),
        }),
      ),
  }
}

/**
 * The account check comes before the lock, so a refused change neither waits for nor disturbs
 * another operation.
 */
async function selectRecoveryDataDirectory(
  options: DataActionOptions,
  verb: string,
  directory: string,
  how: DesktopDataDirectorySelectionOptions,
): Promise<void> {
  // Without `TOVU_HOME` the next start takes the home of whoever is, or then gets, signed in.
  if (options.fallbackSource === 'default')
    throw desktopError('the data directory follows the signed-in account and cannot be changed')
  await whileCurrent(options, verb, async (current) => {
    const { target } = await selectDesktopDataDirectory(options.userDataDir, current, directory, how)
    // Only a target of kind existing is searched for a profile to select; for other kinds the
    // selection stays as it is.
    if (target.kind === 'existing') selectUsableProfile(options, target.targetHome)
  })
}

/** Runs the action under the lock, unless the home has changed since the Assistant showed it. */
async function whileCurrent(
  { userDataDir, location, fallbackHome, fallbackSource }: DataActionOptions,
  verb: string,
  action: (current: DesktopDataDirectoryLocation) => Promise<unknown>,
): Promise<void> {
  // Taken before the location is resolved. If it came after, another launcher could change the
  // home between the check and the action.
  const lease = acquireDesktopDataOperationLock(
    userDataDir,
    `${verb} Tovu data directory from Recovery Assistant`,
  )
  try {
    const current = resolveDesktopDataDirectory(userDataDir, fallbackHome, fallbackSource)
    // The generation is compared as well as the path, so a selection that was changed and then led
    // back to the same folder still counts as stale.
    if (current.homeDir !== location.homeDir || current.generation !== location.generation) {
      throw desktopError('active data directory changed while Recovery Assistant was open')
    }
    // Awaited inside the try, so the lock is held until the action has settled and not just until
    // it has started.
    await action(current)
  } finally {
    lease.release()
  }
}

/** A home without a choice of its own takes the present one. It may lack either, which would fail the next start. */
function selectUsableProfile({ selection, logger }: DataActionOptions, homeDir: string): void {
  try {
    // Read before the hand-over, because afterwards the stored value belongs to the new home.
    const present = selection.stored
    handSelectionTo(selection.statePath, homeDir)
    // No state file after the hand-over means that the new home has no choice of its own, so the
    // previous name is tried instead.
    const wanted = existsSync(selection.statePath) ? selection.stored : present
    const usable = usableProfileNames(homeDir)
    // With work wanted and only desktop usable, desktop is selected; with both usable, work stays.
    // A home without a usable profile gets no selection here.
    if (usable[0]) selection.select(homeDir, usable.includes(wanted) ? wanted : usable[0])
  } catch (cause) {
    logFailure(logger, 'selected data directory requires Profile selection in Recovery Assistant')(cause)
  }
}
