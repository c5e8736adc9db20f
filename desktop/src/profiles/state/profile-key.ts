import { resolve } from 'node:path'
import { sha256 } from '../../base/sha256.ts'

/** Names a profile's state. Links and letter case are left as they are, so the key never needs the disk. */
export function profileKey(profileDir: string): string {
  return sha256(resolve(profileDir))
}
