import { type Dirent, existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { readProfileManifest, resolveProfileDir } from '@tarnel-ai/tovu-app-boot'
import { DESKTOP_PACKAGE_NAME, DESKTOP_PACKAGE_NAMES } from '../../base/identity.ts'
import { errorCode, errorMessage } from '../../contracts/errors.ts'
import { BASE_BUNDLE, declaredBundles, MALFORMED_BUNDLE_LIST, WEB_APP_BUNDLE } from './bundles.ts'
import {
  assertDesktopProfileName,
  DESKTOP_PROFILE_NAME,
  isDesktopProfileName,
  profileError,
} from './profile-name.ts'

export interface DesktopProfileSummary {
  readonly name: string
  readonly dir: string
  readonly exists: boolean
  /** As the manifest lists them, repeats included. */
  readonly bundles: readonly string[]
  /** Whether the desktop shell can be laid over the profile. */
  readonly webCapable: boolean
  /** What is wrong with the manifest. A profile with a problem cannot be selected. */
  readonly problem?: string
}

/** `desktop` first, then by name. Changes nothing, and one bad profile never fails the listing. */
export function listDesktopProfiles(home: string): DesktopProfileSummary[] {
  const names = profilesFolderEntries(home)
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .map((entry) => entry.name)
    .filter((name) => isDesktopProfileName(name) && hasManifest(resolveProfileDir(name, home)))
  const isDefault = (name: string) => Number(name === DESKTOP_PROFILE_NAME)
  return names
    .sort()
    .sort((a, b) => isDefault(b) - isDefault(a))
    .map((name) => existingProfile(name, home))
}

export function profilesFolderEntries(home: string): Dirent[] {
  try {
    return readdirSync(join(home, 'profiles'), { withFileTypes: true })
  } catch (cause) {
    if (errorCode(cause) === 'ENOENT') return []
    throw cause
  }
}

export function hasManifest(profileDir: string): boolean {
  return existsSync(join(profileDir, 'package.json'))
}

export function existingProfile(name: string, home: string): DesktopProfileSummary {
  const dir = resolveProfileDir(name, home)
  const unusable = (problem: string, bundles: string[] = []) => ({
    name,
    dir,
    exists: true,
    bundles,
    webCapable: false,
    problem,
  })

  let bundles: string[] | undefined
  try {
    bundles = declaredBundles(readProfileManifest(DESKTOP_PACKAGE_NAME, dir))
  } catch (cause) {
    return unusable(errorMessage(cause))
  }
  if (!bundles) return unusable(MALFORMED_BUNDLE_LIST)
  // Whatever the default profile lists, composition repairs it first.
  if (name === DESKTOP_PROFILE_NAME) return { name, dir, exists: true, bundles, webCapable: true }

  const owned = bundles.find((bundle) => DESKTOP_PACKAGE_NAMES.has(bundle))
  if (owned)
    return unusable(`${owned} is launcher-owned and must not appear in tovu.profile.bundles`, bundles)
  const base = bundles.indexOf(BASE_BUNDLE)
  return { name, dir, exists: true, bundles, webCapable: base >= 0 && base < bundles.indexOf(WEB_APP_BUNDLE) }
}

export function isSelectableProfile(profile: DesktopProfileSummary): boolean {
  return profile.webCapable && profile.problem === undefined
}

/** The profile's summary, or a failure that says why the launcher cannot run it. */
export function selectableProfile(home: string, name: string): DesktopProfileSummary {
  assertDesktopProfileName(name)
  const profile = listDesktopProfiles(home).find((candidate) => candidate.name === name)
  if (!profile) throw profileError(name, 'does not exist')
  if (profile.problem !== undefined) throw profileError(name, `cannot be selected: ${profile.problem}`)
  if (!profile.webCapable)
    throw profileError(name, `must directly include ${BASE_BUNDLE} before ${WEB_APP_BUNDLE}`)
  return profile
}
