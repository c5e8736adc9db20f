import { createHash } from 'node:crypto'

/** As 64 lower-case hexadecimal digits. A text counts as its UTF-8 bytes. */
export function sha256(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}
