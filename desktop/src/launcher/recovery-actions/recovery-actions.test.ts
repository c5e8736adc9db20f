/*
 * Exercises the data and profile actions together on a temporary machine made of real folders and
 * state files. Both sets of actions share one watched selection, as the code under test expects,
 * so a change of directory shows up in the profile selection too. Most checks read the disk or
 * resolve the home afresh afterwards, which shows what a next start would find.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { resolveDesktopDataDirectory } from '../../homes/data-directory.ts'
import { acquireDesktopDataOperationLock } from '../../homes/desktop-data-operation-lock.ts'
import { UnfinishedResetError } from '../../homes/factory-reset.ts'
import { createDesktopWebProfile } from '../../profiles/catalog/creation.ts'
import { desktopProfileStatePath, selectDesktopProfile } from '../../profiles/catalog/selection.ts'
import { handSelectionTo } from '../../profiles/catalog/selection-owner.ts'
import {
  completeOrSkipDesktopSetupWizard,
  desktopSetupWizardStateConstants,
  readDesktopSetupWizardState,
} from '../../profiles/state/setup-marker.ts'
import { desktopReleaseUserDataLocations } from '../../profiles/state/usage.ts'
import { type DataActionOptions, recoveryDataActions } from './data-actions.ts'
import { recoveryProfileActions, WatchedSelection } from './profile-actions.ts'

/**
 * The controller itself is dropped, so this signal can never be aborted; the tests only need one
 * to pass along.
 */
const { signal } = new AbortController()

/**
 * Builds a home with one selected profile, work, and both sets of actions on top of it. The root
 * that holds everything is listed as protected by default, and the resets below still succeed: a
 * protected folder around the home is no obstacle, only one inside it.
 */
function machine(overrides: Partial<DataActionOptions> = {}) {
  const root = temporaryFolder()
  const at = (name: string) => join(root, name)
  const [homeDir, userDataDir] = [at('home'), at('data')]
  mkdirSync(at('empty'))
  const work = createDesktopWebProfile(homeDir, 'work')
  const selection = new WatchedSelection(desktopProfileStatePath(userDataDir))
  // Precedes the selection, so that the choice of work is stored as belonging to this home.
  handSelectionTo(selection.statePath, homeDir)
  selection.select(homeDir, 'work')
  const releaseLocations = desktopReleaseUserDataLocations(root, userDataDir)
  const resolve = () => resolveDesktopDataDirectory(userDataDir, homeDir, 'environment')
  // The location is resolved once here and becomes the snapshot that later actions are compared
  // with. Overrides are spread last, so a test can replace any of these values.
  const data = recoveryDataActions({
    userDataDir,
    selection,
    releaseLocations,
    location: resolve(),
    fallbackHome: homeDir,
    fallbackSource: 'environment',
    defaultHome: at('default'),
    protectedPaths: [root],
    logger: { error() {}, errorCause() {} },
    // A rename stands for the system's trash, which lets the tests look at what was thrown away.
    trashItem: (path) => rename(path, at('trash')),
    ...overrides,
  })
  const profiles = recoveryProfileActions({
    homeDir,
    selection,
    releaseLocations,
    // Submits the name new at once, in place of a window that waits for the user.
    openCreator: async (create) => create('new'),
  })
  return { at, homeDir, userDataDir, work, selection, resolve, data, profiles }
}

test('switches profiles only with its own token, to a usable one, and while nobody else has', async () => {
  const { homeDir, selection, profiles } = machine()
  // The manifest is cut off after its first brace, so this profile is listed but cannot be
  // selected.
  writeFiles(homeDir, { 'profiles/broken/package.json': '{' })
  await profiles.openCreator()
  expect(profiles.list()).toEqual(
    expect.arrayContaining([
      { name: 'broken', current: false, selectable: false },
      { name: 'new', current: true, selectable: true },
    ]),
  )
  expect(() => profiles.switchProfile('work', 'of another start')).toThrow('no longer valid')
  expect(() => profiles.switchProfile('broken', profiles.token)).toThrow('Profile "broken" is unavailable')
  // Writes the state file directly and past the watched selection, as another process would. The
  // stored name goes from new to work while new is still expected.
  selectDesktopProfile(selection.statePath, homeDir, 'work')
  expect(() => profiles.switchProfile('new', profiles.token)).toThrow('changed outside recovery')
})

test('moves the selection to a profile that the new home has, after which every action is stale', async () => {
  const { at, selection, resolve, data } = machine()
  // The new home has only desktop, so the present choice, work, cannot be carried over and the
  // first usable profile takes its place.
  createDesktopWebProfile(at('other'), 'desktop')
  await data.changeDirectory(at('other'), signal)
  expect([resolve().homeDir, selection.stored]).toEqual([at('other'), 'desktop'])
  // The actions still hold the first location, so after one successful change they refuse
  // everything else, even though the change was their own.
  await expect(data.restoreDefaultDirectory(signal, true)).rejects.toThrow(
    'changed while Recovery Assistant was open',
  )
  await expect(data.resetDirectory()).rejects.toThrow('changed while Recovery Assistant was open')
  // Neither the default folder nor the trash exists, so both refusals came before anything was
  // touched.
  expect([existsSync(at('default')), existsSync(at('trash'))]).toEqual([false, false])
})

// In the first case the other home has no stored choice and inherits work; in the second its own
// choice, sales, wins over it.
test.for([
  { own: undefined, selected: 'work' },
  { own: 'sales', selected: 'sales' },
])(
  'a new home whose own choice is $own gets $selected, and the old one keeps its',
  async ({ own, selected }) => {
    const { at, homeDir, selection, data } = machine()
    for (const name of ['desktop', 'work', 'sales']) createDesktopWebProfile(at('other'), name)
    // Not a plain read: it hands the selection to the given home first, so that home stays the
    // owner afterwards.
    const storedFor = (home: string) => {
      handSelectionTo(selection.statePath, home)
      return selection.stored
    }
    if (own) {
      storedFor(at('other'))
      selection.select(at('other'), own)
      // Gives the selection back to the old home, so that the change below starts from there as it
      // would in a real start.
      storedFor(homeDir)
    }
    await data.changeDirectory(at('other'), signal)
    expect([storedFor(at('other')), storedFor(homeDir)]).toEqual([selected, 'work'])
  },
)

test('changes nothing while the home follows an account, or while another launcher is at work', async () => {
  // The default source makes the change fail before any lock is asked for. The reset has no such
  // check and is stopped by the lock taken next.
  const { at, userDataDir, resolve, data } = machine({ fallbackSource: 'default' })
  await expect(data.changeDirectory(at('empty'), signal)).rejects.toThrow('follows the signed-in account')
  acquireDesktopDataOperationLock(userDataDir, 'something else')
  await expect(data.resetDirectory()).rejects.toMatchObject({ code: 'busy' })
  // Generation 0 shows that no directory choice was recorded, and the missing trash shows that the
  // home stayed where it was.
  expect([resolve().generation, existsSync(at('trash'))]).toEqual([0, false])
})

test('a reset trashes the home whole and forgets its profiles', async () => {
  const { at, homeDir, userDataDir, work, data } = machine()
  const { setupRevision } = desktopSetupWizardStateConstants
  // Leaves a setup record in the user data folder, outside the home, so the test can tell whether
  // the reset clears that as well.
  await completeOrSkipDesktopSetupWizard(userDataDir, work.dir, 'completed', {
    desktopVersion: '1.0.0',
    tovuVersion: '1.0.0',
    setupRevision,
  })
  await data.resetDirectory()
  // The home folder exists again but is empty, and its profiles are in the trash.
  expect([readdirSync(homeDir), readdirSync(at('trash/profiles'))]).toEqual([[], ['work']])
  expect(readDesktopSetupWizardState(userDataDir, work.dir)).toBeUndefined()
})

test('a reset whose clean-up fails says so, and still leaves a home to start in', async () => {
  const { homeDir, userDataDir, data } = machine()
  // A file blocks the path where the clean-up expects a folder, so the clean-up fails while the
  // trashing still works.
  writeFiles(userDataDir, { 'profile-preferences': 'a file where a folder belongs' })
  await expect(data.resetDirectory()).rejects.toThrow(UnfinishedResetError)
  expect(readdirSync(homeDir)).toEqual([])
})

test('refuses to reset a home that holds a protected folder', async () => {
  // The array is passed in empty and filled afterwards, because the path to protect is known only
  // once the machine exists. This works because the options keep the same array.
  const protectedPaths: string[] = []
  const { work, data } = machine({ protectedPaths })
  protectedPaths.push(work.dir)
  await expect(data.resetDirectory()).rejects.toThrow('contains protected')
  expect(existsSync(work.dir)).toBe(true)
})
