import { type OutgoingHttpHeaders, type ServerResponse, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'

export const JSON_CONTENT_TYPE = 'application/json; charset=utf-8'
export const TEXT_CONTENT_TYPE = 'text/plain; charset=utf-8'

/** Keeps an answer out of every cache, and its type from being guessed. */
export function privateHeaders(contentType: string): OutgoingHttpHeaders {
  return { 'cache-control': 'no-store', 'content-type': contentType, 'x-content-type-options': 'nosniff' }
}

/** An answer with no header beyond the given ones. */
export function answerBare(
  response: ServerResponse,
  status: number,
  text?: string,
  headers: OutgoingHttpHeaders = {},
): void {
  response.statusCode = status
  for (const [name, value] of Object.entries(headers)) {
    if (value !== undefined) response.setHeader(name, value)
  }
  response.end(text)
}

export function answerJson(
  response: ServerResponse,
  status: number,
  body: object,
  headers?: OutgoingHttpHeaders,
): void {
  answerBare(response, status, JSON.stringify(body), { ...privateHeaders(JSON_CONTENT_TYPE), ...headers })
}

export function answerText(response: ServerResponse, status: number, text: string): void {
  const length = { 'content-length': Buffer.byteLength(text) }
  answerBare(response, status, text, { ...privateHeaders(TEXT_CONTENT_TYPE), ...length })
}

/** Refuses an upgrade on its raw connection, and closes that. */
export function refuseUpgrade(
  socket: Duplex,
  status: number,
  text: string,
  headers: Record<string, string> = { 'Content-Type': TEXT_CONTENT_TYPE },
): void {
  // The server no longer listens to an upgraded socket, so a peer's reset would end the process.
  socket.on('error', () => socket.destroy())
  const lines = [
    `HTTP/1.1 ${status} ${STATUS_CODES[status]}`,
    'Connection: close',
    ...Object.entries(headers).map(([name, value]) => `${name}: ${value}`),
    `Content-Length: ${Buffer.byteLength(text)}`,
  ]
  socket.end(`${lines.join('\r\n')}\r\n\r\n${text}`, () => socket.destroy())
}
