// Carries an admitted request or upgrade to the loopback server, streaming in both directions.
import { request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http'
import { connect } from 'node:net'
import { type Duplex, pipeline } from 'node:stream'
import { attempt, succeeds } from '../../contracts/attempt.ts'
import { DESKTOP_LOOPBACK_HOST } from '../../contracts/network-access.ts'
import { answerText, refuseUpgrade, TEXT_CONTENT_TYPE } from '../../plugin-kit/http/answers.ts'
import { relayedAnswerHeaders, relayedRequestHeaders } from './edge-rules.ts'
import { loopbackAgent } from './loopback-agent.ts'

export interface RelayTarget {
  readonly port: number
  /** Told of every loopback connection, so that switching the edge off can cut it. */
  track(socket: Duplex): void
}

export const RAW_REFUSAL_HEADERS = {
  'Cache-Control': 'no-store',
  'Content-Type': TEXT_CONTENT_TYPE,
  'X-Content-Type-Options': 'nosniff',
}

export function relayRequest(request: IncomingMessage, response: ServerResponse, target: RelayTarget): void {
  const fail = () => {
    if (!response.headersSent) answerText(response, 502, 'bad gateway')
    else if (!response.writableEnded) response.destroy()
  }
  // Node's client throws at some heads that its server has accepted. Given as a list, the head is built
  // here; given as a record, only when the body ends, where the failure would end the Host.
  const outgoing = attempt(() =>
    httpRequest({
      host: DESKTOP_LOOPBACK_HOST,
      port: target.port,
      method: request.method,
      path: request.url,
      headers: relayedRequestHeaders(request.headersDistinct).flat(),
      agent: loopbackAgent,
    }),
  )
  if (!outgoing) {
    fail()
    return
  }

  outgoing.on('socket', target.track).on('error', fail)
  outgoing.on('response', (answer) => {
    const headers = relayedAnswerHeaders(answer.headersDistinct).flat()
    // Node's server is as particular as its client. The `close` that follows drops the loopback request.
    if (response.destroyed || !succeeds(() => response.writeHead(answer.statusCode ?? 502, headers)))
      return void response.destroy()
    // An event stream may stay silent for long after its head. `flushHeaders` would recode that as UTF-8.
    response.write('', 'latin1')
    pipeline(answer, response, () => {})
  })
  response.on('close', () => {
    // A browser reads no answer until its upload is through, so what is left of that is discarded.
    request.unpipe(outgoing).resume()
    outgoing.destroy()
  })
  request.pipe(outgoing)
}

export function relayUpgrade(
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
  target: RelayTarget,
): void {
  socket.pause()
  const upstream = connect(target.port, DESKTOP_LOOPBACK_HOST)
  target.track(upstream)
  let connected = false

  socket.on('error', () => upstream.destroy()).on('close', () => upstream.destroy())
  upstream.on('error', () => {
    if (connected) socket.destroy()
    else refuseUpgrade(socket, 502, 'bad gateway', RAW_REFUSAL_HEADERS)
  })
  upstream.once('connect', () => {
    connected = true
    // Node read the head as Latin-1, so only that gives the same bytes back.
    upstream.write(requestHead(request), 'latin1')
    upstream.write(head)
    socket.pipe(upstream).pipe(socket)
  })
}

function requestHead({ method = 'GET', url = '/', httpVersion, headersDistinct }: IncomingMessage): string {
  const lines = relayedRequestHeaders(headersDistinct).map(([name, value]) => `${name}: ${value}`)
  return [`${method} ${url} HTTP/${httpVersion}`, ...lines, '', ''].join('\r\n')
}
