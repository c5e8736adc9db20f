// Runs in the main process only. Each data folder has one authority, which issues a new leaf at every call.

import { sha256 } from '../../../base/sha256.ts'
import { isCanonicalIpv4 } from '../../../contracts/network-access.ts'
import { whileLocked } from '../../../profiles/state/atomic-write.ts'
import {
  type DesktopLanHttpsCertificate,
  DesktopLanHttpsCertificateError,
  type DesktopLanHttpsPrivateKeyProtector,
} from '../certificate-types.ts'
import { failingAs, stateError, unavailableError } from './failures.ts'
import { generateAuthority, generateLeaf } from './generator.ts'
import { openKey, requireProtector, sealKey } from './sealed-key.ts'
import {
  desktopLanHttpsCertificateStatePath,
  prepareStateDirectory,
  readCaState,
  writeCaState,
} from './stored-authority.ts'
import { type CheckedKeyPair, checkAuthority, checkLeaf, checkStoredAuthority } from './validation.ts'

const MAX_ADDRESSES = 64
const LOCK_WAIT_MS = 10_000
const INVALID_AUTHORITY = 'CA state does not contain a valid matching CA keypair'

/** Rejects only with a `DesktopLanHttpsCertificateError`. */
export async function createLanHttpsCertificate(
  userDataDir: string,
  requestedAddresses: readonly string[],
  offeredProtector?: DesktopLanHttpsPrivateKeyProtector,
): Promise<DesktopLanHttpsCertificate> {
  const statePath = desktopLanHttpsCertificateStatePath(userDataDir)
  // Addresses and protector are checked before the folder is prepared, so a call refused for
  // either one leaves the disk untouched.
  const addresses = checkedAddresses(requestedAddresses)
  const protector = await requireProtector(offeredProtector)
  await prepareStateDirectory(statePath)

  // Reading and creating happen under one lock; otherwise two first calls could each store an
  // authority, and one would issue leaves from a CA that is no longer on disk. Errors already
  // worded inside keep their own code, while others, such as a failed wait for the lock, become
  // state errors.
  const authority = await failingAs(stateError, 'CA state could not be accessed safely', () =>
    whileLocked(statePath, () => loadOrCreateAuthority(statePath, protector), { waitMs: LOCK_WAIT_MS }),
  )
  const leaf = await failingAs(unavailableError, 'server certificate could not be generated', async () =>
    checkLeaf(await generateLeaf(authority, addresses), authority, addresses),
  )
  // The leaf comes first in `cert`, as TLS expects the server's own certificate before its issuer.
  // The fingerprint is taken over the DER bytes, not the PEM text.
  return Object.freeze({
    key: leaf.key,
    cert: leaf.certificate + authority.certificate,
    caCertificate: authority.certificate,
    caFingerprint: sha256(authority.parsed.raw),
    addresses,
  })
}

function checkedAddresses(addresses: readonly string[]): readonly string[] {
  if (addresses.length === 0)
    throw new DesktopLanHttpsCertificateError('no-address', 'LAN HTTPS needs at least one IPv4 address.')
  const invalid = (problem: string) =>
    new DesktopLanHttpsCertificateError('invalid-address', `LAN HTTPS ${problem}`)
  if (addresses.length > MAX_ADDRESSES) throw invalid(`accepts at most ${MAX_ADDRESSES} addresses.`)
  for (const address of addresses) {
    if (!isCanonicalIpv4(address)) throw invalid(`address is not canonical IPv4: ${address}`)
  }
  // The frozen copy keeps the checked list intact if the caller changes its array during the
  // awaits that follow. The leaf and the result both use it.
  return Object.freeze([...addresses])
}

async function loadOrCreateAuthority(
  statePath: string,
  protector: DesktopLanHttpsPrivateKeyProtector,
): Promise<CheckedKeyPair> {
  const stored = readCaState(statePath)
  // Once a state exists, every failure to open or check it rejects and never falls through to
  // generation. A replacement CA would not be trusted by devices that had accepted the old one.
  if (stored) {
    const pair = { certificate: stored.certificate, key: await openKey(protector, stored.sealedPrivateKey) }
    return failingAs(stateError, INVALID_AUTHORITY, () => checkStoredAuthority(pair))
  }

  const generated = await failingAs(unavailableError, 'local CA could not be generated', generateAuthority)
  // Checking and sealing both come before the write, so a pair that fails either step never
  // becomes the stored authority.
  const authority = await failingAs(stateError, INVALID_AUTHORITY, () => checkAuthority(generated))
  const sealedPrivateKey = await sealKey(protector, authority.key)
  await writeCaState(statePath, { version: 1, certificate: authority.certificate, sealedPrivateKey })
  return authority
}
