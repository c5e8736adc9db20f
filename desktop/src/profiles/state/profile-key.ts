import { createHash } from 'node:crypto'
import { resolve } from 'node:path'

export function sha256(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}

/** Names a profile's state. Links and letter case are left as they are, so the key never needs the disk. */
export function profileKey(profileDir: string): string {
  return sha256(resolve(profileDir))
}
