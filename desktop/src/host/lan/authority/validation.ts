// What is stored or generated is checked by Node's own parser, not by the library that made it.
import { createPrivateKey, X509Certificate } from 'node:crypto'
import { CA_COMMON_NAME, type PemKeyPair, pkcs8 } from './generator.ts'

const SHA256_WITH_RSA = Buffer.from('06092a864886f70d01010b', 'hex')
const SERVER_AUTHENTICATION = '1.3.6.1.5.5.7.3.1'

/** A key pair in canonical PEM form that has passed its checks. */
export interface CheckedKeyPair extends PemKeyPair {
  readonly parsed: X509Certificate
}

export function checkAuthority(pair: PemKeyPair): CheckedKeyPair {
  const checked = checkSignedPair(pair)
  const { ca, subject, issuer, validFrom, validTo } = checked.parsed
  // Comparing the whole subject leaves no room for further name fields, and the issuer must be the
  // same name, as the authority vouches for itself.
  if (!ca || subject !== `CN=${CA_COMMON_NAME}` || issuer !== subject)
    throw new Error('the certificate is not the local authority')
  // Negated as a whole, so an unreadable date fails too: it parses to NaN, and comparisons with
  // NaN are false.
  if (!(Date.parse(validFrom) <= Date.now() && Date.now() < Date.parse(validTo)))
    throw new Error('the authority is outside its validity')
  return checked
}

export function checkStoredAuthority(pair: PemKeyPair): CheckedKeyPair {
  const checked = checkAuthority(pair)
  // The checked pair holds Node's own encoding, so extra text around the PEM block or other line
  // breaks in the stored copy show up as a difference.
  if (checked.certificate !== pair.certificate || checked.key !== pair.key)
    throw new Error('the authority is not in the form in which it was stored')
  return checked
}

export function checkLeaf(
  pair: PemKeyPair,
  authority: CheckedKeyPair,
  addresses: readonly string[],
): CheckedKeyPair {
  const checked = checkSignedPair(pair, authority.parsed)
  const leaf = checked.parsed
  // Node lists the extended key usages under keyUsage, as object identifiers in text form.
  if (leaf.ca || !leaf.keyUsage.includes(SERVER_AUTHENTICATION) || !addresses.every((ip) => leaf.checkIP(ip)))
    throw new Error('the certificate is not a server certificate for these addresses')
  return checked
}

function checkSignedPair(pair: PemKeyPair, issuer?: X509Certificate): CheckedKeyPair {
  const parsed = new X509Certificate(pair.certificate)
  const key = createPrivateKey(pair.key)
  if (key.asymmetricKeyType !== 'rsa' || !parsed.checkPrivateKey(key))
    throw new Error('the key does not belong to the certificate')
  // Without an issuer the certificate must verify against its own public key, which is how
  // checkAuthority tests a self-signed one; checkLeaf passes the authority instead.
  if (!parsed.verify((issuer ?? parsed).publicKey) || !parsed.raw.includes(SHA256_WITH_RSA))
    throw new Error('the certificate does not carry the expected signature')
  return { certificate: parsed.toString(), key: pkcs8(key), parsed }
}
