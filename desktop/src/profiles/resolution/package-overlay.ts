// Which copy of a package is used: the installation's, unless the profile's is strictly newer.
import { statSync } from 'node:fs'
import { findPackageJSON } from 'node:module'
import { dirname } from 'node:path'
import isNewer from 'semver/functions/gt.js'
import parseVersion from 'semver/functions/parse.js'
import { readJsonFile } from '../../base/json-file.ts'
import { isCanonicalSemVer } from '../../base/semver.ts'
import { desktopError, errorCode, errorMessage } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import { packageNameFromSpecifier } from './specifiers.ts'

/**
 * A manifest of exactly this size still passes; one byte more is refused.
 */
export const MAX_MANIFEST_BYTES = 1024 * 1024
/**
 * A longer version does not fail the package; it only counts as not comparable.
 */
const MAX_VERSION_LENGTH = 128

export type PackageOverlaySource = 'install' | 'profile'

export interface PackageOverlayCandidate {
  readonly packageName: string
  readonly packageDir: string
  readonly manifestPath: string
  /** Present only when it can be compared. */
  readonly version?: string
  readonly source: PackageOverlaySource
}

/**
 * `selected` is the same object as `install` or `profile`. A damaged profile copy that the
 * installation covered for is left out, so a missing `profile` does not prove that the profile has
 * none.
 */
export interface PackageOverlaySelection {
  readonly packageName: string
  readonly selected: PackageOverlayCandidate
  readonly install?: PackageOverlayCandidate
  readonly profile?: PackageOverlayCandidate
}

/**
 * Starting points for the lookup: a package is searched for as if the module at that URL had
 * imported it.
 */
export interface PackageOverlayOptions {
  readonly installPackageUrl: string
  readonly profilePackageUrl: string
}

export class PackageOverlayNotFoundError extends Error {
  override readonly name = 'PackageOverlayNotFoundError'
  readonly packageName: string

  constructor(packageName: string) {
    super(
      `tovu-plugin-desktop: cannot resolve package ${JSON.stringify(packageName)} from the Desktop installation or active Profile`,
    )
    this.packageName = packageName
  }
}

export function resolveOverlayPackage(
  packageName: string,
  options: PackageOverlayOptions,
): PackageOverlaySelection {
  const selection = findOverlayPackage(packageName, options)
  if (!selection) throw new PackageOverlayNotFoundError(packageName)
  return selection
}

/** Nothing when neither side has the package. */
export function findOverlayPackage(
  packageName: string,
  options: PackageOverlayOptions,
): PackageOverlaySelection | undefined {
  // `plugin/subpath` yields `plugin`, and `./plugin` or `node:fs` yields nothing. None equals its
  // input, so all are refused before any lookup.
  if (packageNameFromSpecifier(packageName) !== packageName) {
    throw desktopError('package overlay requires one exact npm package name')
  }
  // Stays outside the `try` below: a damaged installed copy is an error even when the profile has
  // a good one.
  const install = readCandidate(packageName, options.installPackageUrl, 'install')
  let profile: PackageOverlayCandidate | undefined
  try {
    profile = readCandidate(packageName, options.profilePackageUrl, 'profile')
  } catch (cause) {
    // A damaged copy in the profile must not take a shipped package down with it.
    if (!install) throw cause
  }
  // Both versions must be comparable. With 1.9.9 installed and 2.0.0 in the profile, the profile
  // wins; 1.0.0+desktop against 1.0.0+profile is a tie, which leaves the installed copy in place.
  const profileIsNewer = install?.version && profile?.version && isNewer(profile.version, install.version)
  const selected = profileIsNewer ? profile : (install ?? profile)
  return selected && { packageName, selected, ...(install && { install }), ...(profile && { profile }) }
}

/**
 * Returns undefined only when the package is not found. An oversized, unreadable or misnamed
 * manifest throws, and the caller decides whether that is fatal.
 */
function readCandidate(
  packageName: string,
  anchorUrl: string,
  source: PackageOverlaySource,
): PackageOverlayCandidate | undefined {
  const manifestPath = locateManifest(packageName, anchorUrl)
  if (!manifestPath) return undefined
  // Adds the side and the package name to a failed stat or parse, and keeps the original error as
  // `cause`.
  const reading = <T>(step: () => T): T => {
    try {
      return step()
    } catch (cause) {
      throw desktopError(
        `cannot read ${source} package manifest for ${packageName}: ${errorMessage(cause)}`,
        { cause },
      )
    }
  }
  // The size is checked before reading, so that an oversized file is not loaded just to be
  // refused.
  if (reading(() => statSync(manifestPath).size) > MAX_MANIFEST_BYTES) {
    throw desktopError(`${source} package manifest is too large for ${packageName}`)
  }
  const manifest = reading(() => readJsonFile(manifestPath))
  // The lookup goes by folder name, so a folder that holds a package of another name is only
  // noticed here.
  if (!isRecord(manifest) || manifest.name !== packageName) {
    throw desktopError(`${source} package identity is invalid for ${packageName}`)
  }
  const { version } = manifest
  // An incomparable version is dropped, not refused: the copy can still be selected, but never for
  // being newer.
  return {
    packageName,
    packageDir: dirname(manifestPath),
    manifestPath,
    ...(isComparable(version) && { version }),
    source,
  }
}

function locateManifest(packageName: string, anchorUrl: string): string | undefined {
  try {
    // Finds the manifest even when the package's `exports` does not list it.
    return findPackageJSON(packageName, anchorUrl)
  } catch (cause) {
    if (errorCode(cause) === 'ERR_MODULE_NOT_FOUND') return undefined
    throw cause
  }
}

// The comparer alone would take `v1.0.0`; our own parser alone would take numbers too large to compare.
function isComparable(version: unknown): version is string {
  if (typeof version !== 'string' || version.length > MAX_VERSION_LENGTH) return false
  return isCanonicalSemVer(version) && parseVersion(version) !== null
}
