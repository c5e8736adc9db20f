// The settings document is shared by all profiles of a home, so the choices that belong to one profile
// are stored apart and mirrored into the document at every start.
import type { DesktopSettings } from '../../contracts/desktop-settings.ts'
import { desktopError } from '../../contracts/errors.ts'
import { type DesktopMarketProvider, isDesktopMarketProviderName } from '../../contracts/market.ts'
import { DESKTOP_NETWORK_EXPOSURES, desktopBrowserAccessAvailable } from '../../contracts/network-access.ts'
import {
  DESKTOP_NOTIFICATION_SWITCHES,
  type DesktopNotificationSettings,
  isDesktopNotificationSettings,
  notificationSettingsFrom,
} from '../../contracts/notification-settings.ts'
import { DESKTOP_SHELL_MODES } from '../../contracts/presentation.ts'
import { hasExactKeys, isOneOf } from '../../contracts/records.ts'
import { PROFILE_STATE_LAYOUT, ProfileStateFile } from './profile-state-file.ts'
import { parseRecordedAt } from './timestamp.ts'

/**
 * The fields an update must have. Stored state adds its own three around them, so a field added
 * here becomes mandatory in existing files too, unless it is listed as optional.
 */
const PREFERENCE_KEYS = ['mode', 'openBrowser', 'networkExposure', 'notifications', 'market']
const STATE_KEYS = ['version', 'profileHash', ...PREFERENCE_KEYS, 'recordedAt']
/** Missing from files written before the bridge could be switched on. */
const OPTIONAL_KEYS = ['frEnabled']

export const desktopProfilePreferencesConstants = Object.freeze({
  version: 1,
  rootDirectory: 'profile-preferences',
  ...PROFILE_STATE_LAYOUT,
})

/** The part of the desktop settings that follows the profile. The rest belongs to the device. */
export type DesktopProfileSettings = Pick<DesktopSettings, 'mode' | 'openBrowser' | 'networkExposure'>

export interface DesktopProfilePreferences extends DesktopProfileSettings {
  readonly notifications: DesktopNotificationSettings
  /** The opt-in to the Ferrow bridge; absent means off. */
  readonly frEnabled?: boolean
  readonly market: DesktopMarketProvider
}

/**
 * Required, because parsing fills in a missing frEnabled: readers of stored state never meet an
 * absent one.
 */
export interface DesktopProfilePreferencesStateV1 extends Required<DesktopProfilePreferences> {
  readonly version: 1
  readonly profileHash: string
  readonly recordedAt: string
}

/**
 * Updates and stored state share the same field checks; these two builders let the message tell
 * which of them was at fault.
 */
const invalidState = (problem: string) =>
  desktopError(`invalid Desktop Profile preferences state: ${problem}`)
const invalidUpdate = (problem: string) =>
  desktopError(`invalid Desktop Profile preferences update: ${problem}`)

const file = new ProfileStateFile({
  rootDirectory: desktopProfilePreferencesConstants.rootDirectory,
  label: 'Profile preferences',
  noun: 'state',
  invalid: invalidState,
  parse: parseState,
})

/** Validates nothing, and carries no other field over, so stored state can be turned back into an update. */
export function desktopProfilePreferencesFromSettings(
  { mode, openBrowser, networkExposure }: DesktopProfileSettings,
  notifications: DesktopNotificationSettings,
  market: DesktopMarketProvider,
  frEnabled = false,
): DesktopProfilePreferences {
  // A frozen copy, so that later changes to the caller's object cannot reach preferences that are
  // already queued or held as current.
  const switches = Object.freeze({ ...notifications })
  return Object.freeze({ mode, openBrowser, networkExposure, notifications: switches, frEnabled, market })
}

export function desktopProfilePreferencesProfileHash(profileDir: string): string {
  return file.hash(profileDir)
}

export function desktopProfilePreferencesStatePath(userDataDir: string, profileDir: string): string {
  return file.path(userDataDir, profileDir)
}

export function readDesktopProfilePreferences(
  userDataDir: string,
  profileDir: string,
): DesktopProfilePreferencesStateV1 | undefined {
  return file.read(userDataDir, profileDir)
}

/**
 * The default time is taken when the function is called, not when the file is written.
 */
export function writeDesktopProfilePreferences(
  userDataDir: string,
  profileDir: string,
  value: DesktopProfilePreferences,
  recordedAt = new Date().toISOString(),
): Promise<DesktopProfilePreferencesStateV1> {
  return file.write(userDataDir, profileDir, (profileHash) => {
    // Must come before parsing, which picks out the known fields and would silently drop an extra
    // one such as port.
    if (!hasExactKeys(value, PREFERENCE_KEYS, OPTIONAL_KEYS))
      throw invalidUpdate('preferences must contain exactly the supported fields')
    return {
      version: 1,
      profileHash,
      ...parsePreferences(value, invalidUpdate),
      recordedAt: parseRecordedAt(recordedAt, invalidUpdate),
    }
  })
}

/**
 * Being async turns whatever the synchronous clear throws into a rejection, as callers of the
 * write already expect.
 */
export async function clearDesktopProfilePreferences(userDataDir: string, profileDir: string): Promise<void> {
  file.clear(userDataDir, profileDir)
}

/**
 * Accepts a value only if it has exactly the known fields, the supported version and the hash of
 * the profile being asked for, then rebuilds it as a new frozen object.
 */
function parseState(value: unknown, profileHash: string): DesktopProfilePreferencesStateV1 {
  if (!hasExactKeys(value, STATE_KEYS, OPTIONAL_KEYS))
    throw invalidState('state must contain exactly the version-one fields')
  if (value.version !== 1) throw invalidState('state has an unsupported version')
  // A file copied from another profile's place carries that profile's hash and is refused here.
  if (value.profileHash !== profileHash) throw invalidState('state Profile identity does not match its path')
  return Object.freeze({
    version: 1,
    profileHash,
    ...parsePreferences(value, invalidState),
    recordedAt: parseRecordedAt(value.recordedAt, invalidState),
  })
}

/**
 * Checks types first, then the rules between fields, and throws the first problem through the
 * given builder. The default covers only a missing frEnabled: undefined becomes false, while null
 * stays null and is refused.
 */
function parsePreferences(
  { mode, openBrowser, networkExposure, notifications, frEnabled = false, market }: Record<string, unknown>,
  invalid: (problem: string) => Error,
): Required<DesktopProfilePreferences> {
  if (typeof frEnabled !== 'boolean') throw invalid('frEnabled must be a boolean')
  if (!isOneOf(DESKTOP_SHELL_MODES, mode)) throw invalid('mode must be compatibility, extended, or advanced')
  if (typeof openBrowser !== 'boolean') throw invalid('openBrowser must be a boolean')
  if (!isOneOf(DESKTOP_NETWORK_EXPOSURES, networkExposure))
    throw invalid('networkExposure must be loopback or lan')
  // The mode has been narrowed to a known one above, which this question relies on.
  if (openBrowser && !desktopBrowserAccessAvailable(mode))
    throw invalid('openBrowser requires compatibility mode')
  // Together with the check before it, lan implies a mode that offers browser access. Advanced
  // with lan fails either way: with openBrowser true at the previous check, with false at this
  // one.
  if (networkExposure === 'lan' && !openBrowser) throw invalid('LAN exposure requires openBrowser')
  // Comes before the check of the values, so a missing or extra switch gets a message of its own.
  if (!hasExactKeys(notifications, DESKTOP_NOTIFICATION_SWITCHES))
    throw invalid('notifications must contain exactly the five supported boolean fields')
  if (!isDesktopNotificationSettings(notifications)) throw invalid('notification values must be booleans')
  // Names of earlier providers pass as well, so older files stay readable; the result below says
  // disabled for each of them.
  if (!isDesktopMarketProviderName(market)) throw invalid('market must be disabled')
  // Rebuilds the switches as a new object instead of passing the parsed one on.
  const switches = notificationSettingsFrom((name) => notifications[name])
  return { mode, openBrowser, networkExposure, notifications: switches, frEnabled, market: 'disabled' }
}
