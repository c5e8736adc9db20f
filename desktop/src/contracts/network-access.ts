// Who besides the main window may reach the Host, as derived from the stored settings.
import { desktopError } from './errors.ts'
import type { DesktopShellMode } from './presentation.ts'
import { isOneOf } from './records.ts'

export const DESKTOP_NETWORK_EXPOSURES = ['loopback', 'lan'] as const
export type DesktopNetworkExposure = (typeof DESKTOP_NETWORK_EXPOSURES)[number]

export const DESKTOP_LOOPBACK_HOST = '127.0.0.1'
export const DESKTOP_DEFAULT_WEB_PORT = 43120
export const DESKTOP_RENDERER_ACCESS_HEADER = 'x-tovu-desktop-renderer'

export function desktopBrowserAccessAvailable(mode: DesktopShellMode): boolean {
  return mode === 'compatibility'
}

/** A stored `lan` implies browser access, since everything on the LAN is an ordinary browser. */
export function desktopBrowserAccessEnabled(
  mode: DesktopShellMode,
  openBrowser: boolean,
  exposure: DesktopNetworkExposure,
): boolean {
  return desktopBrowserAccessAvailable(mode) && (openBrowser || exposure === 'lan')
}

export function desktopNetworkExposureForBrowserAccess(
  browserAccess: boolean,
  exposure: DesktopNetworkExposure,
): DesktopNetworkExposure {
  return browserAccess ? exposure : 'loopback'
}

/** `lan` switches the HTTPS edge on; it never widens the plain listener. */
export function desktopWebServerHost(_exposure: DesktopNetworkExposure): typeof DESKTOP_LOOPBACK_HOST {
  return DESKTOP_LOOPBACK_HOST
}

export function parseDesktopOpenBrowser(value: unknown): boolean {
  if (value === undefined) return false
  if (typeof value === 'boolean') return value
  throw desktopError('tovu-desktop.openBrowser must be a boolean')
}

export function parseDesktopNetworkExposure(value: unknown): DesktopNetworkExposure {
  if (value === undefined) return 'loopback'
  if (isOneOf(DESKTOP_NETWORK_EXPOSURES, value)) return value
  throw desktopError('tovu-desktop.networkExposure must be "loopback" or "lan"')
}

/** Four decimal octets without leading zeros: the one spelling that every parser reads alike. */
export function isCanonicalIpv4(value: unknown): value is string {
  if (typeof value !== 'string') return false
  const octets = value.split('.')
  return octets.length === 4 && octets.every((octet) => /^(?:0|[1-9]\d{0,2})$/.test(octet) && +octet <= 255)
}

export function isPort(value: unknown, lowest: 0 | 1 = 1): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= lowest && value <= 65535
}

/** As a browser names it, which leaves out the port that its scheme implies. */
function webOrigin(scheme: 'http' | 'https', host: string, port: number): string {
  return new URL(`${scheme}://${host}:${port}`).origin
}

export function desktopLoopbackOrigin(port: number): string {
  return webOrigin('http', DESKTOP_LOOPBACK_HOST, port)
}

export function desktopLoopbackBrowserUrl(port: number): string {
  return `${desktopLoopbackOrigin(port)}/`
}

export function desktopLanBrowserUrls(port: number, addresses: readonly string[]): readonly string[] {
  if (!isPort(port)) throw desktopError('LAN HTTPS port must be an integer from 1 through 65535')
  return Object.freeze(
    addresses.map((address) => {
      if (!isCanonicalIpv4(address)) throw desktopError(`invalid LAN IPv4 address ${JSON.stringify(address)}`)
      return `${webOrigin('https', address, port)}/`
    }),
  )
}
