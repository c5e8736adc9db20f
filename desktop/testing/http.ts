import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type RequestListener, request, type Server } from 'node:http'
import { request as secureRequest } from 'node:https'
import type { Server as NetServer } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'

export interface SendOptions {
  readonly method?: string
  /** Any header can be set, `host` and `origin` too; `undefined` leaves it out. */
  readonly headers?: Record<string, string | undefined>
  readonly body?: string | Uint8Array
  /** The only root to trust, for an `https:` address. */
  readonly ca?: string
}

export interface Answer {
  readonly status: number
  readonly headers: IncomingHttpHeaders
  readonly text: string
}

/** One request on a connection of its own, without the rules that `fetch` imposes on headers. */
export async function send(
  url: string,
  { method, headers = {}, body, ca }: SendOptions = {},
): Promise<Answer> {
  const given = Object.fromEntries(Object.entries(headers).filter(([, value]) => value !== undefined))
  const options = { method, headers: given, agent: false }
  const outgoing = ca ? secureRequest(url, { ...options, ca, servername: '' }) : request(url, options)
  // A server that refuses early may close while the body is still being sent.
  const [incoming] = await once(outgoing.on('error', () => {}).end(body), 'response')
  return { status: incoming.statusCode, headers: incoming.headers, text: String(await buffer(incoming)) }
}

function portOf(server: NetServer): number {
  const address = server.address()
  if (typeof address !== 'object' || !address) throw new Error('the server is not listening')
  return address.port
}

/** A loopback server that is closed when the running test ends. */
export async function serve(
  listener?: RequestListener,
): Promise<{ server: Server; port: number; origin: string }> {
  const server = createServer(listener)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  return { server, port: portOf(server), origin: `http://127.0.0.1:${portOf(server)}` }
}
