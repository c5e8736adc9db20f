// The packager skips signing or notarization, and still succeeds, when credentials are missing.
// This proves beforehand that it can skip neither.
import { spawnSync } from 'node:child_process'
import { runCommand } from '../../command.ts'
import { withoutSigningCredentials } from '../environment.ts'
import {
  adaptMacReleaseEnvironment,
  DEVELOPER_ID_PREFIX,
  presentValue,
  withoutDeveloperIdPrefix,
} from './credentials.ts'

export type SigningCredentialSource = 'keychain' | 'p12'
export type NotarizationCredentialSource = 'apple-id' | 'api-key' | 'keychain-profile'

export interface MacReleasePreflightOptions {
  /** Already adapted to the packager's terms. */
  readonly env: NodeJS.ProcessEnv
  readonly platform: NodeJS.Platform
  /**
   * Called only when CSC_LINK is absent, so a release with a certificate file never queries the
   * keychain.
   */
  readonly listCodeSigningIdentities: () => string
}

export interface MacReleasePreflightResult {
  /**
   * Carries the Developer ID prefix for either signing source, although CSC_NAME must come without
   * it.
   */
  readonly identity: string
  readonly notarization: NotarizationCredentialSource
  readonly signing: SigningCredentialSource
}

/** In the packager's order of precedence, so an incomplete trio fails even when a later route is complete. */
const NOTARIZATION_TRIOS = [
  ['apple-id', ['APPLE_ID', 'APPLE_APP_SPECIFIC_PASSWORD', 'APPLE_TEAM_ID']],
  ['api-key', ['APPLE_API_KEY', 'APPLE_API_KEY_ID', 'APPLE_API_ISSUER']],
] as const

/**
 * Throws at the first thing that would stop a signed release, and otherwise says which identity
 * and routes were found. Signing is settled before notarization, so when both are wrong the
 * signing error is the one reported.
 */
export function assertMacReleaseReady(options: MacReleasePreflightOptions): MacReleasePreflightResult {
  const { env, platform } = options
  if (platform !== 'darwin') throw new Error('The signed macOS release must be built on macOS')
  if (presentValue(env, 'CSC_IDENTITY_AUTO_DISCOVERY') === 'false') {
    throw new Error('CSC_IDENTITY_AUTO_DISCOVERY=false would disable macOS release signing')
  }
  // The packager wants the holder and team alone: Dravel Ltd (TEAM123) passes, while the same text
  // after Developer ID Application: is refused below. adaptMacReleaseEnvironment has already
  // removed the prefix when the name came from MACOS_SIGN_IDENTITY.
  const name = presentValue(env, 'CSC_NAME')
  if (name?.startsWith('Apple Development:')) {
    throw new Error('CSC_NAME must select a Developer ID Application identity for a macOS release')
  }
  if (name?.startsWith(DEVELOPER_ID_PREFIX)) {
    throw new Error('CSC_NAME must omit the Developer ID Application certificate-type prefix')
  }

  // CSC_LINK alone decides the source. A blank one counts as absent, which leads to the keychain.
  const signing = presentValue(env, 'CSC_LINK') ? 'p12' : 'keychain'
  const identity =
    signing === 'p12'
      ? certificateIdentity(env, name)
      : keychainIdentity(options.listCodeSigningIdentities(), name)
  return { identity, notarization: notarizationSource(env), signing }
}

export function describePreflight({ identity, signing, notarization }: MacReleasePreflightResult): string {
  return `macOS release preflight passed: ${identity}; signing via ${signing}; notarization via ${notarization}`
}

/**
 * Returns the raw text for keychainIdentity to parse. The -v flag limits the listing to valid
 * identities, so an expired certificate is not offered.
 */
export function listCodeSigningIdentities(env: NodeJS.ProcessEnv): string {
  const listing = spawnSync('security', ['find-identity', '-v', '-p', 'codesigning'], {
    env,
    encoding: 'utf8',
  })
  if (listing.error) throw listing.error
  if (listing.status !== 0) {
    // The status is null when a signal ended the process, and the signal's name is shown in its
    // place.
    throw new Error(`security find-identity exited with ${listing.status ?? listing.signal}`)
  }
  return listing.stdout
}

function certificateIdentity(env: NodeJS.ProcessEnv, name: string | undefined): string {
  // The password is checked first, so it is the one named when both are missing. Passing the loop
  // also means that name is set for the return below.
  for (const required of ['CSC_KEY_PASSWORD', 'CSC_NAME']) {
    if (presentValue(env, required)) continue
    throw new Error(`${required} is required when CSC_LINK supplies a macOS signing certificate`)
  }
  // Composed from CSC_NAME without opening the certificate, so this is the identity asked for, in
  // the form that the keychain route returns.
  return `${DEVELOPER_ID_PREFIX} ${name}`
}

function keychainIdentity(listing: string, name: string | undefined): string {
  // Identities are the quoted parts of the listing. A line such as 3) EF56 "Developer ID
  // Application: Dravel Ltd (TEAM123)" yields the text between the quotes, and the closing count
  // line yields nothing. With no match at all, the empty list leads to the error below.
  const quoted = listing.match(/"[^"\n]*"/g) ?? []
  const identities = quoted
    .map((text) => text.slice(1, -1))
    .filter((text) => text.startsWith(DEVELOPER_ID_PREFIX))
  if (identities.length === 0) {
    throw new Error(
      'A valid Developer ID Application certificate with its private key is required in the Keychain',
    )
  }
  // Without a name the first Developer ID identity wins. With one, the holder and team must match
  // in full: Dravel Ltd alone does not select Dravel Ltd (TEAM123).
  const chosen = identities.find((identity) => !name || withoutDeveloperIdPrefix(identity) === name)
  if (!chosen) throw new Error(`CSC_NAME does not match a valid Keychain identity: ${name}`)
  return chosen
}

function notarizationSource(env: NodeJS.ProcessEnv): NotarizationCredentialSource {
  const incomplete = (missing: readonly string[]) =>
    new Error(`Incomplete macOS notarization credentials: missing ${missing.join(', ')}`)

  // A wholly absent trio passes on to the next, a complete one is chosen, and a partial one stops
  // the release. With only APPLE_ID set beside a full API key trio, the error names the other two
  // Apple ID variables.
  for (const [source, trio] of NOTARIZATION_TRIOS) {
    const missing = trio.filter((name) => !presentValue(env, name))
    if (missing.length === 0) return source
    if (missing.length < trio.length) throw incomplete(missing)
  }
  if (presentValue(env, 'APPLE_KEYCHAIN_PROFILE')) return 'keychain-profile'
  // A keychain without a profile shows that this route was intended, so the error names the
  // missing profile instead of listing every route.
  if (presentValue(env, 'APPLE_KEYCHAIN')) throw incomplete(['APPLE_KEYCHAIN_PROFILE'])
  throw new Error(
    'macOS notarization credentials are required: set APPLE_KEYCHAIN_PROFILE, the Apple ID trio, or the App Store Connect API key trio',
  )
}

// Run by itself, this makes the same checks as releaseMac does at its start, and builds nothing.
if (import.meta.main) {
  await runCommand(() => {
    const env = adaptMacReleaseEnvironment(process.env)
    const ready = assertMacReleaseReady({
      env,
      platform: process.platform,
      // The security tool needs no credential, so it gets an environment from which they have been
      // removed.
      listCodeSigningIdentities: () => listCodeSigningIdentities(withoutSigningCredentials(env)),
    })
    console.log(describePreflight(ready))
  })
}
