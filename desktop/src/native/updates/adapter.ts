// The native half of updates. When to check, ask and download is decided in the Host.
import { join } from 'node:path'
import { app } from 'electron'
import { DESKTOP_RELEASE_CHANNEL } from '../../base/identity.ts'
import { errorMessage } from '../../contracts/errors.ts'
import type { DesktopUpdateAdapter } from '../../contracts/runtime.ts'
import { shareInFlight } from '../../contracts/single-run.ts'
import type { DesktopInstallationId } from '../../contracts/updates.ts'
import { removeAbandonedDownloads } from '../../updates/download/download.ts'
import {
  desktopUpdatesDirectory,
  pendingDesktopUpdateArtifact,
  resolveDesktopUpdateArtifact,
} from '../../updates/download/pending-installer.ts'
import { showSystemNotification } from '../system-notification.ts'
import { downloadAndOpenUpdate, type HandoffRuntime } from './handoff.ts'
import { requestWithoutFollowing } from './installer-request.ts'
import { confirmUpdateDownload } from './questions.ts'
import { type ResultPanelRuntime, showManualUpdateCheckResult } from './result-panel.ts'

/**
 * Extends what the handoff and the result panel need, so that one object can be passed on to both
 * unchanged.
 */
export interface UpdateRuntime extends HandoffRuntime, ResultPanelRuntime {
  readonly currentVersion: string
  readonly installationId: DesktopInstallationId | undefined
  show(): void
  revealDialogs(): void
}

/**
 * The getters ask Electron at each read, whereas version and installation id are fixed at
 * creation. The adapter gets a name before it is returned because the result panel receives it
 * too, and can check again through it.
 */
export function createUpdateAdapter(runtime: UpdateRuntime): DesktopUpdateAdapter {
  const { platform, currentVersion, installationId } = runtime
  const adapter: DesktopUpdateAdapter = {
    get isPackaged() {
      return app.isPackaged
    },
    get canDownload() {
      // Both conditions count: a development run on Windows cannot download, nor can a packaged
      // application on a platform without a download platform.
      return app.isPackaged && platform.updateDownloadPlatform !== undefined
    },
    get statePath() {
      // The state file shares its folder with the downloads, so whatever clears that folder has to
      // spare it.
      return join(desktopUpdatesDirectory(app.getPath('userData')), 'state.json')
    },
    currentVersion,
    releaseChannel: DESKTOP_RELEASE_CHANNEL,
    ...(installationId ? { installationId } : {}),
    request: requestWithoutFollowing,
    // A missing channel means 'stable', here and in downloadAndOpen.
    confirmDownload: (version, channel = 'stable') => confirmUpdateDownload(runtime, version, channel),
    // Runs after the assignment is complete, so adapter is defined by then. A null result is
    // passed on as undefined.
    showManualCheckResult: (result) => showManualUpdateCheckResult(runtime, adapter, result ?? undefined),
    downloadAndOpen: (version, signal, channel = 'stable', sha256) =>
      downloadAndOpenUpdate(runtime, { version, channel, sha256, signal }),
    revealDialogs: runtime.revealDialogs,
    notify: (notification) => showSystemNotification(notification, runtime.show),
  }
  return adapter
}

/** The result deletes, without asking, the installer that brought the running version. It never rejects. */
export function createUpdateArtifactCleanup(runtime: UpdateRuntime): () => Promise<void> {
  // The catch belongs inside the shared run: whoever waits for it gets a promise that resolves,
  // and a failure is logged once per run.
  return shareInFlight(() =>
    performUpdateArtifactCleanup(runtime).catch((cause: unknown) =>
      runtime.logError(`failed to resolve update installer cleanup: ${errorMessage(cause)}`),
    ),
  )
}

/**
 * Abandoned downloads go first, then the recorded installer is looked up for the running version.
 * If the first step fails, the second waits for the next run.
 */
async function performUpdateArtifactCleanup({ platform, currentVersion }: UpdateRuntime): Promise<void> {
  // Without a download platform there was no installer to leave behind.
  if (!platform.updateDownloadPlatform) return
  const userData = app.getPath('userData')
  await removeAbandonedDownloads(desktopUpdatesDirectory(userData))
  const artifact = await pendingDesktopUpdateArtifact(
    userData,
    currentVersion,
    platform.updateDownloadPlatform,
  )
  // No artifact means that nothing is due for removal.
  if (artifact) await resolveDesktopUpdateArtifact(userData, artifact, true)
}
