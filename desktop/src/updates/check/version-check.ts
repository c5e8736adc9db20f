/*
 * Asks the release endpoint which version a channel offers and compares it with the running one.
 * The running version must first fit its own channel; only then does the request go out, with
 * headers that carry the version, the channel and the installation ID. The answer is read under a
 * byte limit and parsed for the requested channel. A refusal, a network error and an unusable
 * answer all end as undefined, so a caller cannot tell them apart.
 */
import { compareSemVerVersions } from '../../base/semver.ts'
import type {
  DesktopInstallationId,
  DesktopReleaseChannel,
  UpdateCheckResult,
  UpdateRequest,
} from '../../contracts/updates.ts'
import { readCappedJson } from '../capped-json.ts'
import { DESKTOP_RELEASE_CHANNEL_HEADER, isSupportedVersion, releaseChannelOf } from '../channels.ts'
import { assertDesktopInstallationId, DESKTOP_INSTALLATION_ID_HEADER } from '../installation-id.ts'
import { desktopReleaseEndpoint, isSecureReleaseUrl } from '../release-source.ts'
import { parseReleaseManifest, type ReleaseManifest } from './manifest.ts'

export const DESKTOP_CURRENT_VERSION_HEADER = 'X-TOVU-Desktop-Version'
export const MAX_VERSION_RESPONSE_BYTES = 4096

export interface UpdateCheckOptions {
  readonly currentVersion: string
  /** The channel that the manifest must belong to. */
  readonly channel: DesktopReleaseChannel
  /** The installed application's, when a beta build looks at the stable channel. */
  readonly currentChannel?: DesktopReleaseChannel
  /** Any other version counts as an update, an older one too. */
  readonly allowDowngrade?: boolean
  /** The check sets no time-out of its own. */
  readonly signal?: AbortSignal
  readonly request?: UpdateRequest
  readonly installationId?: DesktopInstallationId
}

/** Never fails and logs nothing: whatever goes wrong gives no result. */
export async function checkForDesktopUpdate(
  options: UpdateCheckOptions,
): Promise<UpdateCheckResult | undefined> {
  // Without currentChannel, the running version must belong to the requested channel. A beta build
  // that looks at stable has to pass 'beta' here, or the check ends before it sends a request.
  const { currentVersion, channel, currentChannel = channel, allowDowngrade } = options
  if (releaseChannelOf(currentVersion) !== currentChannel) return undefined
  const manifest = await fetchManifest(options).catch(() => undefined)
  if (!manifest) return undefined

  const { version: latestVersion, sha256 } = manifest
  // With 2.1.0 published and 2.0.0 running the order is 1, an update. The other way round it is
  // -1, which counts only with allowDowngrade. Equal versions are up to date.
  const order = compareSemVerVersions(latestVersion, currentVersion)
  const available = order === 1 || (allowDowngrade && order === -1)
  return {
    status: available ? 'update-available' : 'up-to-date',
    currentVersion,
    latestVersion,
    ...(sha256 && { sha256 }),
  }
}

export function desktopVersionRequestHeaders(
  installationId?: string,
  currentVersion?: string,
  channel?: DesktopReleaseChannel,
): Record<string, string> {
  const headers: Record<string, string> = { Accept: 'application/json' }
  if (channel) headers[DESKTOP_RELEASE_CHANNEL_HEADER] = channel
  if (currentVersion !== undefined) {
    // A version sent without a channel must be stable. With a channel the two are not compared, so
    // a beta build can ask for stable.
    if (!channel && releaseChannelOf(currentVersion) !== 'stable')
      throw new Error('Desktop current version must be canonical stable SemVer.')
    if (!isSupportedVersion(currentVersion))
      throw new Error('Desktop current version must be canonical SemVer.')
    headers[DESKTOP_CURRENT_VERSION_HEADER] = currentVersion
  }
  if (installationId !== undefined)
    headers[DESKTOP_INSTALLATION_ID_HEADER] = assertDesktopInstallationId(installationId)
  return headers
}

async function fetchManifest(options: UpdateCheckOptions): Promise<ReleaseManifest | undefined> {
  const { installationId, currentVersion, channel, signal, request = fetch } = options
  const url = desktopReleaseEndpoint()
  if (!isSecureReleaseUrl(url)) return undefined
  const { status, headers, body } = await request(url, {
    method: 'GET',
    headers: desktopVersionRequestHeaders(installationId, currentVersion, channel),
    cache: 'no-store',
    redirect: 'error',
    signal,
  })
  const declared = headers.get('content-length') ?? ''
  // A missing or malformed length does not refuse the answer here; the capped read below gets the
  // same limit.
  const tooLarge = /^\d+$/.test(declared) && Number(declared) > MAX_VERSION_RESPONSE_BYTES
  if (status === 200 && body && !tooLarge)
    return parseReleaseManifest(await readCappedJson(body, MAX_VERSION_RESPONSE_BYTES), channel)
  await body?.cancel()
  return undefined
}
