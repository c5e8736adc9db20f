import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'

const LOOPBACK_NAMES = ['127.0.0.1', 'localhost', '[::1]']

export function newSecret(): string {
  return randomBytes(32).toString('base64url')
}

export function isSecret(given: string, secret: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(secret)]
  return a.length === b.length && timingSafeEqual(a, b)
}

/** Whether the request is addressed to a name of this Host and was not caused by another site. */
export function isTrusted(headers: IncomingHttpHeaders, trustedHosts: readonly string[]): boolean {
  const host = headers.host?.toLowerCase() ?? ''
  const names = [...LOOPBACK_NAMES, ...trustedHosts.map((name) => name.toLowerCase())]
  if (!names.includes(host) && !names.includes(host.replace(/:\d+$/, ''))) return false
  if (headers['sec-fetch-site'] === 'cross-site') return false
  // Another port of the same machine is the same site, so the cookie alone would let its pages in.
  return headers.origin === undefined || URL.parse(headers.origin)?.host === host
}

export function cookieValues(headers: IncomingHttpHeaders, name: string): string[] {
  const pairs = (headers.cookie ?? '').split(';').map((pair) => pair.trim())
  return pairs.filter((pair) => pair.startsWith(`${name}=`)).map((pair) => pair.slice(name.length + 1))
}
