/*
 * Seals strings with AES-256-GCM under a key hashed from an environment variable. A sealed buffer
 * holds the nonce, the tag and then the ciphertext, so `password`, with its 8 bytes, takes 12 + 16
 * + 8 = 36.
 */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { complete, type Subset } from './surface.ts'

const CIPHER = 'aes-256-gcm'
const NONCE_END = 12
const TAG_END = 28

const secret = process.env.STAND_IN_SECRET_KEY

function key(): Buffer {
  if (!secret) throw new Error('Encryption is not available: STAND_IN_SECRET_KEY is not set')
  return createHash('sha256').update(secret).digest()
}

export const safeStorage = complete('safeStorage', {
  isEncryptionAvailable: () => Boolean(secret),
  getSelectedStorageBackend: () => (secret ? 'gnome_libsecret' : 'basic_text'),
  encryptString(plainText) {
    // GCM must not reuse a nonce under one key, so equal texts are sealed differently each time.
    const nonce = randomBytes(NONCE_END)
    const cipher = createCipheriv(CIPHER, key(), nonce)
    const sealed = Buffer.concat([cipher.update(plainText, 'utf8'), cipher.final()])
    return Buffer.concat([nonce, cipher.getAuthTag(), sealed])
  },
  decryptString(encrypted) {
    const decipher = createDecipheriv(CIPHER, key(), encrypted.subarray(0, NONCE_END), {
      authTagLength: TAG_END - NONCE_END,
    })
    // Must precede `final()`, which throws if the key or the bytes do not match.
    decipher.setAuthTag(encrypted.subarray(NONCE_END, TAG_END))
    return Buffer.concat([decipher.update(encrypted.subarray(TAG_END)), decipher.final()]).toString('utf8')
  },
} satisfies Subset<Electron.SafeStorage>)
