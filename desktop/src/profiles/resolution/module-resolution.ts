// Lets plugins load by their bare names from the profile or from the installation. One hook serves every
// profile and generation of the thread, and leaves when the last of them is released.
import Module, { createRequire, registerHooks } from 'node:module'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { INSTALLED_PACKAGES_FOLDER } from '../../base/application-archive.ts'
import { desktopError } from '../../contracts/errors.ts'
import { once } from '../../contracts/single-run.ts'
import { retainArchiveModuleResolver } from './archive-module-resolver-state.ts'
import { resolveFilenameWithState, resolveWithState } from './interceptors.ts'
import { canonicalPath } from './module-paths.ts'
import type {
  OlderModuleResolver,
  ProcessResolverState,
  ProfileResolverRegistration,
} from './resolver-state.ts'

// Global, since a Loader reload evaluates this module again and must not add a second hook.
const PROCESS_RESOLVER = Symbol.for('tovu-plugin-desktop.profile-package-resolver.v1')

// Node publishes no types for the replaceable resolver.
declare module 'node:module' {
  namespace Module {
    let _resolveFilename: OlderModuleResolver['_resolveFilename']
  }
}

/** Retains the profile with this manifest URL until the result is called. The latest retain answers the Loader. */
export function installProfilePackageResolver(profileBaseUrl: string): () => void {
  const manifestPath = manifestPathOf(new URL(profileBaseUrl))
  const state = ensureResolverState()
  const registration =
    state.registrations.get(pathToFileURL(manifestPath).href) ?? register(state, manifestPath)
  // Looked up now, so that the generation keeps the folder that a linked profile pointed at when it began.
  canonicalPath(registration, registration.profileDirectory)

  const sequence = ++state.nextSequence
  registration.references++
  registration.activeSequences.add(sequence)
  registration.sequence = sequence
  const releaseMarker = retainArchiveModuleResolver()

  return once(() => {
    releaseMarker()
    registration.references--
    registration.activeSequences.delete(sequence)
    if (registration.references > 0) registration.sequence = Math.max(...registration.activeSequences)
    else state.registrations.delete(registration.profileBaseUrl)
    if (state.registrations.size === 0) uninstall(state)
  })
}

function manifestPathOf(url: URL): string {
  if (url.protocol !== 'file:' || url.search || url.hash) {
    throw desktopError('Profile package resolver requires a plain file URL')
  }
  const path = fileURLToPath(url)
  if (basename(path) !== 'package.json')
    throw desktopError('Profile package resolver requires a package.json anchor')
  return path
}

function register(state: ProcessResolverState, manifestPath: string): ProfileResolverRegistration {
  const profileBaseUrl = pathToFileURL(manifestPath).href
  const profileDirectory = dirname(manifestPath)
  const registration: ProfileResolverRegistration = {
    profileBaseUrl,
    profileDirectory,
    sharedFallbackDirectory: join(dirname(profileDirectory), INSTALLED_PACKAGES_FOLDER),
    moduleSources: new Map(),
    canonicalPaths: new Map(),
    canonicalModuleKeys: new Map(),
    overlayCandidates: new Map(),
    activeSequences: new Set(),
    profileResolver: createRequire(profileBaseUrl),
    references: 0,
    sequence: 0,
  }
  state.registrations.set(profileBaseUrl, registration)
  return registration
}

function storedState(): ProcessResolverState | undefined {
  return Reflect.get(globalThis, PROCESS_RESOLVER)
}

function ensureResolverState(): ProcessResolverState {
  const state = storedState()
  if (!state) return install()
  migrateResolverState(state)
  return Object.assign(
    state,
    implementations(() => state),
  )
}

/** The live interceptors call through these, so a newer instance of this module takes over by replacing them. */
function implementations(
  state: () => ProcessResolverState,
): Pick<ProcessResolverState, 'resolve' | 'resolveFilename'> {
  return {
    resolve: (...request) => resolveWithState(state(), ...request),
    resolveFilename(...request) {
      return resolveFilenameWithState(state(), this, ...request)
    },
  }
}

function install(): ProcessResolverState {
  const state: ProcessResolverState = {
    registrations: new Map(),
    hooks: registerHooks({ resolve: (...request) => state.resolve(...request) }),
    olderModuleResolver: Module,
    previousResolveFilename: Module._resolveFilename,
    overlayResolveFilename(...request) {
      return state.resolveFilename.apply(this, request)
    },
    bypassDepth: 0,
    nextSequence: 0,
    ...implementations(() => state),
  }
  state.olderModuleResolver._resolveFilename = state.overlayResolveFilename
  Reflect.set(globalThis, PROCESS_RESOLVER, state)
  return state
}

/** Forgets what a new generation may find changed, and fills in what an earlier release did not keep. */
function migrateResolverState(state: ProcessResolverState): void {
  if (!Number.isFinite(state.nextSequence)) state.nextSequence = 0
  for (const registration of state.registrations.values()) {
    registration.canonicalPaths = new Map()
    registration.canonicalModuleKeys = new Map()
    registration.overlayCandidates = new Map()
    registration.activeSequences ??= new Set(registration.references > 0 ? [registration.sequence] : [])
    state.nextSequence = Math.max(state.nextSequence, registration.sequence)
  }
}

function uninstall(state: ProcessResolverState): void {
  state.hooks.deregister()
  // A resolver that someone has laid over ours stays; without registrations, ours passes everything on.
  if (state.olderModuleResolver._resolveFilename === state.overlayResolveFilename) {
    state.olderModuleResolver._resolveFilename = state.previousResolveFilename
  }
  if (storedState() === state) Reflect.deleteProperty(globalThis, PROCESS_RESOLVER)
}
