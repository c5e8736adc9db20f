// Signing and notarization credentials reach the packager of a signed release, and no other process.
import { removeVariables } from '../../src/base/script-mode.ts'
import { RELEASE_VARIABLES, WINDOWS_SIGNING_KEYS } from './credential-names.js'

/** The patched packager then walks this package's own dependencies, never the graph of the whole workspace. */
export function packagerEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return { ...environment, TOVU_PACKAGER_TRAVERSAL_ONLY: '1' }
}

export function withoutWindowsSigningSecrets(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const copy = { ...environment }
  removeVariables(copy, WINDOWS_SIGNING_KEYS)
  return copy
}

export function withoutMacReleaseSecrets(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(environment).filter(([name]) => !RELEASE_VARIABLES.includes(name)))
}

/** Both platforms' credentials go, since one build machine may hold both. */
export function withoutSigningCredentials(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return withoutWindowsSigningSecrets(withoutMacReleaseSecrets(environment))
}

/** The packager's environment in every unsigned build: no credentials, and no search for an identity. */
export function unsignedDirectoryBuildEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return packagerEnvironment({
    ...withoutSigningCredentials(environment),
    CSC_IDENTITY_AUTO_DISCOVERY: 'false',
  })
}
