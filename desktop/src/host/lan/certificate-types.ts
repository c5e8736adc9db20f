/** The material for one listener. The authority's own key never leaves the main process. */
export interface DesktopLanHttpsCertificate {
  readonly key: string
  /** The leaf, followed by the authority. */
  readonly cert: string
  readonly caCertificate: string
  /** SHA-256, in lower-case hexadecimal. */
  readonly caFingerprint: string
  readonly addresses: readonly string[]
}

/** A record and not a failure, because only a failure's text would cross the control channel. */
export type DesktopLanHttpsCertificateResult =
  | { readonly certificate: DesktopLanHttpsCertificate }
  | { readonly failureCode: string }

/** Conceals the authority's key on disk. */
export interface DesktopLanHttpsPrivateKeyProtector {
  readonly available: boolean | (() => boolean | Promise<boolean>)
  seal(plaintext: Uint8Array): Uint8Array | Promise<Uint8Array>
  open(sealed: Uint8Array): Uint8Array | Promise<Uint8Array>
}

export type DesktopLanHttpsCertificateErrorCode =
  | 'no-address'
  | 'invalid-address'
  | 'certificate-unavailable'
  | 'certificate-state'

export class DesktopLanHttpsCertificateError extends Error {
  override readonly name = 'DesktopLanHttpsCertificateError'
  readonly code: DesktopLanHttpsCertificateErrorCode

  constructor(code: DesktopLanHttpsCertificateErrorCode, message: string, cause?: unknown) {
    super(`tovu-plugin-desktop: ${message}`, cause === undefined ? undefined : { cause })
    this.code = code
  }
}
