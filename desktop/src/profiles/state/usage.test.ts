/*
 * Exercises the marker, the checkpoint store and the usage checks together on real temporary
 * folders. `setUp` makes a fresh user-data folder and profile for each test and returns closures
 * bound to them, so a test reads as a series of stamps, captures and clears. The steps compare two
 * views of the same disk state: the admission, which turns damage into a reason, and the usage
 * history, which throws on damage when no readable evidence is left.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { DesktopProfileCheckpoint } from '../checkpoints/store.ts'
import {
  completeOrSkipDesktopSetupWizard,
  desktopSetupWizardStatePath,
  readDesktopSetupWizardState,
} from './setup-marker.ts'
import {
  clearDesktopProfileUsageHistory,
  desktopReleaseUserDataLocations,
  hasDesktopProfileUsageHistory,
  inspectDesktopProfileChannelAdmission,
} from './usage.ts'

const VERSIONS = { desktopVersion: '2.0.6-beta.1', tovuVersion: '0.1.5', setupRevision: 1 }

function setUp() {
  const userDataDir = temporaryFolder()
  const profileDir = join(temporaryFolder({ 'profiles/desktop/package.json': '{}' }), 'profiles/desktop')
  const locations = desktopReleaseUserDataLocations('/unused', userDataDir)
  const store = new DesktopProfileCheckpoint({ userDataDir, profileDir })
  const markerPath = desktopSetupWizardStatePath(userDataDir, profileDir)
  return {
    store,
    markerPath,
    stamp: (versions = VERSIONS) =>
      completeOrSkipDesktopSetupWizard(userDataDir, profileDir, 'completed', versions),
    marker: () => readDesktopSetupWizardState(userDataDir, profileDir),
    admission: () => inspectDesktopProfileChannelAdmission(locations, profileDir, 'desktop').reason,
    used: () => hasDesktopProfileUsageHistory(locations, profileDir, 'desktop'),
    clear: () => clearDesktopProfileUsageHistory(locations, profileDir),
  }
}

it('knows a profile by its marker or a checkpoint, until its history is cleared', async () => {
  const { store, stamp, marker, admission, used, clear } = setUp()
  expect([admission(), used()]).toEqual(['new-profile', false])
  // What the write returns must equal what a later read parses from the disk.
  expect(await stamp()).toEqual(marker())
  expect([admission(), used()]).toEqual(['current-channel-latest', true])
  clear()
  expect([admission(), used()]).toEqual(['new-profile', false])
  // A checkpoint is enough by itself: the marker was cleared just before.
  store.captureHealthy()
  expect([admission(), used()]).toEqual(['current-channel-latest', true])
  clear()
  expect([admission(), used()]).toEqual(['new-profile', false])
})

it('warns of a damaged checkpoint, and takes it for proof of nothing', async () => {
  const { store, stamp, admission, used } = setUp()
  store.captureHealthy()
  // Valid JSON of the wrong shape, so the manifest check has to catch it and not the JSON parser.
  writeFileSync(join(store.profileRoot, 'slot-1/manifest.json'), '[]')
  expect(used).toThrow('checkpoint manifest is invalid')
  await stamp()
  // The two views differ on purpose. Admission looks at the damaged checkpoint first and stops
  // there, while the history accepts the readable marker.
  expect([admission(), used()]).toEqual(['uncertain', true])
})

it('warns of a version 1 marker until a start is healthy, and can record over it', async () => {
  const { store, markerPath, stamp, admission, used } = setUp()
  const { profileHash } = await stamp()
  writeFileSync(markerPath, JSON.stringify({ version: 1, profileHash, outcome: 'skipped' }))
  // A version 1 marker proves an earlier start, but it lacks the versions and time that the
  // admission's evidence needs.
  expect([admission(), used()]).toEqual(['uncertain', true])
  store.captureHealthy()
  // The checkpoint is consulted before the marker, so the old marker no longer matters.
  expect(admission()).toBe('current-channel-latest')
  expect((await stamp()).version).toBe(2)
  await expect(stamp({ ...VERSIONS, tovuVersion: '0.1' })).rejects.toThrow('invalid Setup Wizard versions: ')
})

// Each row is spread over a valid version 2 marker, so one field is wrong at a time.
it.each([
  [{ desktopVersion: 'v2.0.5' }, 'desktopVersion must be a canonical Semantic Version'],
  [{ setupRevision: 0 }, 'setupRevision must be a positive safe integer'],
  [{ version: 3 }, 'marker has an unsupported version'],
  [{ version: 1 }, 'marker contains unexpected fields'],
  [{ profileHash: '0'.repeat(64) }, 'marker Profile identity does not match its path'],
])('never overwrites a marker damaged by %j', async (damage, problem) => {
  const { markerPath, stamp, admission, used } = setUp()
  const damaged = JSON.stringify({ ...(await stamp()), ...damage })
  writeFileSync(markerPath, damaged)
  expect(admission()).toBe('uncertain')
  expect(used).toThrow(`invalid Desktop Setup Wizard state: ${problem}`)
  // Even a valid new marker is refused while damage is there, and the bytes on disk must stay as
  // they were.
  await expect(stamp()).rejects.toThrow(problem)
  expect(readFileSync(markerPath, 'utf8')).toBe(damaged)
})
