import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { type Context, Service } from '@tarnel-ai/korvel'
import v from '@tarnel-ai/vettle'
import { type IndexInjection, injectRows } from './injections.ts'
import {
  answerText,
  RouteTable,
  requestUrl,
  type WebHandler,
  type WebRoute,
  type WebUpgradeHandler,
  type WebUpgradeRoute,
} from './routes.ts'

export { answer, answerText, requestUrl } from './routes.ts'
export type { IndexInjection, WebHandler, WebRoute, WebUpgradeHandler, WebUpgradeRoute }

declare module '@tarnel-ai/korvel' {
  interface Services {
    webServer: WebServer
  }
  interface Events {
    /** Listeners append what they want on the index page, each time it is served. */
    'webserver/index-inject'(table: IndexInjection[]): void
  }
}

export interface WebServerConfig {
  host: string
  /** 0 lets the system choose. */
  port: number
}

export class WebServer extends Service {
  static Config = v.object({
    host: v.string().default('127.0.0.1'),
    port: v.number().step(1).min(0).max(65_535).default(0),
  })

  readonly #config: WebServerConfig
  readonly #routes = { exact: new RouteTable<WebHandler>(), prefix: new RouteTable<WebHandler>() }
  readonly #upgrades = new RouteTable<WebUpgradeHandler>()
  readonly #sockets = new Set<Duplex>()
  #listener: Server | undefined

  constructor(ctx: Context, config: WebServerConfig) {
    super(ctx, 'webServer')
    this.#config = config
    ctx.effect(() => () => this.closeListener(), 'webserver: listener')
  }

  get host(): string {
    return this.#config.host
  }

  /** The port that is bound, once the server has started. */
  get port(): number {
    const address = this.#listener?.address()
    return address && typeof address === 'object' ? address.port : this.#config.port
  }

  /** Listens on the port that the configuration holds now. A failed start may be tried again. */
  override async onStart(): Promise<void> {
    const listener = createServer((request, response) => void this.#serve(request, response))
    this.#listener = listener
    listener.on('upgrade', (request, socket, head) => void this.#upgrade(request, socket, head))
    listener.on('connection', (socket) => {
      this.#sockets.add(socket)
      socket.on('close', () => this.#sockets.delete(socket))
    })
    await once(listener.listen(this.#config.port, this.#config.host), 'listening')
  }

  register({ kind, path, handler }: WebRoute): () => void {
    return this.#routes[kind].add(path, handler)
  }

  /** The one handler of every request that no route matches. */
  registerFallback(handler: WebHandler): () => void {
    return this.#routes.prefix.add('/', handler)
  }

  registerUpgrade({ path, handler }: WebUpgradeRoute): () => void {
    return this.#upgrades.add(path, handler)
  }

  /** The page with the given rows and then those of every plugin. */
  renderIndex(page: string, rows: readonly IndexInjection[] = []): string {
    const table = [...rows]
    this.ctx.emit('webserver/index-inject', table)
    return injectRows(page, table)
  }

  /** Also cuts the open connections, since an event stream would never end by itself. */
  protected async closeListener(): Promise<void> {
    const listener = this.#listener
    this.#listener = undefined
    if (!listener) return
    const closed = new Promise((resolve) => listener.close(resolve))
    for (const socket of this.#sockets) socket.destroy()
    await closed
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = requestUrl(request)?.pathname
    if (path === undefined) return answerText(response, 400, 'bad request')
    const handler = this.#routes.exact.at(path) ?? this.#routes.prefix.above(path)
    if (!handler) return answerText(response, 404, 'not found')
    try {
      await handler(request, response)
    } catch (cause) {
      this.ctx.logger.error('webserver: a route handler failed:', path, cause)
      if (!response.headersSent) answerText(response, 500, 'internal server error')
      else if (!response.writableEnded) response.destroy()
    }
  }

  async #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    // An upgraded socket has left the HTTP server's care: a reset by the peer would end the process.
    socket.on('error', () => socket.destroy())
    const handler = this.#upgrades.at(requestUrl(request)?.pathname ?? '')
    if (!handler) return void socket.destroy()
    try {
      await handler(request, socket, head)
    } catch (cause) {
      this.ctx.logger.error('webserver: an upgrade handler failed:', cause)
      socket.destroy()
    }
  }
}

export default WebServer
