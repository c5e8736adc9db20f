/*
 * Runs the certificate code against real temporary folders, with a test protector in place of the
 * platform's key protection. The first test follows a successful issue from the stored authority
 * to a check by OpenSSL. The others make one condition fail at a time and look at both the error
 * and the folder, because a refusal must leave no new state and must not alter what is stored.
 */
import { execFileSync } from 'node:child_process'
import { X509Certificate } from 'node:crypto'
import { chmodSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { permissions, temporaryFolder } from '../../../../testing/files.ts'
import { testKeyProtector as protector } from '../../../../testing/key-protector.ts'
import { requireProgram } from '../../../../testing/programs.ts'
import { hostCertificatePreparer } from '../prepare-certificate.ts'
import { createLanHttpsCertificate } from './certificate.ts'

const ADDRESSES = ['192.168.50.7', '10.8.0.2']

// The last test moves the clock, and a mocked date would otherwise leak into later tests.
afterEach(() => void vi.useRealTimers())

it('keeps one sealed authority, and issues a new leaf that OpenSSL accepts for just its addresses', async (context) => {
  const folder = temporaryFolder()
  // Both calls find an empty folder and compete to create the authority. The lock lets one create
  // it and the other load it, hence the equal CA certificates and different leaf keys.
  const [first, second] = await Promise.all([
    createLanHttpsCertificate(folder, ADDRESSES, protector),
    createLanHttpsCertificate(folder, ['10.0.0.1'], protector),
  ])
  expect(second.caCertificate).toBe(first.caCertificate)
  expect(second.key).not.toBe(first.key)
  expect(first.caFingerprint).toBe(
    new X509Certificate(first.caCertificate).fingerprint256.replaceAll(':', '').toLowerCase(),
  )
  expect(new X509Certificate(first.cert).subjectAltName).toBe('IP Address:192.168.50.7, IP Address:10.8.0.2')

  const state = join(folder, 'lan-https', 'ca.json')
  // A lock or temporary file left behind would show up in this listing.
  expect(readdirSync(join(state, '..'))).toEqual(['ca.json'])
  expect([permissions(join(state, '..')), permissions(state)]).toEqual([0o700, 0o600])
  // A PEM private key has `KEY` in its header line, so finding that text in the decoded bytes
  // would mean the key was stored unsealed.
  expect(
    Buffer.from(JSON.parse(readFileSync(state, 'utf8')).sealedPrivateKey, 'base64').includes('KEY'),
  ).toBe(false)

  const cwd = temporaryFolder({ 'ca.pem': first.caCertificate, 'leaf.pem': first.cert })
  // Verifies for the second address, which is in the alternative names but not in the common name,
  // so success depends on the extension.
  const verify = 'verify -x509_strict -purpose sslserver -verify_ip 10.8.0.2 -CAfile ca.pem leaf.pem'.split(
    ' ',
  )
  expect(execFileSync(requireProgram('openssl', context), verify, { cwd, encoding: 'utf8' })).toBe(
    'leaf.pem: OK\n',
  )
})

it.for([
  { code: 'no-address', addresses: [], offered: protector },
  { code: 'invalid-address', addresses: ['127.00.0.1'], offered: protector },
  { code: 'invalid-address', addresses: Array<string>(65).fill('10.0.0.1'), offered: protector },
  { code: 'certificate-unavailable', addresses: ADDRESSES, offered: undefined },
  {
    code: 'certificate-unavailable',
    addresses: ADDRESSES,
    offered: { ...protector, available: async () => false },
  },
])('refuses with $code before it creates anything', async ({ code, addresses, offered }) => {
  const folder = temporaryFolder()
  await expect(createLanHttpsCertificate(folder, addresses, offered)).rejects.toMatchObject({ code })
  expect(readdirSync(folder)).toEqual([])
})

it('stores no key that the protector leaves readable, and tells the Host only a code', async () => {
  const userDataDir = temporaryFolder()
  const logger = { error: vi.fn() }
  const transparent = () => ({
    ...protector,
    // Looks like sealed output because of its prefix, yet still contains the plain key bytes.
    seal: (bytes: Uint8Array) => Buffer.concat([Buffer.from('v1'), bytes]),
  })
  const prepare = hostCertificatePreparer({
    userDataDir,
    addresses: ADDRESSES,
    protector: transparent,
    logger,
  })

  expect(await prepare()).toEqual({ failureCode: 'certificate-unavailable' })
  expect(logger.error).toHaveBeenCalledWith(expect.stringContaining('CA private key could not be sealed.'))
  // The folder exists because it is prepared before the key is generated, but sealing comes before
  // writing, so no state file follows.
  expect(readdirSync(join(userDataDir, 'lan-https'))).toEqual([])
})

it('writes nothing through a linked state folder', async () => {
  const folder = temporaryFolder()
  mkdirSync(join(folder, 'elsewhere'), { mode: 0o700 })
  symlinkSync('elsewhere', join(folder, 'lan-https'))
  await expect(createLanHttpsCertificate(folder, ADDRESSES, protector)).rejects.toThrow(
    'must be an ordinary directory',
  )
  expect(readdirSync(join(folder, 'elsewhere'))).toEqual([])
})

it('refuses a stored authority that is damaged, exposed or expired, and never replaces it', async () => {
  const folder = temporaryFolder()
  await createLanHttpsCertificate(folder, ADDRESSES, protector)
  const path = join(folder, 'lan-https', 'ca.json')
  const good = JSON.parse(readFileSync(path, 'utf8'))
  // Strings are written as they stand, so that text which is not JSON can be tested too. The last
  // check proves that the refused file was neither repaired nor replaced.
  const expectRefusal = async (state: unknown, problem: string) => {
    const text = typeof state === 'string' ? state : JSON.stringify(state)
    writeFileSync(path, text)
    const failure = { code: 'certificate-state', message: expect.stringContaining(problem) }
    await expect(createLanHttpsCertificate(folder, ADDRESSES, protector)).rejects.toMatchObject(failure)
    expect(readFileSync(path, 'utf8')).toBe(text)
  }

  await expectRefusal('{', 'valid JSON')
  await expectRefusal({ ...good, extra: 1 }, 'unexpected fields')
  await expectRefusal({ ...good, version: 2 }, 'unsupported version')
  // Node's base64 decoder skips a trailing newline, so the key would still decode; only a check of
  // the exact text can refuse it.
  await expectRefusal({ ...good, sealedPrivateKey: `${good.sealedPrivateKey}\n` }, 'canonical base64')
  await expectRefusal(
    { ...good, certificate: good.certificate.replaceAll('\n', '\r\n') },
    'valid matching CA keypair',
  )
  // The authority's 3650 days began one day before its creation, so it ends after 3649 days and
  // this jump lands a day past that.
  vi.setSystemTime(Date.now() + 3650 * 24 * 3_600_000)
  await expectRefusal(good, 'valid matching CA keypair')
  // Rewriting an existing file keeps its mode, so 644 survives the helper's write. The clock is
  // still ahead, so the expected message also shows that permissions are checked before expiry.
  chmodSync(path, 0o644)
  await expectRefusal(good, 'permissions must be 600')
})
