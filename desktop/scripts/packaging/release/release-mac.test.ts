/*
 * Exercises releaseMac without building, signing or touching a real keychain. Each test gives a
 * set of variables to a helper that replaces the outside steps with recorders, then starts the
 * release and compares the recorded list. That list holds the order of the steps and the
 * environment given to each child, so the tests can check both the sequence and who sees a
 * credential. The refusal cases rely on the same list to show that nothing was built.
 */
import { expect, test } from 'vitest'
import { P12_DATA_PREFIX } from './credentials.ts'
import { type MacReleaseOptions, releaseMac } from './release-mac.ts'

const HOLDER = 'Dravel Ltd (TEAM123)'
const IDENTITY = `Developer ID Application: ${HOLDER}`
/**
 * The wanted identity comes last, behind a development certificate and another Developer ID.
 * Picking it therefore takes both the prefix filter and the name match, and taking the first one
 * gives a different result.
 */
const LISTING = `  1) AB12 "Apple Development: Ann (ANN1)"
  2) CD34 "Developer ID Application: Other (OTHER1)"
  3) EF56 "${IDENTITY}"
     3 valid identities found`

/**
 * What a child other than the packager should receive: the variables that are not credentials.
 */
const ORDINARY = { PATH: '/usr/bin' }
const APPLE_ID = {
  APPLE_ID: 'a@example.com',
  APPLE_APP_SPECIFIC_PASSWORD: 'secret',
  APPLE_TEAM_ID: 'TEAM123',
}
const API_KEY = { APPLE_API_KEY: '/key.p8', APPLE_API_KEY_ID: 'id', APPLE_API_ISSUER: 'issuer' }
/**
 * The line break and blank in the certificate are removed on adaptation, which leaves MIIBAA==.
 * That is eight characters, a multiple of four, and its first byte decodes to 0x30 as the format
 * check requires.
 */
const P12 = { MAC_CERT_P12_BASE64: 'MIIB\n AA==', MACOS_SIGN_IDENTITY: IDENTITY, CSC_KEY_PASSWORD: 'secret' }

/**
 * Nothing runs until start is called, so a test can wrap it in an expectation that it throws.
 * Overrides are spread last and replace a recorder, so a replaced step records nothing.
 */
function release(env: NodeJS.ProcessEnv, overrides: Partial<MacReleaseOptions> = {}) {
  // Each entry is a label, followed by the environment when the step was given one.
  const steps: [string, NodeJS.ProcessEnv?][] = []
  const options: MacReleaseOptions = {
    env: Object.freeze({ ...ORDINARY, ...env }),
    platform: 'darwin',
    desktopRoot: '/repo/desktop',
    outputDir: '/out',
    cleanBuild: () => steps.push(['clean']),
    resetOutput: () => steps.push(['reset']),
    prepareRuntime: () => steps.push(['prepare']),
    log: (line) => steps.push([line]),
    run: (command, args, cwd, childEnv) => steps.push([`${cwd}: ${command} ${args.join(' ')}`, childEnv]),
    listCodeSigningIdentities(listingEnv) {
      steps.push(['list', listingEnv])
      return LISTING
    },
    ...overrides,
  }
  return { steps, start: () => releaseMac(options) }
}

// The Windows password is in lower case on purpose: it must be withheld from the other children
// like the rest, and still reach the packager.
test('shows the credentials of either platform to the packager alone', () => {
  const secrets = { ...APPLE_ID, CSC_NAME: HOLDER, win_csc_key_password: 'secret' }
  const { steps, start } = release(secrets)
  start()
  // Compares the whole list, so an extra, missing or reordered step fails too. The preflight comes
  // before the cleaning, and the verifier comes last.
  expect(steps).toEqual([
    ['list', ORDINARY],
    [`macOS release preflight passed: ${IDENTITY}; signing via keychain; notarization via apple-id`],
    ['clean'],
    ['/repo: npm run check', ORDINARY],
    ['reset'],
    ['prepare'],
    [
      expect.stringMatching(
        /--mac dmg --universal --publish never .*forceCodeSigning=true .*notarize=true .*=\/out$/,
      ),
      { ...ORDINARY, ...secrets, TOVU_PACKAGER_TRAVERSAL_ONLY: '1' },
    ],
    [expect.stringMatching(/^\/repo\/desktop: .*verify-mac-release\.ts \/out$/), ORDINARY],
  ])
})

// The identity arrives with a backslash before each blank and parenthesis, as in Dravel\ Ltd\
// \(TEAM123\), and must come out plain.
test('hands a certificate to the packager in its own terms, without asking the keychain', () => {
  const { steps, start } = release({
    ...P12,
    ...API_KEY,
    MACOS_SIGN_IDENTITY: IDENTITY.replace(/[ ()]/g, '\\$&'),
  })
  start()
  const signing = { CSC_LINK: `${P12_DATA_PREFIX}MIIBAA==`, CSC_NAME: HOLDER, CSC_KEY_PASSWORD: 'secret' }
  // The preflight line comes first: a listing step before it would mean that the keychain had been
  // asked.
  expect(steps[0]).toEqual([
    `macOS release preflight passed: ${IDENTITY}; signing via p12; notarization via api-key`,
  ])
  // Steps without an environment are dropped, which leaves the check, the packager and the
  // verifier in that order. The two input variables must be gone from the packager's environment.
  expect(steps.map(([, env]) => env).filter(Boolean)).toEqual([
    ORDINARY,
    { ...ORDINARY, ...API_KEY, ...signing, TOVU_PACKAGER_TRAVERSAL_ONLY: '1' },
    ORDINARY,
  ])
})

// The blank APPLE_ID would make an incomplete trio if it counted as set, and the empty certificate
// would demand an identity.
test('takes the first Developer ID identity when none is named, and a blank variable as unset', () => {
  const { steps, start } = release({
    APPLE_KEYCHAIN_PROFILE: 'notary',
    APPLE_ID: ' ',
    MAC_CERT_P12_BASE64: '',
  })
  start()
  // Index 1, because the keychain listing is recorded first.
  expect(steps[1]?.[0]).toMatch(/Other \(OTHER1\); signing via keychain; notarization via keychain-profile$/)
})

// Each row holds the variables, a part of the expected message and optional overrides. Signing
// rows need no notarization variables, since signing is checked first. MI=B has a valid length but
// a misplaced equals sign, while AAAA is valid Base64 whose first byte is zero and not 0x30.
test.for<[NodeJS.ProcessEnv, string, Partial<MacReleaseOptions>?]>([
  [{ MAC_CERT_P12_BASE64: 'MIIB' }, 'missing MACOS_SIGN_IDENTITY'],
  [{ MACOS_SIGN_IDENTITY: IDENTITY }, 'missing MAC_CERT_P12_BASE64'],
  [{ ...P12, CSC_KEY_PASSWORD: ' ' }, 'missing CSC_KEY_PASSWORD'],
  [
    { ...P12, MACOS_SIGN_IDENTITY: 'Apple Development: Ann' },
    'MACOS_SIGN_IDENTITY must select a Developer ID',
  ],
  [{ ...P12, CSC_LINK: '/a.p12' }, 'not both'],
  [{ ...P12, CSC_NAME: 'Other' }, 'select different signing identities'],
  [{ ...P12, MAC_CERT_P12_BASE64: 'MI=B' }, 'must contain a valid Base64-encoded'],
  [{ ...P12, MAC_CERT_P12_BASE64: 'AAAA' }, 'must contain a Base64-encoded'],
  [APPLE_ID, 'must be built on macOS', { platform: 'linux' }],
  [{ CSC_IDENTITY_AUTO_DISCOVERY: 'false' }, 'would disable macOS release signing'],
  [{ CSC_NAME: 'Apple Development: Ann' }, 'CSC_NAME must select a Developer ID'],
  [{ CSC_NAME: IDENTITY }, 'CSC_NAME must omit'],
  [{ CSC_LINK: '/a.p12' }, 'CSC_KEY_PASSWORD is required'],
  [{ CSC_LINK: '/a.p12', CSC_KEY_PASSWORD: 'secret' }, 'CSC_NAME is required'],
  [{}, 'is required in the Keychain', { listCodeSigningIdentities: () => '1) AB "Apple Development: Ann"' }],
  [{ CSC_NAME: 'Nobody' }, 'does not match a valid Keychain identity: Nobody'],
  [{ ...API_KEY, APPLE_ID: 'a' }, 'missing APPLE_APP_SPECIFIC_PASSWORD, APPLE_TEAM_ID'],
  [{ APPLE_KEYCHAIN: 'login' }, 'missing APPLE_KEYCHAIN_PROFILE'],
  [{}, 'notarization credentials are required'],
])('refuses %j before anything is built: %s', ([env, message, overrides]) => {
  const { steps, start } = release(env, overrides)
  expect(start).toThrow(message)
  // Asking the keychain is part of the preflight and changes nothing, so it is allowed. Any other
  // step, even the success line, fails the test.
  expect(steps.filter(([step]) => step !== 'list')).toEqual([])
})

test('keeps the previous release when the workspace check fails', () => {
  // The replaced run throws at its first call, which is the workspace check. Cleaning has happened
  // by then, but the reset that would remove the earlier image must not have.
  const { steps, start } = release(APPLE_ID, {
    run() {
      throw new Error('check failed')
    },
  })
  expect(start).toThrow('check failed')
  expect(steps).not.toContainEqual(['reset'])
})
