import { isArchivePath } from '../../base/application-archive.ts'
import { canonicalModuleKey, canonicalPath, filePathOf, isAtTopOf } from './module-paths.ts'
import type { ModuleSource, ProcessResolverState, ProfileResolverRegistration } from './resolver-state.ts'

/** The Loader imports plugins from here when it has no resolver of its own, on behalf of the active profile. */
const LOADER_ENTRY_URL = import.meta.resolve('@tarnel-ai/korvel-plugin-loader')

export interface ParentRegistration {
  readonly registration: ProfileResolverRegistration
  /** The parent is the Loader or a file of the profile folder itself, so its bare imports name plugins. */
  readonly boundary: boolean
  /** The Loader belongs to neither side. */
  readonly source?: ModuleSource
}

type UrlIn = (registration: ProfileResolverRegistration) => string

/** The registered profile, if any, that the requests of a module belong to. */
export function registrationForParent(
  state: ProcessResolverState,
  parentUrl: string,
): ParentRegistration | undefined {
  const newestFirst = [...state.registrations.values()].sort((a, b) => b.sequence - a.sequence)
  if (parentUrl === LOADER_ENTRY_URL)
    return newestFirst[0] && { registration: newestFirst[0], boundary: true }

  const exact = state.registrations.get(parentUrl)
  if (exact) return { registration: exact, boundary: true, source: 'profile' }

  const asWritten = match(
    newestFirst,
    () => parentUrl,
    ({ profileDirectory }) => profileDirectory,
  )
  // A module of the installation that no plugin has reached never gains access to a profile's packages.
  if (asWritten || isArchivePath(filePathOf(parentUrl) ?? '')) return asWritten

  // A linked development profile shows up under its real path.
  const keys = new Map<ProfileResolverRegistration, string>()
  const keyIn: UrlIn = (registration) => {
    const key = keys.get(registration) ?? canonicalModuleKey(registration, parentUrl)
    keys.set(registration, key)
    return key
  }
  return match(newestFirst, keyIn, (registration) =>
    canonicalPath(registration, registration.profileDirectory),
  )
}

function match(
  registrations: readonly ProfileResolverRegistration[],
  parentUrlIn: UrlIn,
  folderOf: (registration: ProfileResolverRegistration) => string,
): ParentRegistration | undefined {
  for (const registration of registrations) {
    const path = filePathOf(parentUrlIn(registration))
    if (path && isAtTopOf(folderOf(registration), path))
      return { registration, boundary: true, source: 'profile' }
  }
  for (const registration of registrations) {
    const source = registration.moduleSources.get(parentUrlIn(registration))
    if (source) return { registration, boundary: false, source }
  }
  return undefined
}
