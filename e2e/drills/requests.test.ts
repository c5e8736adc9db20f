/*
 * Sends batches of malformed requests over raw sockets to a single Host and collects the status
 * lines given to those without the right token. `hostileRequest` combines the faults, `exchange`
 * sends the text and reads the start of the answer, and the test judges the collected set at the
 * end. Raw sockets are needed because an ordinary HTTP client would refuse to send many of these
 * requests.
 */
import { connect } from 'node:net'
import { expect, test } from 'vitest'
import * as routes from '../../desktop/src/contracts/routes.ts'
import { bootTestHost, type TestHost } from '../../desktop/testing/host.ts'
import { dice, FULL, SEED } from './drill.ts'

const REQUESTS = FULL ? 10_000 : 1_000
const AT_ONCE = 20

const { pick, fraction } = dice('requests')
/**
 * The module's exports that are not strings, such as functions, are no use as request targets and
 * are dropped.
 */
const ROUTES = Object.values(routes).filter((value) => typeof value === 'string')
const ODD_PATHS = [
  '//',
  '/%',
  '/%00',
  '/..%2f..%2fetc/passwd',
  '/desktop-shared/../package.json',
  '*',
  'http://[',
  '/\\',
  `/${'a'.repeat(20_000)}`,
]
const BODIES = [
  '{',
  'null',
  '[]',
  '\xff\xfe',
  '{"name":"../x"}',
  '{"action":"eval"}',
  '{"path":7}',
  '['.repeat(20_000),
  'x'.repeat(200_000),
] as const

/** A request that is wrong in several ways at once, and whether it has the main window's own credentials. */
function hostileRequest({ origin, cookie, spec }: TestHost) {
  const { name, value } = spec.rendererAccessHeader
  // Two of the eight choices are the right token, so about a quarter of the requests are
  // authorised. `undefined` leaves the header out, and the choice with a line break sends it
  // twice.
  const token = pick([
    value,
    value,
    undefined,
    '',
    value.slice(1),
    `${value}A`,
    `${value}\r\n${name}: ${value}x`,
    'é'.repeat(43),
  ])
  const body = pick(BODIES)
  const upgrade = fraction() < 0.3
  const head = [
    `${pick(['GET', 'POST', 'POST', 'HEAD', 'OPTIONS', 'CONNECT', 'DELETE', 'G\0T'])} ${pick(['/', ...ROUTES, ...ODD_PATHS])} HTTP/1.1`,
    `host: ${pick([new URL(origin).host, new URL(origin).host, 'evil.example', '[', ''])}`,
    `origin: ${pick([origin, origin, 'null', 'http://evil.example', '::'])}`,
    `content-type: ${pick(['application/json', 'application/json', 'text/plain', ';'])}`,
    pick([
      `content-length: ${body.length}`,
      `content-length: ${body.length}`,
      'content-length: 999999999',
      'content-length: -1',
      'transfer-encoding: chunked',
    ]),
    upgrade ? 'connection: upgrade\r\nupgrade: websocket' : 'connection: close',
    ...(token === undefined ? [] : [`${name}: ${token}`]),
    ...(fraction() < 0.7 ? [`cookie: ${cookie}`] : []),
  ]
  // Only the token decides `authorised`; a good cookie or origin does not. Resets hit 0.3 × 0.6 +
  // 0.7 × 0.2, so about 32 percent of the requests.
  return {
    text: `${head.join('\r\n')}\r\n\r\n${body}`,
    authorised: token === value,
    reset: fraction() < (upgrade ? 0.6 : 0.2),
  }
}

/** Resolves to the start of the answer, or to nothing when there was none. */
function exchange(origin: string, text: string, reset: boolean): Promise<string> {
  return new Promise((resolve) => {
    let answer = ''
    const socket = connect(Number(new URL(origin).port), '127.0.0.1', () => {
      // Latin-1 writes one byte for each character here, which keeps `body.length` right as a
      // content length. A reset waits for the write, so that the text is handed over before the
      // connection is torn down.
      if (reset) socket.write(text, 'latin1', () => socket.resetAndDestroy())
      else socket.end(text, 'latin1')
    })
    // Without a listener, a socket error would be thrown and end the test run. `close` follows an
    // error too, so the promise still resolves.
    socket.on('error', () => {})
    socket.on('data', (chunk) => {
      // Twelve characters are just enough for `HTTP/1.1 403`.
      answer ||= String(chunk).slice(0, 12)
    })
    socket.on('close', () => resolve(answer))
  })
}

test(`the Host outlives ${REQUESTS} hostile requests and admits no stranger (seed ${SEED})`, async () => {
  const host = await bootTestHost({ platform: 'win32' })
  const toStrangers = new Set<string>()
  for (let sent = 0; sent < REQUESTS; sent += AT_ONCE) {
    const batch = Array.from({ length: AT_ONCE }, () => hostileRequest(host))
    await Promise.all(
      batch.map(async ({ text, reset, authorised }) => {
        const answer = await exchange(host.origin, text, reset)
        if (!authorised && answer) toStrangers.add(answer)
      }),
    )
  }

  expect([...toStrangers].filter((answer) => !/^HTTP\/1\.1 4\d\d$/.test(answer))).toEqual([])
  // The check above would also pass if no stranger had got an answer, so at least one plain
  // refusal is required.
  expect(toStrangers).toContain('HTTP/1.1 403')
  expect(host.onFailure).not.toHaveBeenCalled()
  expect((await host.request(routes.DESKTOP_SETTINGS_PATH)).status).toBe(200)
})
