// Which profile the launcher runs. This is the launcher's own state, so it lies outside the Kelmar home.
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readFileSync } from '../../base/patient-files.ts'
import {
  ensurePrivateDirectory,
  examine,
  PRIVATE_DIRECTORY_MODE,
  replaceFile,
} from '../../base/state-file.ts'
import { attemptJson } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import { materializeDefaultDesktopProfile } from './creation.ts'
import { listDesktopProfiles, selectableProfile } from './discovery.ts'
import { DESKTOP_PROFILE_NAME, isDesktopProfileName } from './profile-name.ts'

const MAX_STATE_BYTES = 4096

export interface DesktopProfileStateV2 {
  readonly version: 2
  readonly active: string
}

export interface DesktopProfileStartup {
  readonly profileName: string
  readonly state: DesktopProfileStateV2
  /** The stored selection was unusable, or no profile was left, and the default took its place. */
  readonly recoveredState: boolean
}

export function desktopProfileStatePath(stateFolder: string): string {
  return join(stateFolder, 'profile-selection', 'state.json')
}

/** A missing or unusable file selects the default profile. */
export function readDesktopProfileState(statePath: string): DesktopProfileStateV2 {
  return { version: 2, active: loadSelection(statePath).active }
}

/** Takes effect at the next start. */
export function selectDesktopProfile(statePath: string, home: string, name: string): DesktopProfileStateV2 {
  selectableProfile(home, name)
  const state = { version: 2, active: name } as const
  ensureSelectionFolder(statePath)
  replaceFile(statePath, `${JSON.stringify(state, null, 2)}\n`)
  return state
}

export function ensureSelectionFolder(statePath: string): void {
  const folder = dirname(statePath)
  // A file in the folder's place fails here, with the system's own error.
  mkdirSync(folder, { recursive: true, mode: PRIVATE_DIRECTORY_MODE })
  ensurePrivateDirectory(folder, () =>
    desktopError(`profile selection state directory is not private: ${folder}`),
  )
}

/** Decides the profile of this start. While any profile exists, a selected one that is gone is not replaced. */
export function beginDesktopProfileStartup(statePath: string, home: string): DesktopProfileStartup {
  const stored = loadSelection(statePath)
  const names = listDesktopProfiles(home).map((profile) => profile.name)
  const profileName = names.length === 0 ? DESKTOP_PROFILE_NAME : stored.active
  if (profileName === DESKTOP_PROFILE_NAME && !names.includes(profileName))
    materializeDefaultDesktopProfile(home)
  return {
    profileName,
    state: selectDesktopProfile(statePath, home, profileName),
    recoveredState: stored.recovered || profileName !== stored.active,
  }
}

// Not through `readStateFile`, whose re-check would take the other process's atomic write for tampering.
function loadSelection(statePath: string): { active: string; recovered: boolean } {
  const stats = examine(statePath)
  if (!stats) return { active: DESKTOP_PROFILE_NAME, recovered: false }
  const unusable = stats.isSymbolicLink() || (stats.isFile() && stats.size > MAX_STATE_BYTES)
  const active = unusable ? undefined : parseSelection(readFileSync(statePath, 'utf8'))
  return { active: active ?? DESKTOP_PROFILE_NAME, recovered: active === undefined }
}

function parseSelection(text: string): string | undefined {
  const state = attemptJson(text)
  return isRecord(state) && state.version === 2 && isDesktopProfileName(state.active)
    ? state.active
    : undefined
}
