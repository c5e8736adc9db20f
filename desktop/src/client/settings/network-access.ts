/*
 * Reads the desktop settings until the LAN state has settled, and writes the browser and exposure
 * settings. The read loop hands each view to its publisher before it decides whether to wait and
 * read again. The persisting functions await their writes first and call `refresh` last, so the
 * result they return is read after the change.
 */
import type { SettingsScope } from '@tarnel-ai/tovu-client-ui-settings/client'
import type { DesktopSettings } from '../../contracts/desktop-settings.ts'
import type { DesktopNetworkExposure } from '../../contracts/network-access.ts'
import type { DesktopSettingsView } from './answers.ts'
import type { DesktopSettingsApi } from './api.ts'

export const LAN_POLL_INTERVAL_MS = 250
/**
 * 21 reads have 20 pauses between them, so the loop waits at most 20 × 250 ms = 5 s, plus the time
 * the reads take.
 */
export const LAN_POLL_MAX_READS = 21

type WritableScope = Pick<SettingsScope<DesktopSettings>, 'set'>

function pause(signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    // A signal that is already aborted fires no further event, so without this check the timer
    // would run to its end.
    signal.throwIfAborted()
    const timer = setTimeout(() => {
      signal.removeEventListener('abort', abort)
      resolve()
    }, LAN_POLL_INTERVAL_MS)
    const abort = () => {
      clearTimeout(timer)
      reject(signal.reason)
    }
    signal.addEventListener('abort', abort, { once: true })
  })
}

/** Publishes every view read, and follows a LAN edge that is still starting for a few seconds. */
export async function readDesktopSettingsUntilLanSettled(
  api: Pick<DesktopSettingsApi, 'read'>,
  publish: (view: DesktopSettingsView) => void,
  signal: AbortSignal,
  wait: (signal: AbortSignal) => Promise<void> = pause,
): Promise<DesktopSettingsView> {
  for (let reads = 1; ; reads++) {
    signal.throwIfAborted()
    const view = await api.read()
    // `read` does not get the signal, so an abort during it shows only here, in time to keep a
    // late view from being published.
    signal.throwIfAborted()
    publish(view)
    if (view.web.lanState !== 'starting' || reads === LAN_POLL_MAX_READS) return view
    await wait(signal)
  }
}

/** A stored `lan` implies browser access, so it has to go first when access is withdrawn. */
export async function persistDesktopBrowserAccessHot<Result>(
  scope: WritableScope,
  browserAccess: boolean,
  exposure: DesktopNetworkExposure,
  refresh: () => Promise<Result>,
): Promise<Result> {
  if (!browserAccess && exposure === 'lan') await scope.set('networkExposure', 'loopback')
  await scope.set('openBrowser', browserAccess)
  return refresh()
}

export async function persistDesktopNetworkExposureHot<Result>(
  scope: WritableScope,
  exposure: DesktopNetworkExposure,
  refresh: () => Promise<Result>,
): Promise<Result> {
  await scope.set('networkExposure', exposure)
  return refresh()
}

export function desktopBrowserUrlsShouldRender(
  browserAccess: boolean,
  _exposure: DesktopNetworkExposure,
): boolean {
  return browserAccess
}

export function resolveDesktopLanConfirmation(
  confirmed: boolean,
  dismiss: () => void,
  enable: () => void,
): void {
  dismiss()
  if (confirmed) enable()
}
