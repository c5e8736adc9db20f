// Every buffer that held the authority's key, sealed or not, is wiped before it is let go.
import { attempt } from '../../../contracts/attempt.ts'
import type { DesktopLanHttpsPrivateKeyProtector } from '../certificate-types.ts'
import { failingAs, stateError, unavailableError } from './failures.ts'
import { MAX_STATE_BYTES } from './stored-authority.ts'

export function requireProtector(
  protector: DesktopLanHttpsPrivateKeyProtector | undefined,
): Promise<DesktopLanHttpsPrivateKeyProtector> {
  const problem = 'private-key protection is unavailable'
  return failingAs(unavailableError, problem, async () => {
    // A protector may state its availability as a boolean or as a function, synchronous or not. It
    // is called as a method, so it keeps its this; a missing protector yields undefined.
    const available =
      typeof protector?.available === 'function' ? await protector.available() : protector?.available
    // Compared with true itself, so a merely truthy answer such as 1 does not pass.
    if (!protector || available !== true) throw unavailableError(problem)
    return protector
  })
}

/** The key's PEM text, sealed and in base64. */
export function sealKey(protector: DesktopLanHttpsPrivateKeyProtector, key: string): Promise<string> {
  return failingAs(unavailableError, 'CA private key could not be sealed', () =>
    wiping(Buffer.from(key), async (plaintext) =>
      wiping(checked(await protector.seal(plaintext)), (sealed) => {
        // Catches a protector that hands the PEM text back unsealed, since its header line
        // contains these words. The throw still passes through both finally blocks, so both
        // buffers are wiped.
        if (sealed.includes('PRIVATE KEY')) throw new Error('the protector left the key readable')
        return sealed.toString('base64')
      }),
    ),
  )
}

export function openKey(protector: DesktopLanHttpsPrivateKeyProtector, sealedKey: string): Promise<string> {
  return failingAs(unavailableError, 'CA private key could not be opened', () =>
    wiping(Buffer.from(sealedKey, 'base64'), async (sealed) =>
      wiping(checked(await protector.open(sealed)), (plaintext) => {
        // With fatal set, malformed bytes throw; otherwise the decoder would put in replacement
        // characters and yield a damaged key.
        const key = attempt(() => new TextDecoder('utf-8', { fatal: true }).decode(plaintext))
        if (key === undefined) throw stateError('CA private key plaintext is not valid UTF-8')
        return key
      }),
    ),
  )
}

/** A view of the same memory, so that wiping it wipes what the protector returned. */
function checked(bytes: unknown): Buffer {
  if (!(bytes instanceof Uint8Array) || bytes.length === 0 || bytes.length > MAX_STATE_BYTES)
    throw new Error('the protector did not return usable bytes')
  // Offset and length matter because the array may be a slice of a larger buffer.
  // Buffer.from(bytes) would copy, and the wipe would miss the original.
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
}

async function wiping<T>(bytes: Buffer, use: (bytes: Buffer) => T | Promise<T>): Promise<T> {
  try {
    // Without this await, finally would zero the buffer while an asynchronous use was still
    // working on it.
    return await use(bytes)
  } finally {
    bytes.fill(0)
  }
}
