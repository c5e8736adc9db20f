// Messages here name variables and never their values: they end up in build logs.

export const DEVELOPER_ID_PREFIX = 'Developer ID Application:'
export const P12_DATA_PREFIX = 'data:application/x-pkcs12;base64,'

const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/
const DER_SEQUENCE = 0x30

/** The trimmed value, unless it is blank: build servers define their unused secrets as empty. */
export function presentValue(env: NodeJS.ProcessEnv, name: string): string | undefined {
  return env[name]?.trim() || undefined
}

/** The holder and team, which is how the packager wants an identity named. */
export function withoutDeveloperIdPrefix(identity: string): string {
  return identity.slice(DEVELOPER_ID_PREFIX.length).trim()
}

/** Puts our two release inputs into the packager's terms. The certificate never touches the disk. */
export function adaptMacReleaseEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const certificate = presentValue(env, 'MAC_CERT_P12_BASE64')
  // A shell-style environment file escapes blanks and parentheses.
  const identity = presentValue(env, 'MACOS_SIGN_IDENTITY')?.replace(/\\([ ()])/g, '$1')
  if (!certificate && !identity) return { ...env }

  if (!certificate) throw incomplete('MAC_CERT_P12_BASE64')
  if (!identity) throw incomplete('MACOS_SIGN_IDENTITY')
  if (!presentValue(env, 'CSC_KEY_PASSWORD')) throw incomplete('CSC_KEY_PASSWORD')
  if (!identity.startsWith(DEVELOPER_ID_PREFIX)) {
    throw new Error('MACOS_SIGN_IDENTITY must select a Developer ID Application identity')
  }
  if (presentValue(env, 'CSC_LINK')) {
    throw new Error('Set MAC_CERT_P12_BASE64 or CSC_LINK for macOS signing, not both')
  }
  const packagerIdentity = withoutDeveloperIdPrefix(identity)
  const named = presentValue(env, 'CSC_NAME')
  if (named && named !== identity && named !== packagerIdentity) {
    throw new Error('MACOS_SIGN_IDENTITY and CSC_NAME select different signing identities')
  }

  const { MAC_CERT_P12_BASE64: _certificate, MACOS_SIGN_IDENTITY: _identity, ...others } = env
  return {
    ...others,
    CSC_LINK: P12_DATA_PREFIX + normalizeCertificate(certificate),
    CSC_NAME: packagerIdentity,
  }
}

function normalizeCertificate(certificate: string): string {
  const text = certificate.replace(/\s/g, '')
  if (text.length % 4 !== 0 || !BASE64.test(text)) {
    throw new Error('MAC_CERT_P12_BASE64 must contain a valid Base64-encoded PKCS#12 file')
  }
  if (Buffer.from(text, 'base64')[0] !== DER_SEQUENCE) {
    throw new Error('MAC_CERT_P12_BASE64 must contain a Base64-encoded PKCS#12 file')
  }
  return text
}

function incomplete(name: string): Error {
  return new Error(`Incomplete macOS signing credentials: missing ${name}`)
}
