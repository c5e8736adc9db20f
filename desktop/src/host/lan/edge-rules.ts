import type { IncomingMessage } from 'node:http'
import { DESKTOP_RENDERER_ACCESS_HEADER, isPort } from '../../contracts/network-access.ts'

type DistinctHeaders = IncomingMessage['headersDistinct']
type HeaderLine = [name: string, value: string]

/** Only a request addressed to one of our own addresses passes, which defeats DNS rebinding. */
export function admitsLanRequest(headers: DistinctHeaders, allowedAddresses: readonly string[]): boolean {
  const [host = '', ...furtherHosts] = headers.host ?? []
  const [, address = '', port] = /^([\d.]+)(?::([1-9]\d*))?$/.exec(host) ?? []
  if (furtherHosts.length > 0 || !allowedAddresses.includes(address)) return false
  if (port !== undefined && !isPort(Number(port))) return false
  const sites = (headers['sec-fetch-site'] ?? []).flatMap((value) => value.split(','))
  return !sites.some((site) => site.trim().toLowerCase() === 'cross-site')
}

/** Drops the headers by which a LAN client could pose as the main window, or as another address. */
export function relayedRequestHeaders(headers: DistinctHeaders): HeaderLine[] {
  const claimsIdentity = (name: string) =>
    name === DESKTOP_RENDERER_ACCESS_HEADER || name === 'forwarded' || name.startsWith('x-forwarded-')
  return headerLines(headers).filter(([name]) => !claimsIdentity(name))
}

/**
 * The loopback server speaks plain HTTP, so it does not mark its cookies itself. What it says of its
 * connection does not hold for the browser's.
 */
export function relayedAnswerHeaders(answer: DistinctHeaders): HeaderLine[] {
  const { connection: _connection, 'keep-alive': _keepAlive, ...headers } = answer
  return headerLines({ ...headers, 'set-cookie': headers['set-cookie']?.map(secureCookie) })
}

function secureCookie(cookie: string): string {
  const secure = cookie.split(';').some((part) => part.trim().toLowerCase() === 'secure')
  return secure ? cookie : `${cookie}; Secure`
}

// Repeated headers stay apart: joined, the receiver might read them otherwise than the edge did.
// The length goes last: after it, Node throws at a `content-disposition` that is not ASCII.
function headerLines({ 'content-length': length, ...others }: DistinctHeaders): HeaderLine[] {
  return Object.entries({ ...others, 'content-length': length }).flatMap(([name, values = []]) =>
    values.map((value): HeaderLine => [name, value]),
  )
}
