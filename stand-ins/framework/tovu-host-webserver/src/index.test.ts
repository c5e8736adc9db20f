/*
 * Tests the web server over real sockets on the loopback address: the order in which routes match,
 * starting again after a failure, and the handling of upgrades. Each server gets its own context,
 * which is disposed when the test finishes, and port 0 keeps servers from clashing.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { Context } from '@tarnel-ai/korvel'
import { expect, onTestFinished, test } from 'vitest'
import { WebServer } from './index.ts'

function createServer(config = { host: '127.0.0.1', port: 0 }) {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  const server = new WebServer(ctx, config)
  const get = async (path: string) => {
    const response = await fetch(`http://127.0.0.1:${server.port}${path}`)
    return `${response.status} ${await response.text()}`
  }
  return { ctx, server, get }
}

test('prefers an exact route, then the longest prefix, then the fallback, and answers for a failing handler', async () => {
  const { server, get } = createServer()
  await server.onStart()
  // The handler answers with its own kind and path, so a reply shows which route was chosen.
  const route = (kind: 'exact' | 'prefix', path: string) =>
    server.register({ kind, path, handler: (_request, response) => void response.end(`${kind} ${path}`) })
  route('prefix', '/a')
  route('prefix', '/a/b')
  const remove = route('exact', '/a/b')
  // Prefixes match whole path segments, so `/a` doesn't cover `/ab`.
  expect(await get('/ab')).toBe('404 not found')
  // The rejection's message must not reach the client, hence the plain 500 expected below.
  server.registerFallback(() => Promise.reject(new Error('a private detail')))

  expect(await Promise.all(['/a/b?q', '/a/b/c', '/a/bc', '/ab'].map(get))).toEqual([
    '200 exact /a/b',
    '200 prefix /a/b',
    '200 prefix /a',
    '500 internal server error',
  ])
  expect(() => route('exact', '/a/b')).toThrow('already registered')
  // With the exact route gone, the same path falls to the longest prefix.
  remove()
  expect(await get('/a/b')).toBe('200 prefix /a/b')
})

test('starts again on the port that the configuration then holds', async () => {
  const first = createServer().server
  await first.onStart()
  const config = { host: '127.0.0.1', port: first.port }
  const { server, get } = createServer(config)
  // The first server still holds the port, so this start has to fail.
  await expect(server.onStart()).rejects.toMatchObject({ code: 'EADDRINUSE' })
  // The server keeps the configuration object itself, so the next start sees the changed port.
  config.port = 0
  await server.onStart()
  expect(server.port).not.toBe(first.port)
  expect(await get('/')).toBe('404 not found')
})

test('destroys an upgrade that nothing matches, and cuts a matched one when it stops', async () => {
  const { ctx, server } = createServer()
  await server.onStart()
  server.registerUpgrade({ path: '/live', handler: (_request, socket) => void socket.write('hello') })
  const upgrade = (path: string) => {
    const socket = connect(server.port, '127.0.0.1')
    // The empty line at the end completes the request headers.
    socket.write(`GET ${path} HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`)
    return socket
  }
  // `text` resolves when the connection ends, so an empty string means it was closed without a
  // reply.
  expect(await text(upgrade('/other'))).toBe('')
  const live = upgrade('/live')
  expect(String(await once(live, 'data'))).toBe('hello')
  // Waiting for both at once has the listener in place before the close event can arrive.
  await Promise.all([ctx.fiber.dispose(), once(live, 'close')])
})
