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
  const isWritable = succeeds(() => accessSync(userDataDir, constants.W_OK))
  if (!isWritable) attempt(() => changeOwn(realpathSync(userDataDir), makeWritable))
  for (const name of PRIVATE_STATE)
    attempt(() => changeOwn(join(realpathSync(userDataDir), name), makePrivate))
}

/** Leaves alone what a link leads to, and what belongs to somebody else. */
function changeOwn(path: string, change: (path: string, stats: Stats) => void): void {
  const stats = examine(path)
  if (!stats || stats.isSymbolicLink() || stats.uid !== process.getuid?.()) return
  change(path, stats)
  if (stats.isDirectory()) for (const name of readdirSync(path)) changeOwn(join(path, name), change)
}

/** For its owner only. All other permissions still tell who may have written there, and what is a program. */
function makeWritable(path: string, { mode }: Stats): void {
  if (!(mode & constants.S_IWUSR)) setMode(path, mode | constants.S_IWUSR)
}

function makePrivate(path: string, stats: Stats): void {
  const mode = stats.isDirectory() ? PRIVATE_DIRECTORY_MODE : PRIVATE_FILE_MODE
  if (!hasMode(stats, mode)) setMode(path, mode)
}
