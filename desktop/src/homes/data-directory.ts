// Choosing a home never copies, moves or deletes anything: it only changes what the next start uses.
import { chmodSync, lstatSync, mkdirSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isUserHomePath } from '../account/login-memory.ts'
import { examine, PRIVATE_DIRECTORY_MODE } from '../base/state-file.ts'
import { listDesktopProfiles } from '../profiles/catalog/discovery.ts'
import {
  type DesktopDataDirectoryStateV1,
  invalidState,
  readDesktopDataDirectoryState,
  writeDesktopDataDirectoryState,
} from './locator-file.ts'
import {
  assertRealDirectory,
  boundedPath,
  containsPath,
  DesktopDataDirectoryError,
  isFilesystemRoot,
  isSamePath,
} from './paths.ts'

/**
 * `desktop` means that the locator decided the home; the other two say where the fallback came
 * from.
 */
export type DesktopDataDirectorySource = 'default' | 'environment' | 'desktop'
export type DesktopFallbackSource = Exclude<DesktopDataDirectorySource, 'desktop'>

export interface DesktopDataDirectoryLocation {
  readonly homeDir: string
  readonly previousHome: string | null
  /** The locator's change counter; 0 while there is no locator. */
  readonly generation: number
  readonly source: DesktopDataDirectorySource
}

export interface DesktopDataDirectoryTarget {
  readonly targetHome: string
  readonly kind: 'empty' | 'existing'
}

export interface DesktopDataDirectorySelectionOptions {
  /**
   * Looked at before the work starts and again before the target is inspected; the write itself
   * does not watch it.
   */
  readonly signal?: AbortSignal
  /**
   * Milliseconds since the epoch, used for the locator's `updatedAt`. Defaults to the system
   * clock.
   */
  readonly now?: () => number
  /**
   * Without it, a target that does not exist is refused as `target-unavailable`.
   */
  readonly createIfMissing?: boolean
}

export interface DesktopDataDirectorySelectionResult {
  readonly location: DesktopDataDirectoryLocation
  readonly target: DesktopDataDirectoryTarget
}

/**
 * Takes a state that has already been validated or just built, and checks nothing itself.
 */
export function locationOf(state: DesktopDataDirectoryStateV1): DesktopDataDirectoryLocation {
  return {
    homeDir: state.activeHome,
    previousHome: state.previousHome,
    generation: state.generation,
    source: 'desktop',
  }
}

/** The locator, when there is one, overrides both `TOVU_HOME` and the default home. */
export function resolveDesktopDataDirectory(
  userDataDir: string,
  fallbackHome: string,
  fallbackSource: DesktopFallbackSource,
): DesktopDataDirectoryLocation {
  const state = readDesktopDataDirectoryState(userDataDir)
  // Generation 0 stands for "no locator", so the first recorded change becomes 1. The fallback is
  // checked for its form here, not for its existence.
  if (!state) {
    return {
      homeDir: boundedPath(fallbackHome, 'fallback Tovu home'),
      previousHome: null,
      generation: 0,
      source: fallbackSource,
    }
  }
  // A missing home throws here. Using the fallback instead would start the application on other
  // data without a word.
  assertHome(state.activeHome, 'configured Tovu home')
  return locationOf(state)
}

/**
 * Changes nothing on disk. The checks run from the path alone to the folder's content: separate
 * from the current home, a real directory, then either empty or holding a `profiles` folder with
 * at least one web-capable profile. Anything else is `target-invalid`, so a folder with unrelated
 * files is not adopted as a home.
 */
export function inspectDesktopDataDirectoryTarget(
  currentHome: string,
  targetDirectory: string,
  signal?: AbortSignal,
  platform: string = process.platform,
): DesktopDataDirectoryTarget {
  signal?.throwIfAborted()
  const targetHome = separateTarget(currentHome, targetDirectory, platform)
  assertRealDirectory(targetHome, 'target Tovu home', 'target-unavailable')
  if (readdirSync(targetHome).length === 0) return { targetHome, kind: 'empty' }
  // `profiles` is examined first, so profiles are listed only when that folder is there.
  if (examine(join(targetHome, 'profiles'))?.isDirectory() && usableProfileNames(targetHome).length > 0) {
    return { targetHome, kind: 'existing' }
  }
  throw new DesktopDataDirectoryError(
    'target-invalid',
    'a non-empty target must be an existing Tovu data directory with a Desktop-compatible Profile',
  )
}

/** In catalog order, which puts `desktop` first. */
export function usableProfileNames(homeDir: string): string[] {
  return listDesktopProfiles(homeDir).flatMap((profile) => (profile.webCapable ? profile.name : []))
}

/**
 * `current` is the view the caller made its choice from, and it must still match the locator. On
 * success the old home becomes `previousHome` and the generation goes up by one. Each refusal
 * comes before the write, so the locator then stays as it was.
 */
export async function selectDesktopDataDirectory(
  userDataDir: string,
  current: DesktopDataDirectoryLocation,
  targetDirectory: string,
  { signal, now, createIfMissing }: DesktopDataDirectorySelectionOptions = {},
): Promise<DesktopDataDirectorySelectionResult> {
  signal?.throwIfAborted()
  assertStillCurrent(userDataDir, current) // before creating anything
  // Separation is checked before the folder is made; otherwise a conflicting target could leave a
  // new folder inside the current home.
  if (createIfMissing) createMissing(separateTarget(current.homeDir, targetDirectory))
  const target = inspectDesktopDataDirectoryTarget(current.homeDir, targetDirectory, signal)
  // Another process may have changed the locator while the target was created and inspected, so
  // the view is compared once more just before writing.
  assertStillCurrent(userDataDir, current)
  return { location: await advance(userDataDir, current, target.targetHome, current.homeDir, now), target }
}

/** Records the current home itself as the chosen one. */
export async function recordDesktopDataDirectoryLocation(
  userDataDir: string,
  current: DesktopDataDirectoryLocation,
): Promise<DesktopDataDirectoryLocation> {
  // `previousHome` is carried over, since the home itself does not change, but the generation
  // still rises. A view or terminal that holds the old number therefore counts as outdated
  // afterwards.
  assertStillCurrent(userDataDir, current)
  return advance(
    userDataDir,
    current,
    existingHome(current.homeDir, 'current Tovu home'),
    current.previousHome,
  )
}

/** The identity decides this home, and the file may lag behind the caller, so nothing is checked for staleness. */
export async function recordDesktopUserSwitch(
  userDataDir: string,
  current: DesktopDataDirectoryLocation,
  homeDir: string,
): Promise<DesktopDataDirectoryLocation> {
  // The home being entered must exist. The one being left is checked for its form alone, so a
  // switch still works when the old home has gone.
  const activeHome = existingHome(homeDir, 'switched Tovu home')
  return advance(userDataDir, current, activeHome, boundedPath(current.homeDir, 'current Tovu home'))
}

/** For a terminal command that must not act on a home other than the one it was opened for. */
export function assertDesktopDataDirectoryCommandGeneration(
  userDataDir: string,
  expectedHome: string,
  expectedGeneration: number,
): void {
  // Rejects NaN, fractions and negative numbers as invalid state, apart from the `busy` error that
  // a well-formed but outdated generation gets.
  if (!Number.isSafeInteger(expectedGeneration) || expectedGeneration < 0)
    throw invalidState('managed terminal generation is invalid')
  if (locatorStillSays(userDataDir, expectedHome, expectedGeneration)) return
  throw new DesktopDataDirectoryError(
    'busy',
    'this managed terminal belongs to an older Tovu data directory; reopen it from Tovu Desktop',
  )
}

/**
 * Generation and path must both match. With no locator there is no recorded home to compare, so
 * generation 0 is accepted whatever `homeDir` says. A damaged locator throws from the read instead
 * of answering false.
 */
function locatorStillSays(userDataDir: string, homeDir: string, generation: number): boolean {
  const state = readDesktopDataDirectoryState(userDataDir)
  return state ? state.generation === generation && isSamePath(state.activeHome, homeDir) : generation === 0
}

function assertStillCurrent(userDataDir: string, current: DesktopDataDirectoryLocation): void {
  if (locatorStillSays(userDataDir, current.homeDir, current.generation)) return
  throw new DesktopDataDirectoryError(
    'busy',
    'the active Tovu data directory changed while Recovery Assistant was open',
  )
}

/**
 * Containment is tested both ways: with `/a/home` as the current home, `/a/home/new`, `/a` and
 * `/a/home` itself are all refused, while `/a/other` passes. Returns the normalised target, which
 * later steps should use in place of the raw input.
 */
function separateTarget(currentHome: string, targetDirectory: string, platform?: string): string {
  const source = boundedPath(currentHome, 'current Tovu home')
  const target = boundedPath(targetDirectory, 'target Tovu home')
  if (
    isFilesystemRoot(target) ||
    containsPath(source, target, platform) ||
    containsPath(target, source, platform)
  ) {
    throw new DesktopDataDirectoryError(
      'path-conflict',
      'the new data directory must be separate from the current data directory and filesystem root',
    )
  }
  return target
}

/** An account's home has a fixed path, so a link is the only way to keep it on another disk. */
export function assertHome(home: string, label: string): void {
  // `statSync` follows a link and `lstatSync` does not, so a linked folder passes for an account's
  // home and fails for any other.
  assertRealDirectory(home, label, 'source-unavailable', isUserHomePath(home) ? statSync : lstatSync)
}

function existingHome(homeDir: string, label: string): string {
  const home = boundedPath(homeDir, label)
  assertHome(home, label)
  return home
}

/**
 * Leaves an existing entry of whatever type for the inspection to judge. The `mkdirSync` is not
 * recursive, so the parent must already exist.
 */
function createMissing(directory: string): void {
  if (examine(directory)) return
  mkdirSync(directory, { mode: PRIVATE_DIRECTORY_MODE })
  // The umask can take bits away from the mode given to `mkdirSync`; this sets it exactly.
  chmodSync(directory, PRIVATE_DIRECTORY_MODE)
}

/**
 * The common last step of a selection, a recording and a user switch. It checks neither paths nor
 * staleness, so callers must do that first.
 */
async function advance(
  userDataDir: string,
  current: DesktopDataDirectoryLocation,
  activeHome: string,
  previousHome: string | null,
  now = Date.now,
): Promise<DesktopDataDirectoryLocation> {
  const generation = current.generation + 1
  // Past the safe integer range two successive counts could compare equal, and a stale view would
  // then look current.
  if (!Number.isSafeInteger(generation)) throw invalidState('locator generation overflowed')
  const state = {
    version: 1,
    activeHome,
    previousHome,
    generation,
    updatedAt: new Date(now()).toISOString(),
  } as const
  // The location is returned once the write has succeeded; if it fails, the caller gets the error
  // and no new location.
  await writeDesktopDataDirectoryState(userDataDir, state)
  return locationOf(state)
}
