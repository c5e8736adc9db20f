/*
 * Exercises the web server over real sockets: who is admitted, which port it ends up on, and how
 * it serves the shared vendor files. A helper starts it in a fresh context with an exact route, a
 * fallback and an upgrade handler, each answering with a text of its own, so the body alone tells
 * which handler ran or whether the gate refused. The access object is provided only after these
 * handlers are registered, which works because the gate looks it up on each request.
 */
import { once } from 'node:events'
import { connect, Server } from 'node:net'
import { text } from 'node:stream/consumers'
import { Context } from '@tarnel-ai/korvel'
import { expect, it, onTestFinished, vi } from 'vitest'
import { openArchivedFilesAsCopies } from '../../../testing/archive-layer.ts'
import { temporaryFolder } from '../../../testing/files.ts'
import { send, serve } from '../../../testing/http.ts'
import { applySharedVendorBundles } from '../routes/shared-vendor.ts'
import { createDesktopBrowserAccess } from './browser-access.ts'
import { DesktopWebServer } from './server.ts'

async function webServer(config: object = {}) {
  const ctx = new Context()
  // Registered before the plugin starts, so that a context whose server refuses to start is
  // disposed of as well.
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(DesktopWebServer, { host: '127.0.0.1', port: 0, ...config })
  ctx.webServer.register({
    kind: 'exact',
    path: '/route',
    handler: (_, response) => void response.end('route'),
  })
  ctx.webServer.registerFallback((_, response) => void response.end('page'))
  ctx.webServer.registerUpgrade({ path: '/socket', handler: (_, socket) => void socket.end('upgraded') })
  return { ctx, port: ctx.webServer.port, origin: `http://127.0.0.1:${ctx.webServer.port}` }
}

it('admits the main window always, and a browser only while allowed and without page markers', async () => {
  const { ctx, origin } = await webServer()
  // While no access object is provided, everyone is admitted, even with a page marker in the URL.
  expect((await send(`${origin}/?tovu-desktop-mode=x`)).text).toBe('page')
  const access = createDesktopBrowserAccess(false)
  ctx.provide('desktopBrowserAccess', access)
  const { name, value: token } = access.rendererHeader

  // The three wrong tokens fail at different points: the one with an extra character and the one
  // made of "é" do not match the pattern, while 43 times "a" matches it and fails the comparison.
  // Of the browser's URLs, "desktop-mode" lacks the prefix and passes, but a marker without a
  // value or with an encoded hyphen is refused.
  const cases: [browsers: boolean, header: string | undefined, target: string, answer: string][] = [
    [false, token, '/?tovu-desktop-mode=advanced', 'page'],
    [false, token, '/route', 'route'],
    [false, undefined, '/', 'forbidden'],
    [false, undefined, '/route', 'forbidden'],
    [false, `${token}a`, '/route', 'forbidden'],
    [false, 'a'.repeat(43), '/route', 'forbidden'],
    [false, 'é'.repeat(43), '/route', 'forbidden'],
    [true, undefined, '/?workspace=one&desktop-mode=x', 'page'],
    [true, undefined, '/?other=1&tovu-desktop-future', 'forbidden'],
    [true, undefined, '/route?tovu%2Ddesktop-mode=x', 'forbidden'],
  ]
  for (const [browsers, header, target, expected] of cases) {
    access.setOrdinaryBrowserEnabled(browsers)
    const answer = await send(origin + target, { headers: { [name]: header } })
    expect([answer.status, answer.text], target).toEqual([expected === 'forbidden' ? 403 : 200, expected])
  }
})

it('gates upgrades too, and outlives a peer that resets before its refusal', async () => {
  const { ctx, port } = await webServer()
  const access = createDesktopBrowserAccess(false)
  ctx.provide('desktopBrowserAccess', access)
  // Writes the request by hand on a bare socket, so that a test can reset the connection or read
  // the raw answer to its end.
  const upgrade = async (token: string) => {
    const socket = connect(port, '127.0.0.1')
    await once(socket, 'connect')
    socket.write(
      `GET /socket HTTP/1.1\r\nHost: a\r\nConnection: upgrade\r\nUpgrade: x\r\nx-tovu-desktop-renderer: ${token}\r\n\r\n`,
    )
    return socket
  }

  ;(await upgrade('wrong')).resetAndDestroy()
  // An answer to this second peer shows that the server survived the reset of the first. Reading
  // to the end also proves that the server closes the connection.
  expect(await text(await upgrade('wrong'))).toBe(
    'HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Length: 9\r\n\r\nforbidden',
  )
  expect(await text(await upgrade(access.rendererHeader.value))).toBe('upgraded')
})

it('moves up from a taken port, and binds nothing but loopback', async () => {
  const taken = await serve()
  const { port } = await webServer({ port: taken.port })
  expect(port - taken.port).toBeGreaterThan(0)
  // The next ports may be taken as well, so the test accepts any of the 32 that the server tries.
  expect(port - taken.port).toBeLessThanOrEqual(32)
  await expect(webServer({ host: '0.0.0.0' })).rejects.toThrow('requires loopback')
})

// A request for 43120 allows 33 attempts, 43120 to 43152, before port 0 leaves the choice to the
// system. After 65535 there is no higher port, so 0 follows at once.
it.for([
  { requested: 43_120, reserved: 2, tried: [43_120, 43_121, 43_122] },
  { requested: 43_120, reserved: 100, tried: [...Array.from({ length: 33 }, (_, i) => 43_120 + i), 0] },
  { requested: 65_535, reserved: 1, tried: [65_535, 0] },
])('leaves a block of $reserved reserved ports at $requested', async ({ requested, reserved, tried }) => {
  const ports: unknown[] = []
  const { listen } = Server.prototype
  // Refuses the reserved block and passes other ports to the real method, which was taken from the
  // prototype before the spy replaced it.
  vi.spyOn(Server.prototype, 'listen').mockImplementation(function (this: Server, ...args: unknown[]) {
    const port = Number(args[0])
    ports.push(port)
    if (port < requested || port >= requested + reserved) return Reflect.apply(listen, this, args)
    const refusal = Object.assign(new Error('permission denied'), { code: 'EACCES' })
    // Emitted on the next tick because a real server also reports a failed listen after the call
    // has returned.
    process.nextTick(() => this.emit('error', refusal))
    return this
  })
  onTestFinished(() => void vi.restoreAllMocks())

  const { origin } = await webServer({ port: requested })
  // Only the beginning is compared, since a port after the block may be in use on this machine and
  // cause more attempts.
  expect(ports.slice(0, tried.length)).toEqual(tried)
  expect((await send(`${origin}/route`)).text).toBe('route')
})

it('serves the plain files of the vendor folder, and nothing around them', async () => {
  const { ctx, origin } = await webServer()
  const files = {
    'vendor/vendor.js': 'kit',
    'vendor/.hidden': 'x',
    'vendor/sub/a.js': 'x',
    'outside.js': 'x',
  }
  applySharedVendorBundles(ctx, `${temporaryFolder(files)}/vendor`)

  const headers = {
    'content-type': 'text/javascript; charset=utf-8',
    'content-length': '3',
    'cache-control': 'no-store',
  }
  expect(await send(`${origin}/desktop-shared/vendor.js?v=1`)).toMatchObject({
    status: 200,
    text: 'kit',
    headers,
  })
  expect(await send(`${origin}/desktop-shared/vendor.js`, { method: 'HEAD' })).toMatchObject({
    text: '',
    headers,
  })
  // Here are an empty name, a hidden file, a folder, a nested file, an encoded way out of the
  // folder and a missing file. The encoded dot is refused too, although its decoded name exists.
  for (const name of ['', '.hidden', 'sub', 'sub/a.js', '..%2Foutside.js', 'vendor%2Ejs', 'missing.js']) {
    expect(await send(`${origin}/desktop-shared/${name}`), name).toMatchObject({
      status: 404,
      text: 'not found',
    })
  }
  // The style sheet has to come before the body and the script after its start. The s flag lets
  // the pattern run across line breaks.
  expect(ctx.webServer.renderIndex('<head></head><body></body>')).toMatch(/vendor\.css.*<body>.*vendor\.js/s)
})

it('still serves an archived asset after the system has swept its temporary files', async () => {
  const { ctx, origin } = await webServer()
  applySharedVendorBundles(ctx, `${temporaryFolder({ 'app.asar/vendor/vendor.js': 'kit' })}/app.asar/vendor`)
  const sweep = openArchivedFilesAsCopies()
  const asset = async () => (await send(`${origin}/desktop-shared/vendor.js`)).text
  expect(await asset()).toBe('kit')
  sweep()
  // Asked again after the sweep, so an answer that still relied on a temporary copy would fail
  // here.
  expect(await asset()).toBe('kit')
})
