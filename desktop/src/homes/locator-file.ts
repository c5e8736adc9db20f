// The locator records which Kelmar home the application itself chose. It lies outside every home. Only a
// sign-in, which decides the home without it, gets past a damaged one: guessing could put one person's work
// into another's home.
import { dirname, join } from 'node:path'
import { unlinkSync } from '../base/patient-files.ts'
import {
  ensurePrivateDirectory,
  examine,
  readStateBytes,
  readStateFile,
  type StateFileRules,
} from '../base/state-file.ts'
import { strictStateRules } from '../base/strict-state-rules.ts'
import { hasExactKeys, isWholeNumber } from '../contracts/records.ts'
import { writeAtomically } from '../profiles/state/atomic-write.ts'
import { boundedPath, DesktopDataDirectoryError } from './paths.ts'

/**
 * Applies to reads and also to the check of the old file before a write.
 */
const MAX_STATE_BYTES = 65_536

export const desktopDataDirectoryConstants = Object.freeze({
  stateDirectory: 'data-directory',
  stateFilename: 'state.json',
  stateVersion: 1,
} as const)

/**
 * The complete content of the file: a record with a key more or a key less is refused, so a new
 * field needs a new version.
 */
export interface DesktopDataDirectoryStateV1 {
  readonly version: 1
  readonly activeHome: string
  /**
   * The home in use before the last change of home, or null when none is known.
   */
  readonly previousHome: string | null
  /** Counts the changes, from 1. */
  readonly generation: number
  readonly updatedAt: string
}

/**
 * One error code for each kind of damage to the locator; the detail after the colon tells them
 * apart.
 */
export function invalidState(detail: string): DesktopDataDirectoryError {
  return new DesktopDataDirectoryError('invalid-path', `invalid Desktop data-directory state: ${detail}`)
}

export function desktopDataDirectoryStatePath(userDataDir: string): string {
  const { stateDirectory, stateFilename } = desktopDataDirectoryConstants
  return join(boundedPath(userDataDir, 'Desktop user-data directory'), stateDirectory, stateFilename)
}

/**
 * Reading and writing share these rules, so a file that reads refuse is not silently replaced by a
 * write.
 */
function fileRules(path: string): StateFileRules {
  return strictStateRules(path, MAX_STATE_BYTES, invalidState)
}

/**
 * Undefined means that there is no locator, and callers then use the fallback home. A damaged one
 * throws, so it cannot be mistaken for a missing one.
 */
export function readDesktopDataDirectoryState(userDataDir: string): DesktopDataDirectoryStateV1 | undefined {
  const path = desktopDataDirectoryStatePath(userDataDir)
  const text = readStateFile(path, fileRules(path))
  return text === undefined ? undefined : parseState(text)
}

function parseState(text: string): DesktopDataDirectoryStateV1 {
  let state: unknown
  try {
    state = JSON.parse(text)
  } catch {
    throw invalidState('locator must contain valid JSON')
  }
  // Settles the shape before single fields are used. A generation of 0 is refused, because 0
  // stands for having no locator.
  if (
    !hasExactKeys(state, ['version', 'activeHome', 'previousHome', 'generation', 'updatedAt']) ||
    state.version !== 1 ||
    !isWholeNumber(state.generation, 1) ||
    (state.previousHome !== null && typeof state.previousHome !== 'string')
  ) {
    throw invalidState('locator must contain exactly the supported version-one fields')
  }
  // Both paths come back normalised, so later comparisons don't depend on how they were spelled in
  // the file.
  const activeHome = boundedPath(state.activeHome, 'active Tovu home')
  const previousHome =
    state.previousHome === null ? null : boundedPath(state.previousHome, 'previous Tovu home')
  const { generation, updatedAt } = state
  if (typeof updatedAt !== 'string') throw invalidState('updatedAt must be a string')
  // The text must survive a round trip. `2026-01-01T00:00:00Z` comes back as
  // `2026-01-01T00:00:00.000Z` and is refused; an unparsable date gives null, which equals no
  // string.
  if (new Date(updatedAt).toJSON() !== updatedAt)
    throw invalidState('updatedAt must be a canonical ISO timestamp')
  return { version: 1, activeHome, previousHome, generation, updatedAt }
}

/**
 * Writes the state as given, without checking its fields. Directory and old file are checked
 * first, so a refusal leaves the old locator untouched.
 */
export async function writeDesktopDataDirectoryState(
  userDataDir: string,
  state: DesktopDataDirectoryStateV1,
): Promise<void> {
  const path = desktopDataDirectoryStatePath(userDataDir)
  ensurePrivateDirectory(dirname(path), () => invalidState(`state directory is unsafe: ${dirname(path)}`))
  // The result is ignored and not parsed, so broken JSON alone does not block the write here.
  readStateBytes(path, fileRules(path)) // an unsafe file blocks the write
  await writeAtomically(path, `${JSON.stringify(state, null, 2)}\n`)
}

/** Of a link only the link goes. A folder stays, and the next read refuses it. */
export function discardDesktopDataDirectoryState(userDataDir: string): void {
  const path = desktopDataDirectoryStatePath(userDataDir)
  // `examine` yields undefined for a missing file, which is not `false`, so discarding twice does
  // no harm.
  if (examine(path)?.isDirectory() === false) unlinkSync(path)
}
