/*
 * Lists, switches and creates profiles for recovery, while guarding against another writer of the
 * same selection file. The watched selection remembers the name it last saw or wrote, and a switch
 * or creation goes ahead only if the file still holds that name. A token made for each set of
 * actions also rejects switch requests that belong to an earlier set.
 */
import { randomUUID } from 'node:crypto'
import { desktopError } from '../../contracts/errors.ts'
import { usableProfileNames } from '../../homes/data-directory.ts'
import { isSelectableProfile, listDesktopProfiles } from '../../profiles/catalog/discovery.ts'
import { assertDesktopProfileName } from '../../profiles/catalog/profile-name.ts'
import { readDesktopProfileState, selectDesktopProfile } from '../../profiles/catalog/selection.ts'
import { createFreshDesktopProfile } from '../../profiles/state/fresh-profile.ts'
import type { DesktopReleaseUserDataLocations } from '../../profiles/state/usage.ts'
import type { DesktopStartupRecoveryProfileActions } from '../../profiles/windows/selection-window.ts'

/** The stored profile selection, with what this start last saw of it, so that another writer's choice is noticed. */
export class WatchedSelection {
  readonly statePath: string
  #expected: string

  constructor(statePath: string) {
    this.statePath = statePath
    // The value found at construction becomes the baseline, so a change made before this point
    // goes unnoticed.
    this.#expected = this.stored
  }

  /**
   * Reads the file on every access. A cached value would hide exactly the outside change that
   * assertUnchanged looks for.
   */
  get stored(): string {
    return readDesktopProfileState(this.statePath).active
  }

  /**
   * Accepts a name as the new baseline without writing the file.
   */
  expect(name: string): void {
    this.#expected = name
  }

  assertUnchanged(): void {
    if (this.stored !== this.#expected) throw desktopError('active Profile changed outside recovery')
  }

  select(homeDir: string, name: string): void {
    selectDesktopProfile(this.statePath, homeDir, name)
    // Follows the write, so that this object's own change is not taken for someone else's at the
    // next check. If the write throws, the old expectation stays.
    this.expect(name)
  }
}

interface ProfileActionOptions {
  readonly homeDir: string
  readonly selection: WatchedSelection
  readonly releaseLocations: DesktopReleaseUserDataLocations
  openCreator(create: (name: string) => void): Promise<void>
}

export function recoveryProfileActions({
  homeDir,
  selection,
  releaseLocations,
  openCreator,
}: ProfileActionOptions): DesktopStartupRecoveryProfileActions {
  const recoveryProfileToken = randomUUID()
  return {
    token: recoveryProfileToken,
    list() {
      // Read once for the whole list, so that one listing cannot mark two profiles as current when
      // the file changes midway.
      const { stored } = selection
      return listDesktopProfiles(homeDir).map((profile) => ({
        name: profile.name,
        current: profile.name === stored,
        selectable: isSelectableProfile(profile),
      }))
    },
    switchProfile(name, token) {
      if (token !== recoveryProfileToken) throw desktopError('the Profile recovery action is no longer valid')
      assertDesktopProfileName(name)
      selection.assertUnchanged()
      // Checked at the moment of the switch, because a profile listed earlier as selectable may
      // have been damaged or removed since.
      if (!usableProfileNames(homeDir).includes(name))
        throw desktopError(`Profile ${JSON.stringify(name)} is unavailable`)
      selection.select(homeDir, name)
    },
    openCreator: () =>
      openCreator((name) => {
        // These checks run when a name arrives and not when the creator opens, since the selection
        // may change in between.
        assertDesktopProfileName(name)
        selection.assertUnchanged()
        createFreshDesktopProfile(homeDir, name, releaseLocations)
        // Selecting comes last, so a creation that throws leaves the previous profile selected.
        selection.select(homeDir, name)
      }),
  }
}
