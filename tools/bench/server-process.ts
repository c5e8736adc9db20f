/*
 * Runs one server in a process of its own, for a parent that talks to it over Node's IPC channel.
 * The first message is an order that says which kind of server to start; the reply is the port it
 * listens on. Later messages are ignored, and the process ends when the parent disconnects.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { connect, type Server } from 'node:net'
import { createServer as createTlsServer } from 'node:tls'
import { Context } from '@tarnel-ai/korvel'
import { WebServer } from '@tarnel-ai/tovu-host-webserver'
import { LanHttpsIngress, type LanHttpsIngressOptions } from '../../desktop/src/host/lan/ingress.ts'
import { createDesktopBrowserAccess } from '../../desktop/src/host/web/browser-access.ts'
import { DesktopWebServer } from '../../desktop/src/host/web/server.ts'

export type ServerOrder =
  /** Behind the gate when there is a token. */
  | { kind: 'route'; token?: string }
  | { kind: 'download'; mebibytes: number }
  | { kind: 'pipe'; key: string; cert: string; targetPort: number }
  | ({ kind: 'edge' } & LanHttpsIngressOptions)

async function listen(server: Server): Promise<unknown> {
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  return typeof address === 'object' && address?.port
}

async function serve(order: ServerOrder): Promise<unknown> {
  switch (order.kind) {
    case 'route': {
      const ctx = new Context()
      // An empty token counts as none, and then the plain WebServer runs without the gate.
      if (order.token) ctx.provide('desktopBrowserAccess', createDesktopBrowserAccess(false, order.token))
      await ctx.plugin(order.token ? DesktopWebServer : WebServer, { host: '127.0.0.1', port: 0 })
      ctx.webServer.register({ kind: 'exact', path: '/', handler: (_, response) => void response.end('ok') })
      return ctx.webServer.port
    }
    case 'download': {
      // Filled once and shared by the requests: an order of 2 mebibytes sends 2,097,152 bytes each
      // time.
      const body = Buffer.alloc(order.mebibytes * 1024 * 1024, 'x')
      return listen(createServer((_, response) => response.end(body)))
    }
    case 'pipe':
      // TLS ends here: the decrypted bytes go on to `targetPort`, and its answers return through
      // the same socket.
      return listen(
        createTlsServer(order, (socket) => socket.pipe(connect(order.targetPort, '127.0.0.1')).pipe(socket)),
      )
    case 'edge':
      return (await new LanHttpsIngress(order).setEnabled(true)).actualPort
  }
}

process.once('message', async (order: ServerOrder) => process.send?.(await serve(order)))
process.once('disconnect', () => process.exit())
