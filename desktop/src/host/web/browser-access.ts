/*
 * Sorts incoming requests into the application's own renderer, an ordinary browser, or neither. An
 * access object holds a fixed token and a switch, and the decision reads both on each call, so a
 * changed switch applies from the next request on. The token is tried first and wins over both the
 * switch and the markers in the URL.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { desktopError } from '../../contracts/errors.ts'
import { DESKTOP_RENDERER_ACCESS_HEADER } from '../../contracts/network-access.ts'
import { DESKTOP_MARKER_PREFIX } from '../../contracts/page-markers.ts'
import type { DesktopRendererAccessHeader } from '../../contracts/runtime.ts'

/** Who may talk to one Host generation. The token is fixed; the switch follows the settings. */
export interface DesktopBrowserAccess {
  readonly ordinaryBrowserEnabled: boolean
  readonly rendererHeader: DesktopRendererAccessHeader
  setOrdinaryBrowserEnabled(enabled: boolean): void
}

export type DesktopBrowserAccessDecision = 'renderer' | 'browser' | 'denied'

export interface GatedRequest {
  readonly headers: IncomingHttpHeaders
  readonly url?: string | undefined
}

/**
 * 32 bytes are 256 bits, which take 43 base64url characters of six bits each, without padding.
 */
const TOKEN = /^[\w-]{43}$/

export function createRendererToken(): string {
  return randomBytes(32).toString('base64url')
}

export function createDesktopBrowserAccess(
  ordinaryBrowserEnabled: boolean,
  token = createRendererToken(),
): DesktopBrowserAccess {
  let enabled = checkedSwitch(ordinaryBrowserEnabled)
  if (!TOKEN.test(token)) throw desktopError('renderer access token must be 32 base64url bytes')
  return Object.freeze({
    // The object is frozen, so a getter has to show what the setter last stored in the closure.
    get ordinaryBrowserEnabled() {
      return enabled
    },
    rendererHeader: Object.freeze({ name: DESKTOP_RENDERER_ACCESS_HEADER, value: token }),
    setOrdinaryBrowserEnabled(value: boolean) {
      enabled = checkedSwitch(value)
    },
  })
}

// Untyped plugins reach this switch, and a truthy "no" must not open the gate.
function checkedSwitch(value: unknown): boolean {
  if (typeof value !== 'boolean') throw desktopError('ordinary browser access must be a boolean')
  return value
}

export function decideDesktopBrowserAccess(
  access: DesktopBrowserAccess,
  request: GatedRequest,
): DesktopBrowserAccessDecision {
  const { name, value } = access.rendererHeader
  const sent = request.headers[name]
  // timingSafeEqual throws when the lengths differ. The pattern prevents that, since whatever
  // matches is 43 ASCII characters and so 43 bytes, while 43 times "é" would make 86.
  if (typeof sent === 'string' && TOKEN.test(sent) && timingSafeEqual(Buffer.from(sent), Buffer.from(value)))
    return 'renderer'
  return access.ordinaryBrowserEnabled && !desktopBrowserUrlHasRendererMarkers(request.url)
    ? 'browser'
    : 'denied'
}

/** Markers activate the desktop's client face, which no page outside the main window may do. */
export function desktopBrowserUrlHasRendererMarkers(target = '/'): boolean {
  const url = URL.parse(target, 'http://host.invalid')
  // A target that does not parse counts as marked. The keys arrive percent-decoded, so a hyphen
  // written as %2D is still recognised.
  return !url || [...url.searchParams.keys()].some((key) => key.startsWith(DESKTOP_MARKER_PREFIX))
}
