// There is one selection file, but profiles lie in each home. So `owner` says which home the file speaks for,
// and the other homes' files wait beside it. A file is only ever moved, and never while `owner` names another
// home than its own: wherever a kill falls, each choice is found again by its home, and by no other.
import { dirname, join } from 'node:path'
import { renameSync } from '../../base/patient-files.ts'
import { removeTree } from '../../base/remove-tree.ts'
import { examine, readStateFile, replaceFile } from '../../base/state-file.ts'
import { profileKey as keyOf } from '../state/profile-key.ts'
import { ensureSelectionFolder } from './selection.ts'

const KEY = /^[0-9a-f]{64}$/

/** Makes the stored selection this home's: the one that it last had, or none. */
export function handSelectionTo(statePath: string, home: string): void {
  const key = keyOf(home)
  const owner = readOwner(statePath)
  if (owner !== key) {
    ensureSelectionFolder(statePath)
    if (owner) moveIfPresent(statePath, withoutFolder(waitingPath(statePath, owner)))
    replaceFile(withoutFolder(ownerPath(statePath)), key)
  }
  moveIfPresent(withoutFolder(waitingPath(statePath, key)), statePath)
}

/** For a selection whose owner is unknown, as earlier versions left it. Otherwise the next home would adopt it. */
export function assumeSelectionOwner(statePath: string, home: string): void {
  if (!readOwner(statePath)) handSelectionTo(statePath, home)
}

function readOwner(statePath: string): string | undefined {
  const text = readStateFile(ownerPath(statePath), { maxBytes: 64, refuse: () => undefined })
  return text?.match(KEY)?.[0]
}

function ownerPath(statePath: string): string {
  return join(dirname(statePath), 'owner')
}

function waitingPath(statePath: string, key: string): string {
  return join(dirname(statePath), `${key}.json`)
}

/** No file can be renamed over a folder, so one in its place would fail everybody's start. */
function withoutFolder(path: string): string {
  if (examine(path)?.isDirectory()) removeTree(path)
  return path
}

function moveIfPresent(from: string, to: string): void {
  if (examine(from)) renameSync(from, to)
}
