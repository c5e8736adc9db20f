import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'

export interface ReceivedRequest {
  readonly method: string
  readonly path: string
  readonly query: URLSearchParams
  readonly headers: IncomingHttpHeaders
  readonly body: Buffer
  /** The body as JSON, or undefined when it is none. */
  readonly json: unknown
}

export interface Answer {
  /** 200 by default. */
  readonly status?: number
  readonly headers?: Readonly<Record<string, string>>
  readonly json?: unknown
  readonly body?: string | Uint8Array
}

/** Gives nothing for a request that it does not know, which is answered with 404. */
export type Handler = (request: ReceivedRequest) => Answer | undefined | Promise<Answer | undefined>

/** A wrong answer, no answer ever (`hang`), or a broken connection (`drop`). */
export type Fault = Answer | 'hang' | 'drop'

export interface FaultScope {
  /** Only requests whose path begins like this. */
  readonly path?: string
  /** Only so many requests. By default all, until `recover`. */
  readonly times?: number
}

export interface LocalService {
  /** Without a trailing slash. */
  readonly origin: string
  /** Everything received, failed requests included, in order. */
  readonly requests: readonly ReceivedRequest[]
  fail(fault: Fault, scope?: FaultScope): void
  recover(): void
  /** Also ends the requests that hang. */
  close(): Promise<void>
}

/** Serves the handler on loopback. */
export async function startLocalService(handler: Handler, { port = 0 } = {}): Promise<LocalService> {
  const requests: ReceivedRequest[] = []
  let faults: { fault: Fault; path: string; times: number }[] = []

  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = await receive(incoming)
    requests.push(request)
    const due = faults.find(({ path, times }) => times > 0 && request.path.startsWith(path))
    if (due) due.times -= 1
    const answer = due?.fault ?? (await handler(request)) ?? { status: 404 }
    if (answer === 'drop') response.destroy()
    else if (answer !== 'hang') send(response, answer)
  }

  const server = createServer((incoming, response) => {
    serve(incoming, response).catch((cause: unknown) => send(response, { status: 500, body: String(cause) }))
  })
  await once(server.listen(port, '127.0.0.1'), 'listening')
  const address = server.address()
  return {
    origin: `http://127.0.0.1:${typeof address === 'object' ? address?.port : port}`,
    requests,
    fail(fault, { path = '/', times = Number.POSITIVE_INFINITY } = {}) {
      faults.push({ fault, path, times })
    },
    recover() {
      faults = []
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

async function receive(incoming: IncomingMessage): Promise<ReceivedRequest> {
  const { pathname: path, searchParams: query } = new URL(incoming.url ?? '/', 'http://127.0.0.1')
  const body = await buffer(incoming)
  return {
    method: incoming.method ?? 'GET',
    path,
    query,
    headers: incoming.headers,
    body,
    json: parseJson(body),
  }
}

function parseJson(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString())
  } catch {
    return undefined
  }
}

function send(response: ServerResponse, { status = 200, headers = {}, json, body }: Answer): void {
  response.statusCode = status
  if (json !== undefined) response.setHeader('content-type', 'application/json')
  for (const [name, value] of Object.entries(headers)) response.setHeader(name, value)
  response.end(json === undefined ? body : JSON.stringify(json))
}
