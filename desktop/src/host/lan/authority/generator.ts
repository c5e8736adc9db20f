// The X.509 library's dependency injection needs this loaded before it.
import 'reflect-metadata'
import { createPrivateKey, KeyObject } from 'node:crypto'
import * as x509 from '@peculiar/x509'

export const CA_COMMON_NAME = 'Tarnel Kelmar Desktop Local CA'

/** A certificate and its private key, as PEM text. */
export interface PemKeyPair {
  readonly certificate: string
  /**
   * Unencrypted PKCS#8, so the authority's key has to be sealed before it goes to disk.
   */
  readonly key: string
}

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
const SIGNATURE = { name: 'RSASSA-PKCS1-v1_5', hash: 'SHA-256' }
/**
 * The exponent bytes are big-endian: 1, 0, 1 is 65537.
 */
const RSA_2048 = { ...SIGNATURE, modulusLength: 2048, publicExponent: new Uint8Array([1, 0, 1]) }
/**
 * A verifier must reject a certificate with a critical extension that it does not understand,
 * instead of ignoring the limit it sets.
 */
const CRITICAL = true

/**
 * The path length of 0 lets this CA sign leaves but no further CA. The key pair is extractable
 * because the private key leaves as PEM.
 */
export async function generateAuthority(): Promise<PemKeyPair> {
  const keys = await crypto.subtle.generateKey(RSA_2048, true, ['sign', 'verify'])
  const certificate = await x509.X509CertificateGenerator.createSelfSigned({
    name: [{ CN: [CA_COMMON_NAME] }],
    keys,
    signingAlgorithm: SIGNATURE,
    ...validity(DAY_MS, 3650),
    extensions: [
      new x509.BasicConstraintsExtension(true, 0, CRITICAL),
      new x509.KeyUsagesExtension(x509.KeyUsageFlags.keyCertSign | x509.KeyUsageFlags.cRLSign, CRITICAL),
      await x509.SubjectKeyIdentifierExtension.create(keys.publicKey),
    ],
  })
  return { certificate: certificate.toString('pem'), key: pkcs8(KeyObject.from(keys.privateKey)) }
}

/**
 * Makes a new key pair at each call and signs it with the authority's key. The issuer name is
 * copied from the CA certificate, since a verifier links the two by it. Only the first address
 * becomes the common name; the alternative names carry them all. The caller must pass at least one
 * address.
 */
export async function generateLeaf(authority: PemKeyPair, addresses: readonly string[]): Promise<PemKeyPair> {
  const issuer = new x509.X509Certificate(authority.certificate)
  // Web Crypto imports PKCS#8 as DER, so the PEM key is converted first. The imported copy can
  // sign but cannot be exported.
  const issuerKey = createPrivateKey(authority.key).export({ type: 'pkcs8', format: 'der' })
  const keys = await crypto.subtle.generateKey(RSA_2048, true, ['sign', 'verify'])
  const usages = x509.KeyUsageFlags.digitalSignature | x509.KeyUsageFlags.keyEncipherment
  const certificate = await x509.X509CertificateGenerator.create({
    subject: [{ CN: addresses.slice(0, 1) }],
    issuer: issuer.subjectName,
    publicKey: keys.publicKey,
    signingKey: await crypto.subtle.importKey('pkcs8', issuerKey, SIGNATURE, false, ['sign']),
    signingAlgorithm: SIGNATURE,
    ...validity(5 * MINUTE_MS, 30),
    extensions: [
      new x509.BasicConstraintsExtension(false, undefined, CRITICAL),
      new x509.KeyUsagesExtension(usages, CRITICAL),
      new x509.ExtendedKeyUsageExtension([x509.ExtendedKeyUsage.serverAuth], CRITICAL),
      new x509.SubjectAlternativeNameExtension(
        addresses.map((value) => ({ type: 'ip', value }) as const),
        CRITICAL,
      ),
      // Every installation's authority has the same name; this tells a browser which one signed.
      await x509.AuthorityKeyIdentifierExtension.create(issuer.publicKey),
    ],
  })
  return { certificate: certificate.toString('pem'), key: pkcs8(KeyObject.from(keys.privateKey)) }
}

export function pkcs8(key: KeyObject): string {
  return key.export({ type: 'pkcs8', format: 'pem' }).toString()
}

/** Starts in the past, for the sake of devices whose clock is behind. */
function validity(backdatedMs: number, days: number): { notBefore: Date; notAfter: Date } {
  // The days count from the backdated start: a leaf with 5 minutes and 30 days expires 29 days, 23
  // hours and 55 minutes from now.
  const start = Date.now() - backdatedMs
  return { notBefore: new Date(start), notAfter: new Date(start + days * DAY_MS) }
}
