/*
 * Builds an update adapter that can make requests and show notifications, but refuses to ask
 * about, report on or download an update. Electron is asked for the packaged state and the data
 * folder when a getter is read, while version and installation id are taken once, at creation.
 */
import { join } from 'node:path'
import { app, net } from 'electron'
import { DESKTOP_RELEASE_CHANNEL } from '../base/identity.ts'
import { desktopError } from '../contracts/errors.ts'
import type { DesktopUpdateAdapter } from '../contracts/runtime.ts'
import type { DesktopInstallationId } from '../contracts/updates.ts'
import type { NativePlatformStrategy } from './platform-strategy.ts'
import { showSystemNotification } from './system-notification.ts'

export interface UpdateAdapterOptions {
  readonly platform: NativePlatformStrategy
  readonly currentVersion: string
  readonly installationId: DesktopInstallationId | undefined
  show(): void
}

export function createUpdateAdapter(options: UpdateAdapterOptions): DesktopUpdateAdapter {
  const { platform, currentVersion, installationId } = options
  // Gives a rejected promise instead of throwing, so the refusal reaches callers the way an
  // asynchronous failure does.
  const unavailable = () => Promise.reject(desktopError(`updates are unavailable on ${platform.platform}`))
  return {
    get isPackaged() {
      return app.isPackaged
    },
    get canDownload() {
      return app.isPackaged && platform.updateDownloadPlatform !== undefined
    },
    get statePath() {
      return join(app.getPath('userData'), 'updates', 'state.json')
    },
    currentVersion,
    releaseChannel: DESKTOP_RELEASE_CHANNEL,
    ...(installationId ? { installationId } : {}),
    // Runs on Electron's network stack, which uses the system's proxy settings, unlike Node's own
    // fetch.
    request: (url, init) => net.fetch(url, init),
    confirmDownload: unavailable,
    showManualCheckResult: unavailable,
    downloadAndOpen: unavailable,
    notify: (notification) => showSystemNotification(notification, options.show),
  }
}
