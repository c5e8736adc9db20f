/*
 * Runs verifyWebRoot against a small local HTTP server that plays the Host, first in a sound state
 * and then with one part broken per case. A fault is laid over the sound values, so a case states
 * only what differs, and verifyAgainst turns the result into server replies, a home folder and a
 * bridge service. Refusals are matched by message, which shows that the intended check failed and
 * not an earlier one.
 */
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { serve } from '../../../testing/http.ts'
import { verifyWebRoot } from './web-root.ts'

/**
 * Two characters padded to 43, which is exactly the length and alphabet that the authentication
 * check accepts.
 */
const TOKEN = 'a-'.padEnd(43, '_')
const CLIENTS = [
  'tovu-plugin-desktop',
  ...['conversation', 'sidebar', 'directory-picker-browse'].map(
    (name) => `@tarnel-ai/tovu-client-ui-${name}`,
  ),
]
/**
 * The second script element proves that reading the graph stops at the first closing tag.
 */
const page = (ids: string[], assignment = 'globalThis["__TOVU_BOOT__"] = ') =>
  `<script>${assignment}${JSON.stringify({ entries: ids.map((id) => ({ id })) })}</script><script>{}</script>`

const SOUND = {
  withoutCookie: 401,
  exchange: 303,
  setCookie: 'session=1; HttpOnly',
  query: `token=${TOKEN}`,
  html: page([...CLIENTS, '@ferrow/tovu-bridge-next']),
  files: { 'ferrow/bridge/endpoint.json': '{}' },
  bridge: { inspect: async () => ({}) },
}

type Fault = Partial<Omit<typeof SOUND, 'files'> & { files: Record<string, string> }>

async function verifyAgainst(fault: Fault): Promise<void> {
  // Spreading copies keys that are explicitly undefined too, which is how the case without a
  // bridge removes the service.
  const { withoutCookie, exchange, setCookie, query, html, files, bridge } = { ...SOUND, ...fault }
  const { origin } = await serve(({ url, headers }, response) => {
    // The header is tested before anything else, then the token, then the cookie. With session=2
    // the exchange still succeeds, but the page request falls to the last branch and gets 401.
    if (headers['x-renderer'] !== 'yes') response.writeHead(403)
    else if (url?.includes('token=')) response.writeHead(exchange, { location: '/', 'set-cookie': setCookie })
    else response.writeHead(headers.cookie === 'session=1' ? 200 : withoutCookie)
    response.end(html)
  })
  const rendererAccessHeader = { name: 'x-renderer', value: 'yes' }
  await verifyWebRoot(
    { url: `${origin}/?mode=advanced`, authenticationUrl: `${origin}/?${query}`, rendererAccessHeader },
    { home: temporaryFolder(files), isBridgeActive: true, service: () => bridge },
  )
}

test('accepts a sound Web root', () => verifyAgainst({}))

test.each<[Fault, string | RegExp]>([
  [{ withoutCookie: 200 }, 'accepted a renderer without browser authentication: HTTP 200'],
  [{ query: `token=${TOKEN}&token=${TOKEN}` }, /invalid authentication URL: \S+\?token=\*{4}$/],
  [{ query: 'token=short' }, 'invalid authentication URL'],
  [{ exchange: 200 }, 'returned HTTP 200 instead of a root redirect'],
  [{ setCookie: '; HttpOnly' }, 'did not mint a cookie'],
  [{ setCookie: 'session=2' }, 'assembled Web root returned HTTP 401'],
  [{ html: page(CLIENTS, 'window.__TOVU_BOOT__=') }, 'missing window.__TOVU_BOOT__'],
  [{ bridge: undefined }, 'FR Host services did not activate'],
  [{ files: {} }, 'FR did not publish its native Tovu home endpoint'],
  [{ bridge: { inspect: async () => ({ account: { id: 1 } }) } }, 'inherited an FR account'],
  [
    { html: page(['b', '@ferrow/tovu-bridge-next']) },
    'missing tovu-plugin-desktop; received @ferrow/tovu-bridge-next, b',
  ],
  [
    { html: page([...CLIENTS, '@ferrow/tovu-bridge-next', '@tarnel-ai/tovu-client-ui-layout']) },
    'unexpectedly includes @tarnel-ai/tovu-client-ui-layout',
  ],
])('refuses %j', async (fault, message) => {
  await expect(verifyAgainst(fault)).rejects.toThrow(message)
})
