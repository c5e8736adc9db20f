/*
 * Puts real TLS clients in front of a running LAN edge, with a loopback server behind it, and
 * checks what each side sees. edgeBefore builds that chain: it serves the given listener, takes
 * the shared certificate, attaches a runtime to the loopback port and switches it on. Tests of the
 * runtime's states use lanRuntime directly, which also stops the runtime when the test ends. Where
 * an HTTP client would tidy up or refuse the bytes in question, a test writes them to the socket
 * itself.
 */
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import type { IncomingHttpHeaders, RequestListener, ServerResponse } from 'node:http'
import { get } from 'node:https'
import { connect as connectPlain } from 'node:net'
import { text } from 'node:stream/consumers'
import { connect } from 'node:tls'
import { promisify } from 'node:util'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { type SendOptions, send, serve } from '../../../testing/http.ts'
import { testKeyProtector } from '../../../testing/key-protector.ts'
import { requireProgram } from '../../../testing/programs.ts'
import { onceAsync } from '../../contracts/single-run.ts'
import { desktopWebView } from '../settings/web-view.ts'
import { desktopLanAddresses } from './addresses.ts'
import { createLanHttpsCertificate } from './authority/certificate.ts'
import type { DesktopLanHttpsCertificateResult } from './certificate-types.ts'
import { DesktopLanHttpsRuntime, type DesktopLanHttpsRuntimeOptions } from './runtime.ts'

const addresses = ['127.0.0.1']
/**
 * Wrapped in onceAsync so that the tests share one certificate and do not each generate keys.
 */
const material = onceAsync(() => createLanHttpsCertificate(temporaryFolder(), addresses, testKeyProtector))

function lanRuntime(targetPort: number, options: Partial<DesktopLanHttpsRuntimeOptions>) {
  const lan = new DesktopLanHttpsRuntime({ addresses, ...options })
  lan.attach(targetPort)
  onTestFinished(async () => void (await lan.stop()))
  return lan
}

async function edgeBefore(listener?: RequestListener) {
  const loopback = await serve(listener)
  const certificate = await material()
  const lan = lanRuntime(loopback.port, { certificate })
  const port = (await lan.setEnabled(true)).actualPort ?? 0
  const [url, ca] = [`https://127.0.0.1:${port}/`, certificate.caCertificate]
  // Head and early bytes go out in one write, so the early ones can reach the edge together with
  // the head, before any answer to it.
  const upgrade = (headers: string, early = '') => {
    const socket = connect({ host: '127.0.0.1', port, ca })
    socket.write(`GET /events HTTP/1.1\r\nConnection: upgrade\r\nUpgrade: echo\r\n${headers}\r\n\r\n${early}`)
    return socket
  }
  return {
    lan,
    loopback,
    port,
    url,
    ca,
    upgrade,
    request: (options?: SendOptions) => send(url, { ...options, ca }),
  }
}

it('samples the external IPv4 addresses, each once and in text order', () => {
  const entry = (address: string, internal = false) => ({ address, internal, family: 'IPv4' as const })
  const sample = desktopLanAddresses({
    en1: [entry('192.168.1.20'), entry('10.0.0.8'), entry('192.168.001.21')],
    lo0: [entry('127.0.0.1', true)],
    en0: [entry('192.168.1.20'), { address: 'fe80::1', internal: false, family: 'IPv6' }],
  })
  expect(sample).toEqual(['10.0.0.8', '192.168.1.20'])
})

it('relays a large body without the headers that claim an identity, and secures the cookies', async () => {
  let seen: IncomingHttpHeaders = {}
  const edge = await edgeBefore((request, response) => {
    seen = request.headers
    // The second cookie already has the attribute, in lower case, and must not get it twice. In
    // the third, secure is only the value, so the attribute is still added.
    response.setHeader('set-cookie', ['sid=one; HttpOnly', 'theme=dark; secure', 'name=secure'])
    request.pipe(response)
  })
  const body = 'x'.repeat(2 * 1024 * 1024)
  const claims = { 'X-Tovu-Desktop-Renderer': 'token', forwarded: 'for=a', 'x-forwarded-host': 'b' }
  const answer = await edge.request({ method: 'POST', body, headers: { ...claims, cookie: 'sid=one' } })

  // Compared outside the matcher, so a failure does not print two bodies of 2 MiB.
  expect(answer.text === body).toBe(true)
  expect(answer.headers['set-cookie']).toEqual([
    'sid=one; HttpOnly; Secure',
    'theme=dark; secure',
    'name=secure; Secure',
  ])
  expect(seen).toMatchObject({ host: `127.0.0.1:${edge.port}`, cookie: 'sid=one' })
  expect(Object.keys(seen).filter((name) => /forwarded|renderer/.test(name))).toEqual([])
})

it('passes on an early refusal of a large upload, and takes the rest off the browser', async () => {
  const edge = await edgeBefore((_, response) => response.writeHead(400, { 'content-length': 2 }).end('no'))
  const upload = Buffer.alloc(20 * 1024 * 1024)
  const socket = connect({ host: '127.0.0.1', port: edge.port, ca: edge.ca })
  // Like curl, this names no `connection`; like Chromium, it reads nothing until it has sent everything.
  socket.write(`POST / HTTP/1.1\r\nHost: 127.0.0.1\r\nContent-Length: ${upload.length}\r\n\r\n`)
  socket.write(upload)
  // A second request on the same connection can be answered only once the edge has taken all 20
  // MiB of the first body off it.
  socket.write('GET / HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: close\r\n\r\n')
  // Nothing has read from the socket yet, so drain shows that the upload went out although the
  // early answer lay unread.
  await once(socket, 'drain')
  expect(await text(socket)).toMatch(/^HTTP\/1.1 400 .*noHTTP\/1.1 400 .*Connection: close\r\n\r\nno$/s)
})

it('is trusted by curl with the authority as its only root', async (context) => {
  const curl = requireProgram('curl', context)
  const { url, ca } = await edgeBefore((_, response) => response.end('hello'))
  const cwd = temporaryFolder({ 'ca.pem': ca })
  const { stdout } = await promisify(execFile)(curl, ['-sS', '--noproxy', '*', '--cacert', 'ca.pem', url], {
    cwd,
  })
  expect(stdout).toBe('hello')
})

it('refuses other hosts and cross-site requests before the loopback server hears of them', async () => {
  const listener = vi.fn()
  const edge = await edgeBefore(listener)
  const hosts = [
    '10.0.0.9',
    'localhost',
    '127.0.0.01',
    '127.0.0.1:0443',
    '127.0.0.1:65536',
    '127.0.0.1.evil.test',
  ]
  // The last case leaves the host alone. Its header is split at the comma, trimmed and compared in
  // lower case, so the second value is found.
  for (const headers of [...hosts.map((host) => ({ host })), { 'sec-fetch-site': 'none, Cross-Site' }]) {
    expect(await edge.request({ headers })).toMatchObject({ status: 403, text: 'forbidden' })
  }
  expect(await text(edge.upgrade('Host: 127.0.0.1\r\nHost: evil.test'))).toMatch(
    /^HTTP\/1.1 403 Forbidden\r\n.*\r\n\r\nforbidden$/s,
  )
  expect(listener).not.toHaveBeenCalled()
})

it('streams events as they come, and drops the loopback request when the browser leaves', async () => {
  const closed = Promise.withResolvers<void>()
  const opened = Promise.withResolvers<ServerResponse>()
  const { url, ca } = await edgeBefore((_, response) => {
    // Without flushHeaders the head would wait for the first body bytes, and the client's response
    // event, awaited before anything is written, would not come.
    response.on('close', closed.resolve).flushHeaders()
    opened.resolve(response)
  })
  const [answer] = await once(get(url, { ca }), 'response')
  const events = await opened.promise
  events.write('data: 1\n\n')
  expect(String(await once(answer, 'data'))).toBe('data: 1\n\n')
  answer.destroy()
  await closed.promise
})

it('joins an upgrade both ways until the edge is switched off', async () => {
  const edge = await edgeBefore()
  edge.loopback.server.on('upgrade', (request, socket, head) => {
    // The answer is bare text and no HTTP head, so the expected string also shows that the edge
    // adds nothing of its own to the stream.
    socket.write(`${Object.keys(request.headers)}|${head}`)
    socket.on('error', () => {}).pipe(socket)
  })
  const socket = edge.upgrade(
    'Host: 127.0.0.1\r\nx-tovu-desktop-renderer: token\r\nx-forwarded-for: a',
    'early',
  )
  let received = ''
  socket.on('error', () => {}).on('data', (chunk) => (received += chunk))
  // Waiting for the first answer keeps the next write apart from the bytes that travelled with the
  // head.
  await vi.waitUntil(() => received, 10_000)
  socket.write(' later')
  await expect.poll(() => received, { timeout: 10_000 }).toBe('connection,upgrade,host|early later')

  // The close listener is attached before stop is called, so the event cannot be missed.
  await Promise.all([new Promise((resolve) => socket.once('close', resolve)), edge.lan.stop()])
})

it('outlives garbage, resets and a loopback server that is gone', async () => {
  const edge = await edgeBefore()
  edge.loopback.server.close()
  const plain = connectPlain(edge.port, '127.0.0.1').on('error', () => {})
  await new Promise((resolve) => plain.end('not TLS').resume().once('close', resolve))
  // One host is admitted and one refused, so the reset strikes both the relay and the refusal. The
  // raw socket is kept at hand because a reset is sent on the TCP connection beneath TLS.
  for (const host of ['127.0.0.1', 'evil.test']) {
    const raw = connectPlain(edge.port, '127.0.0.1')
    const socket = connect({ socket: raw, host: '127.0.0.1', ca: edge.ca }).on('error', () => {})
    await new Promise((resolve) =>
      socket.write(`GET / HTTP/1.1\r\nHost: ${host}\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n`, resolve),
    )
    raw.resetAndDestroy()
  }

  expect(await edge.request()).toMatchObject({ status: 502, text: 'bad gateway' })
  expect(await text(edge.upgrade('Host: 127.0.0.1'))).toMatch(/^HTTP\/1.1 502 Bad Gateway\r\n/)
})

it('outlives heads that Node parses but will not send, in both directions', async () => {
  const heads: Record<string, string> = {
    '/trailer': 'Trailer: x',
    '/download': 'Content-Disposition: attachment; filename="café"',
  }
  // Written to the socket directly, because Node's own response object would reject the Trailer
  // head. In latin1 the é is a single byte.
  const edge = await edgeBefore(({ socket, url = '' }) =>
    socket.end(`HTTP/1.1 200 OK\r\nContent-Length: 2\r\n${heads[url]}\r\n\r\nok`, 'latin1'),
  )
  const raw = connect({ host: '127.0.0.1', port: edge.port, ca: edge.ca })
  raw.write('GET / HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: close\r\nTrailer: x\r\n\r\n')
  expect(await text(raw)).toMatch(/^HTTP\/1.1 502 /)

  // Here the edge fails while passing on an answer, and the browser's connection is cut; in the
  // request direction above it could still answer 502.
  await expect(send(`${edge.url}trailer`, { ca: edge.ca })).rejects.toMatchObject({ code: 'ECONNRESET' })
  expect(await send(`${edge.url}download`, { ca: edge.ca })).toMatchObject({
    text: 'ok',
    headers: { 'content-disposition': 'attachment; filename="café"' },
  })
})

it('asks for a certificate only when wanted, and again until it has one', async () => {
  const prepareCertificate = vi
    .fn<() => Promise<DesktopLanHttpsCertificateResult>>()
    .mockResolvedValueOnce({ failureCode: 'certificate-state' })
    .mockRejectedValueOnce(new Error('channel closed'))
    .mockResolvedValueOnce({ certificate: await material() })
  const lan = lanRuntime(43120, { prepareCertificate })
  expect(await lan.stop()).toMatchObject({ state: 'inactive', caFingerprint: null })
  expect(await lan.setEnabled(true)).toMatchObject({ state: 'failed', errorCode: 'certificate-state' })
  expect(await lan.setEnabled(true)).toMatchObject({ state: 'failed', errorCode: 'certificate-unavailable' })

  // Both calls are made before either settles; the equal ports show that they ended at one
  // listener.
  const [first, second] = await Promise.all([lan.setEnabled(true), lan.setEnabled(true)])
  expect([first.state, first.errorCode, second.actualPort]).toEqual(['ready', null, first.actualPort])
  await lan.stop()
  expect((await lan.setEnabled(true)).state).toBe('ready')
  // Two failures and one success: neither the stop at the start nor switching on again after a
  // stop asks for a certificate.
  expect(prepareCertificate).toHaveBeenCalledTimes(3)
  expect(() => lan.attach(43121)).toThrow('already attached to another port')
})

it('opens no listener when it is switched off while the certificate is being made', async () => {
  const answer = Promise.withResolvers<DesktopLanHttpsCertificateResult>()
  const lan = lanRuntime(43120, { prepareCertificate: () => answer.promise })
  const on = lan.setEnabled(true)
  // The stop must come while the certificate is still pending, so the test waits for the starting
  // state first.
  await vi.waitUntil(() => lan.snapshot().state === 'starting')
  const off = lan.stop()
  answer.resolve({ certificate: await material() })
  expect([(await on).state, (await off).state]).toEqual(['inactive', 'inactive'])
})

it('reports a port that is taken as a failed state', async () => {
  // This edge holds its port until the test ends, so the second listener cannot bind it.
  const { port } = await edgeBefore()
  const lan = lanRuntime(43120, { certificate: await material(), requestedPort: port })
  expect(await lan.setEnabled(true)).toMatchObject({
    state: 'failed',
    actualPort: null,
    errorCode: 'EADDRINUSE',
  })
  expect(await lan.stop()).toMatchObject({ state: 'inactive', errorCode: null })
})

it('advertises no more addresses than the settings page accepts', () => {
  // The addresses end in 1 to 40 and the list is cut at 32, so the last one shown is 10.0.0.32.
  // The token is added to the page URLs but not to those of the CA certificate.
  const many = Array.from({ length: 40 }, (_, index) => `10.0.0.${index + 1}`)
  const snapshot = {
    state: 'ready',
    actualPort: 8443,
    addresses: many,
    caFingerprint: '',
    errorCode: null,
  } as const
  const { lanUrls, lanCaUrls } = desktopWebView(1, snapshot, (url) => `${url}?token=t`)
  expect([lanUrls.length, lanUrls.at(-1)]).toEqual([32, 'https://10.0.0.32:8443/?token=t'])
  expect(lanCaUrls.at(-1)).toBe('https://10.0.0.32:8443/.well-known/tovu-desktop-ca.crt')
})
