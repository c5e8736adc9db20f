// Plain JavaScript, because the set-up of a checkout reads these too, on the machine's own Node.

/** @type {readonly string[]} */
export const WINDOWS_SIGNING_KEYS = [
  'CSC_IDENTITY_AUTO_DISCOVERY',
  'CSC_KEY_PASSWORD',
  'CSC_LINK',
  'CSC_NAME',
  'WIN_CSC_KEY_PASSWORD',
  'WIN_CSC_LINK',
]

/** @type {readonly string[]} */
export const RELEASE_VARIABLES = [
  'APPLE_API_ISSUER',
  'APPLE_API_KEY',
  'APPLE_API_KEY_ID',
  'APPLE_APP_SPECIFIC_PASSWORD',
  'APPLE_ID',
  'APPLE_KEYCHAIN',
  'APPLE_KEYCHAIN_PROFILE',
  'APPLE_TEAM_ID',
  'CSC_IDENTITY_AUTO_DISCOVERY',
  'CSC_FOR_PULL_REQUEST',
  'CSC_INSTALLER_KEY_PASSWORD',
  'CSC_INSTALLER_LINK',
  'CSC_KEYCHAIN',
  'CSC_KEY_PASSWORD',
  'CSC_LINK',
  'CSC_NAME',
  'MACOS_SIGN_IDENTITY',
  'MAC_CERT_P12_BASE64',
]
