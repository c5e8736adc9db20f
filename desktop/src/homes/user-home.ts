// Every signed-in identity has a Kelmar home of its own, which starts empty: nothing is taken from another.
import { accessSync, constants, mkdirSync, readdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import {
  type DesktopLoginMemory,
  USER_HOMES_ROOT_DIRECTORY,
  validDesktopUserKey,
} from '../account/login-memory.ts'
import { examine, PRIVATE_DIRECTORY_MODE } from '../base/state-file.ts'
import { attempt } from '../contracts/attempt.ts'
import { desktopError } from '../contracts/errors.ts'
import {
  assertHome,
  type DesktopDataDirectoryLocation,
  type DesktopFallbackSource,
  locationOf,
  recordDesktopDataDirectoryLocation,
  recordDesktopUserSwitch,
  resolveDesktopDataDirectory,
  selectDesktopDataDirectory,
} from './data-directory.ts'
import { discardDesktopDataDirectoryState, readDesktopDataDirectoryState } from './locator-file.ts'
import { assertRealDirectory, isSamePath } from './paths.ts'

export interface DesktopUserHomeSelection {
  readonly homeDir: string
  readonly fromLoginMemory: boolean
}

export interface DesktopUserHomeSelectionOptions {
  readonly userHomesRoot?: string
}

function userHome(userKey: string, options: DesktopUserHomeSelectionOptions): string {
  return join(options.userHomesRoot ?? join(homedir(), USER_HOMES_ROOT_DIRECTORY), userKey)
}

/** A damaged locator counts as none here: the identity alone decides the home. */
export function readableLocation(userDataDir: string): DesktopDataDirectoryLocation | undefined {
  const state = attempt(() => readDesktopDataDirectoryState(userDataDir))
  return state && locationOf(state)
}

/** May create the user's home; never writes the locator. */
export function selectDesktopUserHome(
  userDataDir: string,
  fallbackHome: string,
  fallbackSource: DesktopFallbackSource,
  identity: DesktopLoginMemory | undefined,
  options: DesktopUserHomeSelectionOptions = {},
): { selection: DesktopUserHomeSelection; location: DesktopDataDirectoryLocation } {
  const located = readableLocation(userDataDir)
  if (!identity || !validDesktopUserKey(identity.state.userKey)) {
    const location = located ?? resolveDesktopDataDirectory(userDataDir, fallbackHome, fallbackSource)
    return { selection: { homeDir: location.homeDir, fromLoginMemory: false }, location }
  }
  const homeDir =
    located?.homeDir === identity.homeDir ? identity.homeDir : userHome(identity.state.userKey, options)
  if (!attempt(() => examine(homeDir))) mkdirSync(homeDir, { recursive: true, mode: PRIVATE_DIRECTORY_MODE })
  return {
    selection: { homeDir, fromLoginMemory: true },
    location: { previousHome: null, generation: 0, ...located, homeDir, source: 'desktop' },
  }
}

export async function recordDesktopUserHomeSelection(
  userDataDir: string,
  current: DesktopDataDirectoryLocation,
  userKey: string,
  options: DesktopUserHomeSelectionOptions = {},
): Promise<DesktopDataDirectoryLocation> {
  if (!validDesktopUserKey(userKey)) throw desktopError('user key must be a directory-name-safe value')
  const target = userHome(userKey, options)
  if (isSamePath(target, current.homeDir)) return recordDesktopDataDirectoryLocation(userDataDir, current)
  return (await selectDesktopDataDirectory(userDataDir, current, target, { createIfMissing: true })).location
}

/** The folder may link to a disk that is unplugged, and then not even the Recovery Assistant can do anything there. */
function assertProfilesCanBeListed(homeDir: string): void {
  const profiles = join(homeDir, 'profiles')
  if (!examine(profiles)) return
  assertRealDirectory(profiles, "the user's profiles folder", 'source-unavailable', statSync)
  readdirSync(profiles)
}

/**
 * Chooses a signed-in start's home and makes the locator name it. After a sign-out recovery mode follows
 * the locator, so one left at an earlier user's home would roll back or reset the wrong person's data.
 */
export async function enterDesktopUserHome(
  userDataDir: string,
  fallbackHome: string,
  fallbackSource: DesktopFallbackSource,
  identity: DesktopLoginMemory,
): Promise<DesktopDataDirectoryLocation> {
  const { selection, location } = selectDesktopUserHome(userDataDir, fallbackHome, fallbackSource, identity)
  if (!selection.fromLoginMemory) return location
  assertHome(location.homeDir, "the user's Tovu home")
  accessSync(location.homeDir, constants.R_OK | constants.W_OK | constants.X_OK)
  assertProfilesCanBeListed(location.homeDir)
  const located = readableLocation(userDataDir)
  if (!located) {
    discardDesktopDataDirectoryState(userDataDir)
    return recordDesktopUserHomeSelection(userDataDir, location, identity.state.userKey)
  }
  return located.homeDir === location.homeDir
    ? location
    : recordDesktopUserSwitch(userDataDir, located, location.homeDir)
}
