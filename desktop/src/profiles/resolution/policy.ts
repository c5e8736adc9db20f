// Which side answers a request. Both module systems go through here; they differ only in their `ModuleRequest`.
import { join } from 'node:path'
import { INSTALLED_PACKAGES_FOLDER, isArchivePath } from '../../base/application-archive.ts'
import { isLexicallyWithin } from '../../base/containment.ts'
import { errorCode } from '../../contracts/errors.ts'
import { isOneOf } from '../../contracts/records.ts'
import { DESKTOP_PACKAGE_URL } from './installation.ts'
import { canonicalModuleKey, filePathOf, isWithin } from './module-paths.ts'
import {
  type PackageOverlayCandidate,
  PackageOverlayNotFoundError,
  resolveOverlayPackage,
} from './package-overlay.ts'
import type { ParentRegistration } from './parent-lookup.ts'
import type { ModuleSource, ProfileResolverRegistration } from './resolver-state.ts'
import { resolvablePackageName } from './specifiers.ts'

export interface Resolved {
  readonly url: string
}

export interface ModuleRequest<Result extends Resolved> {
  readonly specifier: string
  readonly parentUrl: string
  /** As the runtime would resolve it without us. */
  resolveUnchanged(): Result
  /** As if the profile's manifest, or the installation's entry module, had asked. */
  resolveFromAnchor(side: ModuleSource): Result
}

export function resolveForRegistration<Result extends Resolved>(
  { registration, boundary, source }: ParentRegistration,
  request: ModuleRequest<Result>,
): Result {
  const packageName = resolvablePackageName(request.specifier)
  if (boundary && packageName) return resolvePlugin(registration, packageName, request)
  if (source && packageName) return resolveDependency(registration, source, request)
  const result = request.resolveUnchanged()
  return source && filePathOf(result.url) ? track(registration, result, source) : result
}

function resolvePlugin<Result extends Resolved>(
  registration: ProfileResolverRegistration,
  packageName: string,
  request: ModuleRequest<Result>,
): Result {
  const { source } = selectedOverlayCandidate(registration, packageName)
  const result = request.resolveFromAnchor(source)
  const path = filePathOf(result.url)
  if (source === 'profile' && path && isObsoleteProfileFallbackPath(registration, path)) {
    throw new PackageOverlayNotFoundError(packageName)
  }
  return track(registration, result, source)
}

/** A dependency comes from the module's own surroundings, else from the profile, else from the installation. */
function resolveDependency<Result extends Resolved>(
  registration: ProfileResolverRegistration,
  source: ModuleSource,
  request: ModuleRequest<Result>,
): Result {
  const usable = ({ url }: Result) => {
    const path = filePathOf(url)
    if (!path || !isObsoleteProfileFallbackPath(registration, path)) return true
    return source === 'profile' && canUseProfileSharedDependency(registration, request.parentUrl, path)
  }
  const own = unlessMissing(() => request.resolveUnchanged())
  if (own && (source === 'install' || usable(own))) return track(registration, own, source)
  const fromProfile = unlessMissing(() => request.resolveFromAnchor('profile'))
  if (fromProfile && usable(fromProfile)) return track(registration, fromProfile, 'profile')
  return track(registration, request.resolveFromAnchor('install'), 'install')
}

// A package that is missing is not remembered as such: the market may install it while we run.
function selectedOverlayCandidate(
  registration: ProfileResolverRegistration,
  packageName: string,
): PackageOverlayCandidate {
  const cached = registration.overlayCandidates.get(packageName)
  if (cached) return cached
  const { selected, install } = resolveOverlayPackage(packageName, {
    installPackageUrl: DESKTOP_PACKAGE_URL,
    profilePackageUrl: registration.profileBaseUrl,
  })
  const candidate =
    selected.source === 'profile' && isProfileOwnCopy(registration, selected) ? selected : install
  if (!candidate) throw new PackageOverlayNotFoundError(packageName)
  registration.overlayCandidates.set(packageName, candidate)
  return candidate
}

/** The lookup also finds copies further up the folder tree. Those do not count; a link out of the profile does. */
function isProfileOwnCopy(
  registration: ProfileResolverRegistration,
  { manifestPath }: PackageOverlayCandidate,
): boolean {
  return (
    isLexicallyWithin(join(registration.profileDirectory, INSTALLED_PACKAGES_FOLDER), manifestPath) &&
    !isObsoleteProfileFallbackPath(registration, manifestPath)
  )
}

function isObsoleteProfileFallbackPath(registration: ProfileResolverRegistration, path: string): boolean {
  return isArchivePath(path) || isWithin(registration, registration.sharedFallbackDirectory, path)
}

/** Only a plugin that is linked into the profile from elsewhere may still draw on the shared folder. */
function canUseProfileSharedDependency(
  registration: ProfileResolverRegistration,
  parentUrl: string,
  path: string,
): boolean {
  const parentPath = filePathOf(parentUrl)
  if (!parentPath || isWithin(registration, registration.profileDirectory, parentPath)) return false
  return isWithin(registration, registration.sharedFallbackDirectory, path)
}

function track<Result extends Resolved>(
  registration: ProfileResolverRegistration,
  result: Result,
  source: ModuleSource,
): Result {
  registration.moduleSources.set(result.url, source)
  const path = filePathOf(result.url)
  if (path && !isArchivePath(path))
    registration.moduleSources.set(canonicalModuleKey(registration, result.url), source)
  return result
}

function unlessMissing<Result>(resolve: () => Result): Result | undefined {
  try {
    return resolve()
  } catch (cause) {
    if (isOneOf(['ERR_MODULE_NOT_FOUND', 'MODULE_NOT_FOUND'], errorCode(cause))) return undefined
    throw cause
  }
}
