// The cookies of a browser context: in a request made by Node, and across the closing of a window.
import type { Protocol } from '#devtools-protocol'
import { unsupported } from '../unsupported.ts'
import type { OutgoingRequest, RequestHeaders } from './navigation.ts'
import type { BrowserContext } from './partition.ts'

/**
 * A status from this set without a `location` header is returned to the caller like any other
 * response.
 */
const REDIRECTS = new Set([301, 302, 303, 307, 308])
const MOST_REDIRECTS = 20
const SAME_SITE: Record<string, Protocol.Network.CookieSameSite> = {
  strict: 'Strict',
  lax: 'Lax',
  none: 'None',
}

/**
 * Redirects are followed here, not by Node's `fetch`, because each hop needs cookies chosen for
 * its own address and a fresh decision from `headersFor`, and must store what it received before
 * the next hop reads the store.
 */
export async function fetchWithCookies(
  { browser, id: browserContextId }: BrowserContext,
  request: Request,
  headersFor: (request: OutgoingRequest) => Promise<RequestHeaders | undefined>,
): Promise<Response> {
  if (request.redirect === 'manual') throw unsupported("session.fetch with redirect: 'manual'")
  const { root } = browser.connection
  const usesCookies = request.credentials !== 'omit'
  let url = new URL(request.url)
  let { method } = request
  // Buffered whole, since a stream can be read only once and a 307 or 308 sends the body again.
  let body = request.body && (await request.arrayBuffer())

  // Hops run from 0 to 20, so 20 redirects are followed and the twenty-first throws.
  for (let hop = 0; hop <= MOST_REDIRECTS; hop++) {
    // Starts again from the request's own headers, so cookies picked for one address are not
    // carried to the next.
    const given = Object.fromEntries(request.headers)
    if (usesCookies) {
      const { cookies } = await root.send('Storage.getCookies', { browserContextId })
      const pairs = cookies
        .filter((cookie) => isSentTo(url, cookie))
        .map(({ name, value }) => `${name}=${value}`)
      if (pairs.length > 0) given.cookie = pairs.join('; ')
    }
    const headers = await headersFor({ url: url.href, method, headers: given, resourceType: 'other' })
    if (!headers) throw new Error('net::ERR_BLOCKED_BY_CLIENT')
    const response = await fetch(url, { method, headers, body, signal: request.signal, redirect: 'manual' })
    for (const line of usesCookies ? response.headers.getSetCookie() : []) {
      // Chromium judges the cookie, and drops a bad one as it does for a page.
      await root
        .send('Storage.setCookies', { browserContextId, cookies: [parseCookie(line, url)] })
        .catch(() => {})
    }

    const location = response.headers.get('location')
    if (!REDIRECTS.has(response.status) || location === null) return response
    await response.body?.cancel()
    if (request.redirect === 'error')
      throw new Error("Attempted to redirect, but redirect policy was 'error'")
    url = new URL(location, url)
    // 301, 302 and 303 go on as a bodiless GET; 307 and 308 repeat method and body.
    if (response.status < 307 && method !== 'HEAD') [method, body] = ['GET', null]
  }
  throw new Error('net::ERR_TOO_MANY_REDIRECTS')
}

/** Chromium drops session cookies with its last window, and Electron does not. Returns what puts them back. */
export function keepSessionCookies({ browser, id: browserContextId }: BrowserContext): () => Promise<void> {
  const { root } = browser.connection
  const read = async () => (await root.send('Storage.getCookies', { browserContextId })).cookies
  // Starts reading at once, so the caller must come here before the window closes. A failed read
  // counts as no cookies.
  const kept = read().catch(() => [])
  return async () => {
    // A session cookie in the store has survived or is newer, and the kept values must not
    // overwrite it.
    if (root.isEnded || (await read()).some(({ session }) => session)) return
    const cookies = (await kept).filter(({ session }) => session)
    await root.send('Storage.setCookies', { browserContextId, cookies })
  }
}

/**
 * A domain of `.example.com` matches `example.com` and `a.example.com`, but not `badexample.com`;
 * without the dot the host must be equal. The added slashes let path `/a` match `/a` and `/a/b`,
 * but not `/ab`.
 */
function isSentTo(
  { hostname, pathname, protocol }: URL,
  { domain, path, secure }: Protocol.Network.Cookie,
): boolean {
  const trusted = protocol === 'https:' || ['localhost', '127.0.0.1', '[::1]'].includes(hostname)
  return (
    (domain.startsWith('.') ? `.${hostname}`.endsWith(domain) : hostname === domain) &&
    `${pathname}/`.startsWith(path.endsWith('/') ? path : `${path}/`) &&
    (trusted || !secure)
  )
}

function parseCookie(line: string, url: URL): Protocol.Network.CookieParam {
  const [[name, value] = ['', ''], ...rest] = line.split(';').map((part): [string, string] => {
    const [key = '', ...text] = part.split('=')
    return [key.trim(), text.join('=').trim()]
  })
  const attributes = new Map(rest.map(([key, text]) => [key.toLowerCase(), text]))
  // `Max-Age` wins over `Expires`. With neither, parsing the empty string gives NaN, which leaves
  // a session cookie.
  const expiry = attributes.has('max-age')
    ? Date.now() + Number(attributes.get('max-age')) * 1000
    : Date.parse(attributes.get('expires') ?? '')
  // Without a `Domain` the cookie stays with its host. The default path is the address's folder:
  // `/a/b` gives `/a`, and `/a` gives `/`.
  return {
    name,
    value,
    url: url.origin,
    domain: attributes.get('domain')?.replace(/^\.?/, '.'),
    path: attributes.get('path') ?? (url.pathname.replace(/\/[^/]*$/, '') || '/'),
    secure: attributes.has('secure'),
    httpOnly: attributes.has('httponly'),
    sameSite: SAME_SITE[attributes.get('samesite')?.toLowerCase() ?? ''],
    // The protocol reads a time that is not positive as "never".
    expires: Number.isNaN(expiry) ? undefined : Math.max(expiry / 1000, 1),
  }
}
