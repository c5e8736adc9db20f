// The policy in the two forms in which the runtime asks: the resolve hook, and CommonJS's filename resolver.
import { createRequire, isBuiltin, type ResolveFnOutput, type ResolveHookSync } from 'node:module'
import { isAbsolute } from 'node:path'
import { pathToFileURL } from 'node:url'
import { DESKTOP_ENTRY_URL } from './installation.ts'
import { registrationForParent } from './parent-lookup.ts'
import { resolveForRegistration } from './policy.ts'
import type {
  FilenameRequest,
  ModuleSource,
  ProcessResolverState,
  ProfileResolverRegistration,
} from './resolver-state.ts'

const installResolver = createRequire(DESKTOP_ENTRY_URL)

export function resolveWithState(
  state: ProcessResolverState,
  ...[specifier, context, nextResolve]: Parameters<ResolveHookSync>
): ResolveFnOutput {
  // Read once: the runtime writes what we pass on back into the context.
  const { parentURL } = context
  if (state.bypassDepth > 0 || isBuiltin(specifier) || !parentURL) return nextResolve(specifier, context)
  const parent = registrationForParent(state, parentURL)
  if (!parent) return nextResolve(specifier, context)

  const { registration } = parent
  return resolveForRegistration(parent, {
    specifier,
    parentUrl: parentURL,
    resolveUnchanged: () => nextResolve(specifier, context),
    resolveFromAnchor(side) {
      // The runtime resolves a `require` from the requesting module, whatever parent it is told.
      if ([...context.conditions].includes('require')) {
        return {
          url: pathToFileURL(requireFrom(state, registration, side, specifier)).href,
          shortCircuit: true,
        }
      }
      const anchor = side === 'profile' ? registration.profileBaseUrl : DESKTOP_ENTRY_URL
      return nextResolve(specifier, { ...context, parentURL: anchor })
    },
  })
}

export function resolveFilenameWithState(
  state: ProcessResolverState,
  receiver: unknown,
  ...request: FilenameRequest
): string {
  const [specifier, parentModule] = request
  const previous = () => state.previousResolveFilename.apply(receiver, request)
  if (state.bypassDepth > 0 || isBuiltin(specifier)) return previous()
  const parentUrl = parentModule?.filename ? pathToFileURL(parentModule.filename).href : undefined
  const parent = parentUrl && registrationForParent(state, parentUrl)
  if (!parent) return bypassing(state, previous)

  const resolved = (path: string) => ({ path, url: isAbsolute(path) ? pathToFileURL(path).href : path })
  return resolveForRegistration(parent, {
    specifier,
    parentUrl,
    resolveUnchanged: () => resolved(bypassing(state, previous)),
    resolveFromAnchor: (side) => resolved(requireFrom(state, parent.registration, side, specifier)),
  }).path
}

function requireFrom(
  state: ProcessResolverState,
  registration: ProfileResolverRegistration,
  side: ModuleSource,
  specifier: string,
): string {
  const resolver = side === 'profile' ? registration.profileResolver : installResolver
  return bypassing(state, () => resolver.resolve(specifier))
}

/** The runtime nests the two interceptors in either order; this keeps one request from being judged twice. */
function bypassing<T>(state: ProcessResolverState, resolve: () => T): T {
  state.bypassDepth++
  try {
    return resolve()
  } finally {
    state.bypassDepth--
  }
}
