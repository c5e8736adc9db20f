/*
 * Builds the web section of the settings view from the local port and a snapshot of the LAN state,
 * passing the local and LAN page addresses through `authenticate`.
 */
import { desktopLanBrowserUrls, desktopLoopbackBrowserUrl } from '../../contracts/network-access.ts'
import { DESKTOP_LAN_HTTPS_CA_PATH } from '../../contracts/routes.ts'
import { type DesktopSettingsWebView, MAX_ADVERTISED_LAN_ADDRESSES } from '../../contracts/settings-view.ts'
import type { DesktopLanHttpsRuntimeSnapshot } from '../lan/runtime.ts'

/** The addresses at which an ordinary browser reaches the running generation. */
export function desktopWebView(
  port: number,
  lan: DesktopLanHttpsRuntimeSnapshot,
  authenticate: (url: string) => string,
): DesktopSettingsWebView {
  // Keeps the first addresses up to the limit, in the snapshot's order.
  const advertised = lan.addresses.slice(0, MAX_ADVERTISED_LAN_ADDRESSES)
  // Unless LAN is ready and has a port, both LAN lists are empty, while state and error are still
  // shown.
  const origins =
    lan.state === 'ready' && lan.actualPort ? desktopLanBrowserUrls(lan.actualPort, advertised) : []
  // The CA addresses come from the bare origins, so they carry nothing that `authenticate` adds.
  return {
    localUrl: authenticate(desktopLoopbackBrowserUrl(port)),
    lanUrls: origins.map((origin) => authenticate(origin)),
    lanState: lan.state,
    lanError: lan.errorCode,
    lanCaFingerprint: lan.caFingerprint,
    lanCaUrls: origins.map((origin) => new URL(DESKTOP_LAN_HTTPS_CA_PATH, origin).href),
  }
}
