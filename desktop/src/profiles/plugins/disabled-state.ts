// The bundles that the user has switched off, per profile. Only a missing file means that there are none:
// starting with a state that cannot be read would switch a broken bundle back on.
import { dirname, join } from 'node:path'
import { isAbsolutePath } from '../../base/absolute-path.ts'
import { readFileSync } from '../../base/patient-files.ts'
import { ensurePrivateDirectory, examine } from '../../base/state-file.ts'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import { assertDesktopProfileName } from '../catalog/profile-name.ts'
import { whileLocked, writeAtomically } from '../state/atomic-write.ts'
import { isSafePackageList } from './package-names.ts'

const MAX_PROFILES = 64
const MAX_DISABLED_BUNDLES = 512
const MAX_STATE_BYTES = 65_536
const TOO_LARGE = 'plugin-management state is too large'

/** Disabled package names by profile name. */
export type DisabledState = Map<string, Set<string>>

export function desktopPluginStatePath(stateFolder: string): string {
  return join(stateFolder, 'plugin-management', 'state.json')
}

/** All stored names, also those that have left the manifest. */
export function readDesktopDisabledBundles(statePath: string, profileName: string): ReadonlySet<string> {
  return readDisabledState(statePath).get(profileName) ?? new Set()
}

export async function clearDesktopProfilePluginState(statePath: string, profileName: string): Promise<void> {
  assertDesktopProfileName(profileName)
  if (!isAbsolutePath(statePath)) {
    throw desktopError('plugin-management state path must be absolute and contain no NUL')
  }
  await withDisabledStateLock(statePath, async () => {
    const state = readDisabledState(statePath)
    if (state.delete(profileName)) await writeDisabledState(statePath, state)
  })
}

/** The launcher and the Host both write the file, so every change reads and writes it inside this. */
export async function withDisabledStateLock(statePath: string, change: () => Promise<void>): Promise<void> {
  ensurePrivateDirectory(dirname(statePath), folderNotPrivate)
  await whileLocked(statePath, change)
}

// Readers take no lock, so not through `readStateFile`, whose re-check would refuse a concurrent atomic write.
export function readDisabledState(statePath: string): DisabledState {
  const folder = examine(dirname(statePath))
  if (folder && !folder.isDirectory()) throw folderNotPrivate()
  const file = folder && examine(statePath)
  if (!file) return new Map()
  if (!file.isFile()) throw desktopError('plugin-management state must be a regular file')
  if (file.size > MAX_STATE_BYTES) throw desktopError(TOO_LARGE)
  try {
    return parseState(JSON.parse(withinSizeLimit(readFileSync(statePath, 'utf8'))))
  } catch (cause) {
    throw desktopError(`invalid plugin-management state at ${statePath}: ${errorMessage(cause)}`, { cause })
  }
}

/** Writes nothing that the reader would refuse. */
export async function writeDisabledState(statePath: string, state: DisabledState): Promise<void> {
  const profiles = [...state]
    .filter(([, names]) => names.size > 0)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([profileName, names]) => ({ profileName, disabledBundles: [...names].sort() }))
  if (profiles.length > MAX_PROFILES) throw new Error('plugin-management state contains too many profiles')
  if (profiles.some((entry) => entry.disabledBundles.length > MAX_DISABLED_BUNDLES)) {
    throw new Error('plugin-management state contains too many disabled bundles')
  }
  const text = withinSizeLimit(`${JSON.stringify({ version: 1, profiles }, null, 2)}\n`)
  await writeAtomically(statePath, text)
}

function parseState(value: unknown): DisabledState {
  if (!isRecord(value)) throw new Error('state root must be an object')
  if (value.version !== 1 || !Array.isArray(value.profiles))
    throw new Error('state version or profiles list is invalid')
  if (value.profiles.length > MAX_PROFILES) throw new Error('state contains too many profiles')

  const state: DisabledState = new Map()
  for (const entry of value.profiles) {
    if (!isRecord(entry)) throw new Error('profile state must be an object')
    const { profileName, disabledBundles } = entry
    if (typeof profileName !== 'string') throw new Error('profile state name is invalid')
    assertDesktopProfileName(profileName)
    if (state.has(profileName)) throw new Error(`duplicate profile state ${JSON.stringify(profileName)}`)
    if (!isSafePackageList(disabledBundles, MAX_DISABLED_BUNDLES)) {
      throw new Error(`disabledBundles for profile ${JSON.stringify(profileName)} is invalid`)
    }
    state.set(profileName, new Set(disabledBundles))
  }
  return state
}

function withinSizeLimit(text: string): string {
  if (Buffer.byteLength(text) > MAX_STATE_BYTES) throw new Error(TOO_LARGE)
  return text
}

function folderNotPrivate(): Error {
  return desktopError('plugin-management state directory is not private')
}
