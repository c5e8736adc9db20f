import { Readable, Writable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { type ClientRequest, net } from 'electron'

interface Answer {
  readonly status: number
  readonly headers: Record<string, string>
  readonly body?: Readable
}

/**
 * A request on the platform's network stack that answers a redirect with that redirect. `net.fetch` cannot:
 * it either follows without saying where to, or fails. It also throws outside its promise on a response header
 * that is not Latin-1, so only the headers that are needed are passed on here.
 */
export async function requestWithoutFollowing(url: string, init: RequestInit): Promise<Response> {
  const { method, cache, signal } = init
  signal?.throwIfAborted()
  const headers = Object.fromEntries(new Headers(init.headers))
  const request = net.request({ url, method, headers, cache, redirect: 'manual' })
  const end = () => {
    signal?.removeEventListener('abort', end)
    request.abort()
  }
  signal?.addEventListener('abort', end)

  const { body, ...head } = await send(request).catch((cause: unknown) => {
    end()
    throw cause
  })
  if (head.status !== 200 || !body) {
    end()
    return new Response(null, head)
  }
  // A failure reaches the reader through the stream, and the reader's cancellation reaches the request.
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>()
  pipeline(body, Writable.fromWeb(writable)).then(end, end)
  return new Response(readable, head)
}

function send(request: ClientRequest): Promise<Answer> {
  return new Promise((resolve, reject) => {
    request.on('redirect', (status, _method, location) => resolve({ status, headers: { location } }))
    request.on('response', (response) => {
      const length = response.headers['content-length']
      resolve({
        status: response.statusCode,
        headers: length ? { 'content-length': String(length) } : {},
        // The declarations leave out that it is a stream.
        body: response instanceof Readable ? response : undefined,
      })
    })
    request.on('error', reject)
    request.on('abort', () => reject(new DOMException('The request was aborted.', 'AbortError')))
    request.end()
  })
}
