/*
 * Checks that homes sharing one selection file get their own choices back, even after a handover
 * is cut short or with a folder where a file belongs. Each case builds its state in fresh
 * temporary folders through the real store functions; only `renameSync` is replaced, to imitate a
 * kill. A choice is read after handing the file to its home, since the file speaks for one home at
 * a time.
 */
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { succeeds } from '../../contracts/attempt.ts'
import { profileKey } from '../state/profile-key.ts'
import { createDesktopWebProfile } from './creation.ts'
import { desktopProfileStatePath, readDesktopProfileState, selectDesktopProfile } from './selection.ts'
import { assumeSelectionOwner, handSelectionTo } from './selection-owner.ts'

/** Every write ends in a rename. Whether the step got through with so many. */
function dyingAfter(renames: number, step: () => void): boolean {
  const { renameSync } = fs
  const spy = vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    // With 2, the first two renames go through, and the third and later ones throw.
    if (renames-- <= 0) throw new Error('killed')
    renameSync(from, to)
  })
  // Named imports from `node:fs` see the replaced function only after this sync, and the restored
  // one only after the next.
  syncBuiltinESMExports()
  const completed = succeeds(step)
  spy.mockRestore()
  syncBuiltinESMExports()
  return completed
}

const CHOICES = { alice: 'payroll', bob: 'sales', newcomer: 'desktop' }
const PEOPLE = ['alice', 'bob', 'newcomer'] as const

// Alice owns the file last, so handing it to bob takes three renames: her state file aside, the
// new `owner`, bob's file into place. Only 3 completes.
test.for([0, 1, 2, 3])('everybody keeps their own choice when a handover dies after %i writes', (writes) => {
  for (const first of PEOPLE) {
    const statePath = desktopProfileStatePath(temporaryFolder())
    const homes = { alice: temporaryFolder(), bob: temporaryFolder(), newcomer: temporaryFolder() }
    for (const person of ['bob', 'alice'] as const) {
      handSelectionTo(statePath, homes[person])
      createDesktopWebProfile(homes[person], CHOICES[person])
      selectDesktopProfile(statePath, homes[person], CHOICES[person])
    }

    expect(dyingAfter(writes, () => handSelectionTo(statePath, homes.bob))).toBe(writes === 3)
    for (const person of [first, ...PEOPLE]) {
      handSelectionTo(statePath, homes[person])
      expect(readDesktopProfileState(statePath).active, `${person} after ${first}`).toBe(CHOICES[person])
    }
  }
})

test.for(['owner', 'alice', 'bob'] as const)(
  "a folder in place of the %s file fails nobody's start",
  (file) => {
    const statePath = desktopProfileStatePath(temporaryFolder())
    const homes = { alice: temporaryFolder(), bob: temporaryFolder() }
    handSelectionTo(statePath, homes.alice)
    createDesktopWebProfile(homes.alice, 'payroll')
    selectDesktopProfile(statePath, homes.alice, 'payroll')
    const damaged = join(dirname(statePath), file === 'owner' ? file : `${profileKey(homes[file])}.json`)
    fs.rmSync(damaged, { force: true })
    fs.mkdirSync(damaged)

    assumeSelectionOwner(statePath, homes.alice)
    // Bob goes first: had he adopted alice's file, he would read `payroll` instead of the default.
    const choices = [homes.bob, homes.alice].map((home) => {
      handSelectionTo(statePath, home)
      return readDesktopProfileState(statePath).active
    })
    expect(choices).toEqual(['desktop', 'payroll'])
  },
)
