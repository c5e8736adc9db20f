/*
 * Tests the JSON route through a real local server, and the same-origin rule on plain request
 * objects. The work, the error report and the end of the route are mocks, which lets a case tell
 * what was answered, what ran and in which order.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { expect, it, vi } from 'vitest'
import { type SendOptions, send, serve } from '../../../testing/http.ts'
import { desktopLoopbackOrigin } from '../../contracts/network-access.ts'
import { type JsonOutcome, parseEmptyBody, serveJsonRoute } from './json-route.ts'
import { isSameOriginLoopbackRequest } from './origin.ts'

async function route(outcome: () => JsonOutcome = () => ({ body: { accepted: true } })) {
  const [run, reportError, finished] = [vi.fn(outcome), vi.fn(), vi.fn()]
  const rules = {
    parse: parseEmptyBody,
    invalid: 'invalid',
    operation: 'work',
    failure: [409, 'fixed'],
    run,
  } as const
  // The callback may read `served` because it runs only on a request, when the await has long
  // assigned it.
  const served = await serve((request, response) =>
    serveJsonRoute(request, response, { expectedOrigin: served.origin, reportError }, rules).then(finished),
  )
  const post = (options: SendOptions = {}) => {
    // Headers are merged singly, so a case that changes one keeps the rest. The mixed case and the
    // charset show that neither spoils the media type.
    const headers = {
      origin: served.origin,
      'content-type': 'Application/JSON; charset=utf-8',
      ...options.headers,
    }
    return send(served.origin, { method: 'POST', body: '{}', ...options, headers })
  }
  return { ...served, post, run, reportError, finished }
}

/**
 * Trailing spaces leave the JSON valid, so only the size is tested: 16384 bytes pass and 16385 are
 * refused.
 */
const padded = (bytes: number) => '{}'.padEnd(bytes)

it.for<[string, SendOptions, number, string]>([
  ['another method', { method: 'PUT' }, 405, 'method not allowed'],
  ['no origin', { headers: { origin: undefined } }, 403, 'forbidden'],
  [
    'another media type',
    { headers: { 'content-type': 'text/plain' } },
    415,
    'content type must be application/json',
  ],
  ['a declared excess', { headers: { 'content-length': '16385' } }, 413, 'request body is too large'],
  [
    'a streamed excess',
    { body: padded(16385), headers: { 'transfer-encoding': 'chunked' } },
    413,
    'request body is too large',
  ],
  ['an empty body', { body: '' }, 400, 'invalid JSON request'],
  ['a parameter', { body: '{"command":"rm"}' }, 400, 'invalid'],
  ['a list', { body: '[]' }, 400, 'invalid'],
])('refuses %s before anything runs', async ([, options, status, error]) => {
  const { post, run, reportError } = await route()
  // Spreading false adds nothing, so `allow` is expected with 405 alone.
  const headers = {
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    ...(status === 405 && { allow: 'POST' }),
  }
  expect(await post(options)).toMatchObject({ status, headers, text: JSON.stringify({ error }) })
  // A refusal is not a failure of the work, so it is not reported either.
  expect([run.mock.calls, reportError.mock.calls]).toEqual([[], []])
})

it('lets go of a request that is reset in the middle of its body', async () => {
  const { server, port, origin, run, finished } = await route()
  const socket = connect(port, '127.0.0.1')
  // Announces 9 bytes while only the 2 of '{}' follow, which keeps the route waiting for the rest.
  const head = `Host: 127.0.0.1:${port}\r\nOrigin: ${origin}\r\nContent-Type: application/json\r\nContent-Length: 9`
  socket.write(`POST / HTTP/1.1\r\n${head}\r\n\r\n{}`)
  // Without this wait the reset could come before the route has begun.
  await once(server, 'request')
  socket.resetAndDestroy()
  await vi.waitUntil(() => finished.mock.calls.length, 10_000)
  expect(run).not.toHaveBeenCalled()
})

it('logs the cause of a failure and answers only the fixed text', async () => {
  const cause = new Error('/home/someone/secret')
  const { post, reportError } = await route(() => {
    throw cause
  })
  // The body has the largest accepted size. The cause, with its path, belongs in the report and
  // must not reach the client.
  expect(await post({ body: padded(16384) })).toMatchObject({ status: 409, text: '{"error":"fixed"}' })
  expect(reportError).toHaveBeenCalledWith('work', cause)
})

it('starts later work only after the answer, and logs its failure', async () => {
  const afterResponse = vi.fn().mockRejectedValue('declined')
  const { post, reportError, finished } = await route(() => ({ status: 202, body: {}, afterResponse }))
  expect((await post()).status).toBe(202)
  // Polled, because the later work may still be running when the client has its answer.
  await expect.poll(() => reportError.mock.calls).toEqual([['work after response', 'declined']])
  // The route's promise must settle before the later work begins, so whoever awaits it is not held
  // up.
  expect(finished).toHaveBeenCalledBefore(afterResponse)
})

const ORIGIN = 'http://127.0.0.1:43120'
/**
 * A page's read without an Origin header, judged by its fetch mark and its referrer together.
 */
const pageRead = { 'sec-fetch-site': 'same-origin', referer: `${ORIGIN}/settings` }

it.for<[string, Record<string, string>, string, boolean, boolean]>([
  ['its own origin', { origin: ORIGIN }, '::ffff:127.0.0.1', true, true],
  ['a same-origin referrer', pageRead, '127.0.0.1', true, false],
  ['a referrer alone', { referer: ORIGIN }, '127.0.0.1', false, false],
  ['a foreign referrer', { ...pageRead, referer: 'http://127.0.0.1:1/' }, '127.0.0.1', false, false],
  ['a cross-site mark', { origin: ORIGIN, 'sec-fetch-site': 'cross-site' }, '127.0.0.1', false, false],
  ['another host', { origin: ORIGIN, host: 'localhost:43120' }, '127.0.0.1', false, false],
  ['another machine', { origin: ORIGIN }, '192.0.2.10', false, false],
])('judges a read and a change with %s', ([, headers, remoteAddress, read, change]) => {
  const request = { headers: { host: '127.0.0.1:43120', ...headers }, socket: { remoteAddress } }
  expect([false, true].map((mutation) => isSameOriginLoopbackRequest(request, ORIGIN, mutation))).toEqual([
    read,
    change,
  ])
})

// 80 is the default port of http, so neither header names it, and the origin built from the number
// must still match.
it('knows its page on port 80 too, which browsers leave out', () => {
  const request = {
    headers: { host: '127.0.0.1', origin: 'http://127.0.0.1' },
    socket: { remoteAddress: '127.0.0.1' },
  }
  expect(isSameOriginLoopbackRequest(request, desktopLoopbackOrigin(80), true)).toBe(true)
})
