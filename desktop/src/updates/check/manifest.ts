import { isRecord } from '../../contracts/records.ts'
import type { DesktopReleaseChannel, InstallerDigests } from '../../contracts/updates.ts'
import { releaseChannelOf } from '../channels.ts'

export interface ReleaseManifest {
  readonly version: string
  readonly sha256?: InstallerDigests
}

/** Nothing for a manifest that is malformed or belongs to another channel. Unknown members are ignored. */
export function parseReleaseManifest(
  value: unknown,
  channel: DesktopReleaseChannel,
): ReleaseManifest | undefined {
  if (!isRecord(value)) return undefined
  const { version, channel: declared = 'stable', sha256 } = value
  if (declared !== channel || typeof version !== 'string' || releaseChannelOf(version) !== channel)
    return undefined
  if (sha256 === undefined) return { version }
  // Overlooking a damaged list would quietly turn the verification off.
  return isDigestList(sha256) ? { version, sha256 } : undefined
}

function isDigestList(value: unknown): value is InstallerDigests {
  const isDigest = (digest: unknown) => typeof digest === 'string' && /^[0-9a-f]{64}$/i.test(digest)
  return isRecord(value) && Object.values(value).every(isDigest)
}
