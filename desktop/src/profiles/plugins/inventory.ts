// The profile's direct bundles, from its manifest alone. No bundle is resolved or read, so this still works
// when one of them is what keeps the profile from starting.
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { resolveProfileDir } from '@tarnel-ai/tovu-app-boot'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { readStateBytes } from '../../base/state-file.ts'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import { assertDesktopProfileName } from '../catalog/profile-name.ts'
import { readDesktopDisabledBundles } from './disabled-state.ts'
import { desktopPluginBundleMutable, isBundleDisabled, isSafePackageList } from './package-names.ts'

const MAX_MANIFEST_BYTES = 1024 * 1024
/**
 * Applies to the bundle list and to the dependency list separately; exactly 1024 names still pass.
 */
const MAX_DIRECT_BUNDLES = 1024

export interface DesktopPluginStateBootstrap {
  readonly profileName: string
  readonly homeDir: string
  readonly statePath: string
}

export interface DesktopProfileManifestBundle {
  readonly packageName: string
  readonly status: 'active' | 'disabled'
  readonly mutable: boolean
  /** Mutable and a direct dependency, which the framework command can take out of the profile. */
  readonly uninstallable: boolean
}

/**
 * Runs before the name or either path is used to reach a file.
 */
export function assertStateBootstrap(bootstrap: DesktopPluginStateBootstrap): void {
  assertDesktopProfileName(bootstrap.profileName)
  assertAbsolutePath(bootstrap.homeDir, 'desktop plugins Kelmar home', desktopError)
  assertAbsolutePath(bootstrap.statePath, 'desktop plugins state path', desktopError)
}

/** Each bundle once, in the manifest's order. */
export function readDesktopProfileBundleInventory(
  bootstrap: DesktopPluginStateBootstrap,
): DesktopProfileManifestBundle[] {
  assertStateBootstrap(bootstrap)
  const { bundles, dependencies } = parseManifest(
    readManifest(resolveProfileDir(bootstrap.profileName, bootstrap.homeDir)),
  )
  // An unreadable state throws here, so the caller gets no inventory instead of one that shows
  // every bundle as active.
  const disabled = readDesktopDisabledBundles(bootstrap.statePath, bootstrap.profileName)
  // A Set keeps the place of the first occurrence: notes, maps, notes becomes notes, maps.
  return [...new Set(bundles)].map((packageName) => {
    const mutable = desktopPluginBundleMutable(packageName)
    // An immutable bundle is listed as active even when the state names it. A mutable one that is
    // missing from the dependencies can be switched off but not uninstalled.
    return {
      packageName,
      status: isBundleDisabled(packageName, disabled) ? 'disabled' : 'active',
      mutable,
      uninstallable: mutable && dependencies.includes(packageName),
    }
  })
}

function readManifest(profileDir: string): unknown {
  // lstat does not follow links, so a link to a directory is refused too. A missing folder throws
  // the file system's own error.
  if (!lstatSync(profileDir).isDirectory())
    throw desktopError('active profile directory must be a real directory')
  const path = join(profileDir, 'package.json')
  // Unlike a state file, a manifest that is missing is a failure.
  lstatSync(path)
  const bytes = readStateBytes(path, {
    maxBytes: MAX_MANIFEST_BYTES,
    // Every fault other than the size is reported as a wrong file type.
    refuse: (fault) => manifestError(fault === 'too-large' ? 'is too large' : 'must be a regular file'),
  })
  try {
    // With fatal set, bytes that are not UTF-8 throw instead of turning into replacement
    // characters. The decoder also drops a leading byte order mark, which JSON.parse would reject.
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch (cause) {
    throw desktopError(`invalid active profile manifest: ${errorMessage(cause)}`, { cause })
  }
}

/**
 * Walks from the root to tovu.profile.bundles. Each level may be absent, which ends in an empty
 * list, but a level of the wrong type is an error.
 */
function parseManifest(manifest: unknown): { bundles: string[]; dependencies: string[] } {
  if (!isRecord(manifest)) throw manifestError('must hold a JSON object')
  // Only the names are used; the version ranges are not looked at.
  const dependencies = Object.keys(optionalObject(manifest.dependencies, 'dependencies'))
  if (!isSafePackageList(dependencies, MAX_DIRECT_BUNDLES)) throw manifestError('dependencies are invalid')
  const { profile } = optionalObject(manifest.tovu, 'tovu field')
  // The default replaces undefined only, so a bundles value of null reaches the check below and is
  // refused.
  const { bundles = [] } = optionalObject(profile, 'tovu.profile field')
  if (!isSafePackageList(bundles, MAX_DIRECT_BUNDLES)) throw manifestError('tovu.profile.bundles is invalid')
  return { bundles, dependencies }
}

/**
 * Absent and null differ here: undefined counts as an empty object, while null is refused.
 */
function optionalObject(value: unknown, label: string): Record<string, unknown> {
  if (value === undefined) return {}
  if (!isRecord(value)) throw manifestError(`${label} must be an object`)
  return value
}

function manifestError(complaint: string): Error {
  return desktopError(`active profile manifest ${complaint}`)
}
