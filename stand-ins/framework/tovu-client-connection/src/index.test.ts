/*
 * Runs HostConnection on a real web server and checks whom it lets in. The first half follows the
 * token address over HTTP until it yields a cookie. The second half passes that cookie in
 * hand-made headers straight to requestRejection, which allows hosts and origins that the server
 * does not have.
 */
import { Context } from '@tarnel-ai/korvel'
import { HostConnection } from '@tarnel-ai/tovu-client-connection'
import { WebServer } from '@tarnel-ai/tovu-host-webserver'
import { expect, onTestFinished, test } from 'vitest'

test('trades the token for a cookie, which counts only on a trusted host and from the same origin', async () => {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(WebServer)
  await ctx.plugin(HostConnection)
  const { connection, webServer } = ctx
  webServer.registerFallback(connection.guard((_request, response) => void response.end()))
  connection.trustHosts(['192.168.1.5'])
  const host = `127.0.0.1:${webServer.port}`

  const url = connection.authenticatedUrl(`http://${host}/elsewhere?x=1`)
  // The path and query of the given address are dropped, and 32 random bytes make 43 base64url
  // characters.
  expect(url).toMatch(/:\d+\/\?token=[\w-]{43}$/)
  expect((await fetch(`${url}x`)).status).toBe(401)
  // Following the redirect would hide the 303 and its cookie.
  const { status, headers } = await fetch(url, { redirect: 'manual' })
  expect([status, headers.get('location')]).toEqual([303, '/'])
  const [cookie, ...attributes] = headers.get('set-cookie')?.split('; ') ?? []
  expect(attributes).toEqual(['Path=/', 'HttpOnly', 'SameSite=Strict'])

  // Host and origin are judged before the cookie, so a foreign host gets 403 even when it sends
  // none.
  for (const [sent, rejection] of [
    [{ host, cookie: `other=1; ${cookie}`, origin: `http://${host}` }, undefined],
    [{ host: '192.168.1.5:8443', cookie, origin: 'https://192.168.1.5:8443' }, undefined],
    [{ host }, 401],
    [{ host, cookie: `${cookie}x` }, 401],
    [{ host: 'rebound.example' }, 403],
    [{ host: '192.168.1.6:8443', cookie }, 403],
    [{ host, cookie, 'sec-fetch-site': 'cross-site' }, 403],
    [{ host, cookie, origin: 'http://127.0.0.1:1' }, 403],
  ] as const) {
    expect(connection.requestRejection({ headers: sent }), JSON.stringify(sent)).toBe(rejection)
  }
})
