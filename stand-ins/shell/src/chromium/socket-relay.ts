// The protocol can change the headers of every request but a WebSocket upgrade, so upgrades pass through
// this proxy. It relays only a handshake whose random key a page has announced: that names the page which
// asked, and makes the port useless to any other program.
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import { connect } from 'node:net'
import { type Duplex, pipeline } from 'node:stream'
import type { RequestHeaders } from './navigation.ts'

export interface Handshake {
  url: string
  headersFor(headers: RequestHeaders): Promise<RequestHeaders | undefined>
}

/** A busy page announces its handshake late. */
const ANNOUNCEMENT_WAIT_MS = 60_000

const meetings = new Map<string, PromiseWithResolvers<Handshake | undefined>>()
let port: Promise<number> | undefined

export function announceHandshake(key: string, handshake: Handshake): void {
  meeting(key).resolve(handshake)
}

export function socketRelayPort(): Promise<number> {
  port ??= listen()
  return port
}

/** The announcement and the handshake arrive in either order. */
function meeting(key: string): PromiseWithResolvers<Handshake | undefined> {
  const known = meetings.get(key)
  if (known) return known
  const created = Promise.withResolvers<Handshake | undefined>()
  meetings.set(key, created)
  setTimeout(() => {
    meetings.delete(key)
    created.resolve(undefined)
  }, ANNOUNCEMENT_WAIT_MS)
  return created
}

async function listen(): Promise<number> {
  const server = createServer((_request, response) => response.writeHead(403).end())
  server.on('connect', (_request, socket) => {
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n')
    server.emit('connection', socket)
  })
  server.on('upgrade', (request, socket) => {
    socket.on('error', () => {})
    void relay(request, socket)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  if (!address || typeof address === 'string') throw new Error('The WebSocket relay has no port')
  return address.port
}

async function relay({ headers, rawHeaders }: IncomingMessage, socket: Duplex): Promise<void> {
  const key = headers['sec-websocket-key'] ?? ''
  const handshake = await meeting(key).promise
  meetings.delete(key)
  const sent = rawHeaders.flatMap((name, index) => (index % 2 ? [] : [[name, rawHeaders[index + 1]]]))
  const chosen = await handshake?.headersFor(Object.fromEntries(sent))
  if (!handshake || !chosen) return void socket.destroy()

  const url = new URL(handshake.url)
  const host = url.hostname.replace(/^\[|\]$/g, '')
  const upstream = connect({ host, port: Number(url.port || 80), noDelay: true })
  const lines = Object.entries(chosen).map(([name, value]) => `${name}: ${value}\r\n`)
  upstream.write(`GET ${url.pathname}${url.search} HTTP/1.1\r\n${lines.join('')}\r\n`)
  pipeline(socket, upstream, socket, () => {})
}
