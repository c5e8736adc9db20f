import { accessSync, constants, readdirSync, realpathSync, type Stats } from 'node:fs'
import { join } from 'node:path'
import {
  examine,
  hasMode,
  PRIVATE_DIRECTORY_MODE,
  PRIVATE_FILE_MODE,
  setMode,
} from '../../base/state-file.ts'
import { attempt, succeeds } from '../../contracts/attempt.ts'

/**
 * Its readers refuse it with any other permissions than it was written with, and no start gets past that. The memory
 * of who signed in is not among it: others may have written there, and a new sign-in replaces it.
 */
const PRIVATE_STATE = ['health-snapshots', 'profile-preferences', 'profile-setup']

/**
 * A data folder that was copied from a stick, a share or a backup has other permissions. What cannot be made private
 * again stays refused. A copy that is read-only is so throughout, and Chromium could not even start in it.
 */
export function makeCopiedDataPrivate(userDataDir: string): void {
  const changeAll = (names: readonly string[], change: Change) => {
    for (const name of names) attempt(() => changeOwn(join(realpathSync(userDataDir), name), change))
  }
  if (!succeeds(() => accessSync(userDataDir, constants.W_OK))) {
    const names = attempt(() => readdirSync(userDataDir)) ?? []
    // The folder itself comes last, so that the next start goes on with what one that was killed has left.
    changeAll([...names, '.'], makeWritable)
  }
  changeAll(PRIVATE_STATE, makePrivate)
}

type Change = (path: string, stats: Stats) => void

/** Leaves alone what a link leads to, and what belongs to somebody else. */
function changeOwn(path: string, change: Change): void {
  const stats = examine(path)
  if (!stats || stats.isSymbolicLink() || stats.uid !== process.getuid?.()) return
  change(path, stats)
  if (stats.isDirectory()) for (const name of readdirSync(path)) changeOwn(join(path, name), change)
}

/** For its owner only. All other permissions still tell who may have written there, and what is a program. */
function makeWritable(path: string, stats: Stats): void {
  const mode = stats.mode | (stats.isDirectory() ? constants.S_IRWXU : constants.S_IWUSR)
  if (mode !== stats.mode) setMode(path, mode)
}

function makePrivate(path: string, stats: Stats): void {
  const mode = stats.isDirectory() ? PRIVATE_DIRECTORY_MODE : PRIVATE_FILE_MODE
  if (!hasMode(stats, mode)) setMode(path, mode)
}
