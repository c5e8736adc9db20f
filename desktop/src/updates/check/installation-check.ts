import type { DesktopUpdateAdapter } from '../../contracts/runtime.ts'
import type { DesktopReleaseChannel, UpdateCheckResult } from '../../contracts/updates.ts'
import { checkForDesktopUpdate } from './version-check.ts'

export const DEFAULT_VERSION_REQUEST_TIMEOUT_MS = 15_000

export interface InstallationCheckOptions {
  /** By default the installation's own. */
  readonly channel?: DesktopReleaseChannel
  readonly timeoutMs?: number
  readonly signal?: AbortSignal
}

export function installedChannel(adapter: DesktopUpdateAdapter): DesktopReleaseChannel {
  return adapter.releaseChannel ?? 'stable'
}

/** One version check for the installation that the adapter describes. A late answer is no result. */
export async function checkInstallation(
  adapter: DesktopUpdateAdapter,
  options: InstallationCheckOptions = {},
): Promise<UpdateCheckResult | undefined> {
  const currentChannel = installedChannel(adapter)
  const { channel = currentChannel, timeoutMs = DEFAULT_VERSION_REQUEST_TIMEOUT_MS, signal } = options
  const deadline = new AbortController()
  const timer = setTimeout(() => deadline.abort(), timeoutMs)
  try {
    return await checkForDesktopUpdate({
      currentVersion: adapter.currentVersion,
      installationId: adapter.installationId,
      request: (url, init) => adapter.request(url, init),
      channel,
      currentChannel,
      // The stable edition is usually older than the beta that looks for it.
      allowDowngrade: channel !== currentChannel,
      signal: signal ? AbortSignal.any([signal, deadline.signal]) : deadline.signal,
    })
  } finally {
    clearTimeout(timer)
  }
}
