import { writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { resolveProfileDir } from '@tarnel-ai/tovu-app-boot'
import { readFileSync, renameSync } from '../../base/patient-files.ts'
import { removeTree } from '../../base/remove-tree.ts'
import { examine } from '../../base/state-file.ts'
import { attempt, succeeds } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { profilesFolderEntries } from './discovery.ts'
import { assertDesktopProfileName, profileError, stagingEntryName } from './profile-name.ts'
import { readDesktopProfileState } from './selection.ts'

export interface DesktopProfileDeletionOptions {
  readonly home: string
  readonly selectionStatePath: string
  /** The profile of the running generation. */
  readonly currentProfileName: string
  readonly clearDisabledState?: () => void | Promise<void>
  readonly clearCheckpoint?: () => void | Promise<void>
}

export function canDeleteDesktopProfile(options: DesktopProfileDeletionOptions, name: string): boolean {
  return succeeds(() => deletionTarget(options, name))
}

/** Completes once the profile is gone, or fails with its folder back in place. */
export async function deleteDesktopProfile(
  options: DesktopProfileDeletionOptions,
  name: string,
): Promise<void> {
  // Nothing locks the selection, which the other process may write, so look once more right before moving.
  const dir = deletionTarget(options, name)
  if (deletionTarget(options, name) !== dir)
    throw desktopError('profile deletion target changed during validation')
  if (!examine(dirname(dir))?.isDirectory())
    throw desktopError('profile directory parent is not a real directory')

  const manifest = attempt(() => readFileSync(join(dir, 'package.json'))) ?? ''
  const staging = join(dirname(dir), stagingEntryName(name, 'deleting'))
  renameSync(dir, staging)
  try {
    await options.clearDisabledState?.()
    await options.clearCheckpoint?.()
    if (!examine(staging)?.isDirectory()) throw desktopError('profile deletion staging entry is unsafe')
    removeTree(staging)
  } catch (cause) {
    // A removal that stopped halfway may have taken it, and without it the profile could not be deleted again.
    attempt(() => writeFileSync(join(staging, 'package.json'), manifest, { flag: 'wx' }))
    attempt(() => renameSync(staging, dir))
    throw cause
  }
}

function deletionTarget(options: DesktopProfileDeletionOptions, name: string): string {
  assertDesktopProfileName(name)
  const inUse = (role: string) => desktopError(`${role} profile ${JSON.stringify(name)} cannot be deleted`)
  if (name === options.currentProfileName) throw inUse('current')
  if (name === readDesktopProfileState(options.selectionStatePath).active) throw inUse('selected')

  // By the listing, not by the path: on macOS and Windows `WORK` would pass the guards above and open `work`.
  const entry = profilesFolderEntries(options.home).find((candidate) => candidate.name === name)
  if (!entry) throw profileError(name, 'does not exist')
  const dir = resolveProfileDir(name, options.home)
  if (!examine(dir)?.isDirectory()) throw profileError(name, 'is not a real directory')
  const manifest = examine(join(dir, 'package.json'))
  if (!manifest) throw profileError(name, 'does not exist')
  if (!manifest.isFile()) throw profileError(name, 'has an unsafe manifest')
  return dir
}
