// Plays the main window against the Host's Web server, and reads the client plugins off the page.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../src/contracts/records.ts'
import type { DesktopRendererAccessHeader } from '../../../src/contracts/runtime.ts'
import { FR_PACKAGE_NAME } from '../../../src/profiles/composition/ferrow-bridge.ts'
import { check, checkUrl } from '../check.ts'

const REQUIRED_CLIENTS = [
  'tovu-plugin-desktop',
  '@tarnel-ai/tovu-client-ui-conversation',
  '@tarnel-ai/tovu-client-ui-sidebar',
  '@tarnel-ai/tovu-client-ui-directory-picker-browse',
]
const FORBIDDEN_CLIENTS = [
  '@tarnel-ai/tovu-client-ui-layout',
  '@tarnel-ai/tovu-client-ui-directory-picker-native',
]

/**
 * Accepts the dotted form on window, or the bracketed form on window or globalThis with matching
 * quotes. The second group is the JSON, up to the first brace directly followed by a closing
 * script tag. The spaces around the equals sign are required, and the graph must stand on one line
 * because the dot matches no line break.
 */
const BOOT_GRAPH =
  /(?:window\.__TOVU_BOOT__|(?:window|globalThis)\[(["'])__TOVU_BOOT__\1\]) = (\{.*?\})<\/script>/

export interface WebRoot {
  readonly url: string
  readonly authenticationUrl?: unknown
  readonly rendererAccessHeader: DesktopRendererAccessHeader
}

export interface BootedHost {
  readonly home: string
  readonly isBridgeActive: boolean
  service(name: string): unknown
}

export async function verifyWebRoot(webRoot: WebRoot, host: BootedHost): Promise<void> {
  const ids = clientPlugins(await loadPage(webRoot))
  // Comparing two booleans checks both directions: the bridge's client has to be on the page when
  // the bridge is active, and absent when it is not.
  check(ids.has(FR_PACKAGE_NAME) === host.isBridgeActive, 'FR client graph does not match explicit selection')
  if (host.isBridgeActive) await checkBridge(host)
  for (const id of REQUIRED_CLIENTS) {
    check(
      ids.has(id),
      `assembled advanced Web graph is missing ${id}; received ${[...ids].sort().join(', ')}`,
    )
  }
  for (const id of FORBIDDEN_CLIENTS)
    check(!ids.has(id), `assembled advanced Web graph unexpectedly includes ${id}`)
}

/**
 * Makes three requests in a fixed order: one with the header alone that must be refused, the token
 * exchange, and the page itself with the header and the minted cookie.
 */
async function loadPage({ url, authenticationUrl, rendererAccessHeader }: WebRoot): Promise<string> {
  const headers = { [rendererAccessHeader.name]: rendererAccessHeader.value }

  // The header opens the desktop's gate, and must never stand in for the framework's authentication.
  const refusal = await fetch(url, { headers })
  // The body is not needed, and cancelling it frees the connection.
  await refusal.body?.cancel()
  check(
    refusal.status === 401,
    `assembled Web root accepted a renderer without browser authentication: HTTP ${refusal.status}`,
  )

  // Following the redirect would hide the 303 status, the location and the cookie, all of which
  // are read below.
  const exchange = await fetch(checkedAuthenticationUrl(authenticationUrl, url), {
    headers,
    redirect: 'manual',
  })
  await exchange.body?.cancel()
  check(
    exchange.status === 303 && exchange.headers.get('location') === '/',
    `browser authentication exchange returned HTTP ${exchange.status} instead of a root redirect`,
  )
  // Only the name and value go back to the server: "session=1; HttpOnly" becomes "session=1". A
  // header that starts with a semicolon gives an empty string, which the check refuses.
  const cookie = exchange.headers.get('set-cookie')?.split(';')[0]
  check(cookie, 'browser authentication exchange did not mint a cookie')

  const page = await fetch(url, { headers: { ...headers, cookie } })
  const html = await page.text()
  check(page.status === 200, `assembled Web root returned HTTP ${page.status}`)
  return html
}

function checkedAuthenticationUrl(address: unknown, rendererUrl: string): URL {
  check(typeof address === 'string', 'desktop plugin did not provide an authentication URL')
  const url = new URL(address)
  const isRoot = url.origin === new URL(rendererUrl).origin && url.pathname === '/' && url.hash === ''
  // The size test refuses a token that is given twice, which get alone would miss because it
  // returns the first one.
  const hasOnlyToken = url.searchParams.size === 1 && /^[\w-]{43}$/.test(url.searchParams.get('token') ?? '')
  checkUrl(isRoot && hasOnlyToken, 'desktop plugin produced an invalid authentication URL', url.href)
  return url
}

/**
 * Malformed JSON throws, but a graph without an entries array gives an empty set, so the caller's
 * checks report what is missing. Entries that are not records are dropped, and one without an id
 * adds undefined.
 */
function clientPlugins(html: string): ReadonlySet<unknown> {
  const json = BOOT_GRAPH.exec(html)?.[2]
  check(json, 'assembled Web root is missing window.__TOVU_BOOT__')
  const graph: unknown = JSON.parse(json)
  const entries = isRecord(graph) && Array.isArray(graph.entries) ? graph.entries : []
  return new Set(entries.filter(isRecord).map(({ id }) => id))
}

/**
 * The service function is taken off the host and called without a receiver, so an implementation
 * must not rely on this.
 */
async function checkBridge({ home, service }: BootedHost): Promise<void> {
  const onboarding = service('ferrowOnboarding')
  check(
    service('ferrowRuntime') && isRecord(onboarding) && typeof onboarding.inspect === 'function',
    'FR Host services did not activate in the actual Desktop profile',
  )
  check(
    existsSync(join(home, 'ferrow', 'bridge', 'endpoint.json')),
    'FR did not publish its native Tovu home endpoint',
  )
  const snapshot: unknown = await onboarding.inspect()
  // A missing or null account passes, while a snapshot such as { account: { id: 1 } } fails.
  check(!(isRecord(snapshot) && snapshot.account), 'A fresh Profile inherited an FR account')
}
