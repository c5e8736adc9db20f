import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'

export type WebHandler = (request: IncomingMessage, response: ServerResponse) => void | Promise<void>

export type WebUpgradeHandler = (
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
) => void | Promise<void>

export interface WebRoute {
  /** A prefix matches its own path and everything below it. */
  kind: 'exact' | 'prefix'
  path: string
  handler: WebHandler
}

export interface WebUpgradeRoute {
  path: string
  handler: WebUpgradeHandler
}

/** Handlers by path. A path has one owner at a time. */
export class RouteTable<Handler> {
  private readonly routes = new Map<string, { handler: Handler }>()

  add(path: string, handler: Handler): () => void {
    if (this.routes.has(path)) throw new Error(`webserver: ${path} is already registered`)
    const route = { handler }
    this.routes.set(path, route)
    return () => {
      if (this.routes.get(path) === route) this.routes.delete(path)
    }
  }

  at(path: string): Handler | undefined {
    return this.routes.get(path)?.handler
  }

  /** The handler of the path itself, else of its closest parent. */
  above(path: string): Handler | undefined {
    for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) {
      const handler = this.at(path.slice(0, end))
      if (handler) return handler
    }
    return this.at('/')
  }
}

/** The request's target as a URL on a placeholder origin, or null when it is not one. */
export function requestUrl(request: Pick<IncomingMessage, 'url'>): URL | null {
  return URL.parse(request.url ?? '/', 'http://host.invalid')
}

export function answer(response: ServerResponse, status: number, type: string, body: string | Buffer): void {
  response.writeHead(status, {
    'cache-control': 'no-store',
    'content-type': type,
    'x-content-type-options': 'nosniff',
  })
  response.end(body)
}

export function answerText(response: ServerResponse, status: number, text: string): void {
  answer(response, status, 'text/plain; charset=utf-8', text)
}
