// The records behind the resolve hook. Every instance of the hook's modules on a thread shares them, also
// an instance of another release, so a field may be added here but never renamed or given another meaning.
import type { ModuleHooks, ResolveHookSync } from 'node:module'
import type { PackageOverlayCandidate, PackageOverlaySource } from './package-overlay.ts'

/** The side that owns a module. */
export type ModuleSource = PackageOverlaySource

export type FilenameRequest = [
  request: string,
  parent?: { readonly filename?: string | null } | null,
  isMain?: boolean,
  options?: unknown,
]

/** CommonJS's `Module._resolveFilename`. */
export type FilenameResolver = (this: unknown, ...request: FilenameRequest) => string

export interface OlderModuleResolver {
  _resolveFilename: FilenameResolver
}

export interface ProfileResolverRegistration {
  /** The URL of the profile's manifest. */
  readonly profileBaseUrl: string
  readonly profileDirectory: string
  /** Older releases filled this folder, beside the profiles, with links into their installation. */
  readonly sharedFallbackDirectory: string
  /** Every module reached from this profile, by URL. */
  readonly moduleSources: Map<string, ModuleSource>
  canonicalPaths: Map<string, string>
  canonicalModuleKeys: Map<string, string>
  overlayCandidates: Map<string, PackageOverlayCandidate>
  activeSequences: Set<number>
  readonly profileResolver: NodeJS.Require
  references: number
  /** The latest unreleased retain, by which registrations are ranked. */
  sequence: number
}

export interface ProcessResolverState {
  readonly registrations: Map<string, ProfileResolverRegistration>
  readonly hooks: ModuleHooks
  readonly olderModuleResolver: OlderModuleResolver
  readonly previousResolveFilename: FilenameResolver
  readonly overlayResolveFilename: FilenameResolver
  /** Above zero while we resolve something ourselves; both interceptors then stand aside. */
  bypassDepth: number
  nextSequence: number
  resolve: ResolveHookSync
  resolveFilename: FilenameResolver
}
