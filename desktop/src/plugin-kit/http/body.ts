import type { IncomingMessage } from 'node:http'
import { finished } from 'node:stream'

export class BodyTooLargeError extends Error {
  override readonly name = 'BodyTooLargeError'

  constructor() {
    super('request body is too large')
  }
}

export function hasJsonMediaType(request: IncomingMessage): boolean {
  return request.headers['content-type']?.split(';', 1)[0]?.trim().toLowerCase() === 'application/json'
}

/** Fails as soon as the limit is passed. The rest is discarded, not cut off, so the refusal still arrives. */
export function readBody(request: IncomingMessage, maxBytes: number): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = []
    let length = 0
    request.on('data', function collect(chunk: Buffer) {
      length += chunk.length
      if (length <= maxBytes) return void chunks.push(chunk)
      request.off('data', collect)
      reject(new BodyTooLargeError())
    })
    finished(request, (error) => (error ? reject(error) : resolve(Buffer.concat(chunks))))
  })
}

/** An empty body is malformed, unless the route says what it stands for. */
export async function readJsonBody(
  request: IncomingMessage,
  maxBytes: number,
  whenEmpty?: object,
): Promise<unknown> {
  const bytes = await readBody(request, maxBytes)
  return bytes.length === 0 && whenEmpty ? whenEmpty : JSON.parse(bytes.toString('utf8'))
}
