import type { IncomingHttpHeaders } from 'node:http'

interface Sender {
  readonly headers: IncomingHttpHeaders
  readonly socket: { readonly remoteAddress?: string | undefined }
}

/** Whether a page of the expected loopback origin, on this machine, made the request. */
export function isSameOriginLoopbackRequest(
  { headers, socket }: Sender,
  expectedOrigin: string,
  mutation: boolean,
): boolean {
  const expected = URL.parse(expectedOrigin)
  if (expected?.origin !== expectedOrigin || expected.protocol !== 'http:') return false
  if (expected.hostname !== '127.0.0.1' && expected.hostname !== '[::1]') return false
  if (!isLoopbackAddress(socket.remoteAddress) || headers.host?.toLowerCase() !== expected.host) return false

  const site = headers['sec-fetch-site']
  if (headers.origin === expectedOrigin) return site === undefined || site === 'same-origin'
  // Browsers send no origin with a same-origin GET.
  return !mutation && site === 'same-origin' && URL.parse(headers.referer ?? '')?.origin === expectedOrigin
}

/** The weaker check for routes that LAN browsers use too: an origin, if named, is the one addressed. */
export function hasForeignOrigin({ headers }: Pick<Sender, 'headers'>): boolean {
  if (headers.origin === undefined) return false
  const origin = URL.parse(headers.origin)
  return !origin || origin.host !== headers.host?.toLowerCase()
}

function isLoopbackAddress(address: string | undefined): boolean {
  return address === '::1' || /^(?:::ffff:)?127\./.test(address ?? '')
}
