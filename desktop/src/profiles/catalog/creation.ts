/*
 * Creates profile folders, including the default one. A new profile is built under a staging name
 * beside its destination and renamed into place once complete, so a listing never meets a
 * half-written one. The default profile takes the same path after any folder without a manifest
 * has been moved out of the way.
 */
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import {
  initProfile,
  readProfileManifest,
  resolveProfileDir,
  writeProfileManifest,
} from '@tarnel-ai/tovu-app-boot'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { renameSync } from '../../base/patient-files.ts'
import { removeTree } from '../../base/remove-tree.ts'
import { examine } from '../../base/state-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { webProfileTemplate } from './bundles.ts'
import { type DesktopProfileSummary, existingProfile, hasManifest } from './discovery.ts'
import {
  assertDesktopProfileName,
  DESKTOP_PROFILE_NAME,
  profileError,
  stagingEntryName,
} from './profile-name.ts'

/** Creates the profile without selecting it. It appears whole or not at all, and never replaces anything. */
export function createDesktopWebProfile(home: string, name: string): DesktopProfileSummary {
  assertDesktopProfileName(name)
  const { bundles, patchReload } = webProfileTemplate()
  const dir = resolveProfileDir(name, home)
  // Looks at the entry itself, so even a dangling link counts as taken.
  const assertFree = () => {
    if (examine(dir)) throw profileError(name, 'already exists')
  }
  mkdirSync(dirname(dir), { recursive: true })
  assertFree()

  const staging = join(dirname(dir), stagingEntryName(name, 'creating'))
  try {
    initProfile(staging, bundles, patchReload)
    const manifest = readProfileManifest(DESKTOP_PACKAGE_NAME, staging)
    // `initProfile` ran on the staging folder, so the manifest gets its name from the final
    // profile here.
    writeProfileManifest(staging, { ...manifest, name: `tovu-profile-${name}` })
    // Asked again because the name may have been taken while the staging folder was filled.
    assertFree()
    renameSync(staging, dir)
  } catch (cause) {
    // Wrapped in `attempt` so that a failed cleanup does not hide the first error.
    attempt(() => removeTree(staging))
    throw cause
  }
  return existingProfile(name, home)
}

/** Makes the default profile real. A folder without a manifest in its place is moved aside and kept. */
export function materializeDefaultDesktopProfile(home: string): DesktopProfileSummary {
  const dir = resolveProfileDir(DESKTOP_PROFILE_NAME, home)
  if (hasManifest(dir)) return existingProfile(DESKTOP_PROFILE_NAME, home)
  const incomplete = examine(dir)
  if (!incomplete) return createDesktopWebProfile(home, DESKTOP_PROFILE_NAME)
  if (!incomplete.isDirectory()) throw desktopError('default profile path is not a real directory')

  const aside = join(dirname(dir), stagingEntryName(DESKTOP_PROFILE_NAME, 'incomplete'))
  renameSync(dir, aside)
  try {
    return createDesktopWebProfile(home, DESKTOP_PROFILE_NAME)
  } catch (cause) {
    // Puts the old folder back only if nothing stands at `dir` by now.
    attempt(() => examine(dir) ?? renameSync(aside, dir))
    throw cause
  }
}
