import { parseSemVer } from '../base/semver.ts'
import type { DesktopReleaseChannel } from '../contracts/updates.ts'

export const DESKTOP_RELEASE_CHANNEL_HEADER = 'X-TOVU-Desktop-Channel'

/** "2.1.0" is stable and "2.1.0-beta.3" is beta. Other prereleases, and a leading `v`, belong nowhere. */
export function releaseChannelOf(version: string): DesktopReleaseChannel | undefined {
  const parsed = parseSemVer(version)
  if (parsed?.version !== version) return undefined
  if (parsed.prerelease.length === 0) return 'stable'
  return /^beta\.\d+$/.test(parsed.prerelease.join('.')) ? 'beta' : undefined
}

export function isSupportedVersion(value: unknown): value is string {
  return typeof value === 'string' && releaseChannelOf(value) !== undefined
}
