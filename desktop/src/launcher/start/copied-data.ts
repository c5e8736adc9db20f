import { accessSync, constants, readdirSync, realpathSync } from 'node:fs'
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
  for (const name of isWritable ? PRIVATE_STATE : ['.'])
    attempt(() => makePrivate(join(realpathSync(userDataDir), name)))
}

/** Leaves alone what a link leads to, and what belongs to somebody else. */
function makePrivate(path: string): void {
  const stats = examine(path)
  if (!stats || stats.isSymbolicLink() || stats.uid !== process.getuid?.()) return
  const mode = stats.isDirectory() ? PRIVATE_DIRECTORY_MODE : PRIVATE_FILE_MODE
  if (!hasMode(stats, mode)) setMode(path, mode)
  if (stats.isDirectory()) for (const name of readdirSync(path)) makePrivate(join(path, name))
}
