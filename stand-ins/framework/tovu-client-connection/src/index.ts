import type { IncomingMessage, ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { type Context, Service } from '@tarnel-ai/korvel'
import {
  answer,
  answerText,
  requestUrl,
  type WebHandler,
  type WebRoute,
} from '@tarnel-ai/tovu-host-webserver'
import { cookieValues, isSecret, isTrusted, newSecret } from './trust.ts'
import {
  CALL_PREFIX,
  CHANGES_PATH,
  type RemoteMethod,
  type RemoteParams,
  type RemoteResult,
  type RemoteValue,
} from './wire.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    connection: HostConnection
  }
}

/** Decides which browsers may talk to this Host, and carries their calls. Its secrets end with it. */
export class HostConnection extends Service {
  static inject = ['webServer']

  readonly #token = newSecret()
  readonly #session = newSecret()
  readonly #trustedHosts = new Set<readonly string[]>()
  readonly #methods = new Map<string, (params: unknown) => unknown>()
  readonly #streams = new Set<ServerResponse>()

  constructor(ctx: Context) {
    super(ctx, 'connection')
    const mount = (kind: WebRoute['kind'], path: string, handler: WebHandler) =>
      ctx.effect(() => ctx.webServer.register({ kind, path, handler: this.guard(handler) }))
    mount('prefix', CALL_PREFIX, (request, response) => this.#call(request, response))
    mount('exact', CHANGES_PATH, (_request, response) => this.#stream(response))
  }

  /** Cookies ignore ports, so Hosts on one machine need names of their own. */
  get #cookieName(): string {
    return `tovu-session-${this.ctx.webServer.port}`
  }

  /** The status with which to refuse the request, or nothing when it may pass. */
  requestRejection({ headers }: Pick<IncomingMessage, 'headers'>): 401 | 403 | undefined {
    if (!isTrusted(headers, [...this.#trustedHosts].flat())) return 403
    return cookieValues(headers, this.#cookieName).some((value) => isSecret(value, this.#session))
      ? undefined
      : 401
  }

  /** The address at which a browser gets its cookie. */
  authenticatedUrl(url: string): string {
    return new URL(`/?token=${this.#token}`, url).href
  }

  /** Admits requests for these names, besides the loopback ones. */
  trustHosts(hosts: readonly string[]): () => void {
    this.#trustedHosts.add(hosts)
    return () => void this.#trustedHosts.delete(hosts)
  }

  /** The handler, for authenticated requests only. A visit of the authenticated address gets the cookie. */
  guard(handler: WebHandler): WebHandler {
    return (request, response) => {
      const rejection = this.requestRejection(request)
      if (rejection === 403) return answerText(response, 403, 'forbidden')
      if (isSecret(requestUrl(request)?.searchParams.get('token') ?? '', this.#token)) {
        const cookie = `${this.#cookieName}=${this.#session}; Path=/; HttpOnly; SameSite=Strict`
        response.setHeader('set-cookie', cookie).setHeader('location', '/')
        return answerText(response, 303, '')
      }
      return rejection ? answerText(response, 401, 'unauthorized') : handler(request, response)
    }
  }

  /** Answers the Web client's calls of a method. `parse` checks what the page sent. */
  handle<Method extends RemoteMethod>(
    method: Method,
    parse: (params: unknown) => RemoteParams<Method>,
    run: (params: RemoteParams<Method>) => RemoteValue<Method> | Promise<RemoteValue<Method>>,
  ): () => void {
    this.#methods.set(method, (params) => run(parse(params)))
    return () => void this.#methods.delete(method)
  }

  /** Makes the pages that watch the method call it again. */
  changed(method: RemoteMethod): void {
    for (const stream of this.#streams) stream.write(`data: ${method}\n\n`)
  }

  async #call(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const run = this.#methods.get(requestUrl(request)?.pathname.slice(CALL_PREFIX.length + 1) ?? '')
    if (!run) return answerText(response, 404, 'not found')
    if (request.method !== 'POST') return answerText(response, 405, 'method not allowed')
    let result: RemoteResult<unknown>
    try {
      result = { ok: true, value: await run(await json(request)) }
    } catch (cause) {
      result = { ok: false, error: { message: cause instanceof Error ? cause.message : String(cause) } }
    }
    answer(response, 200, 'application/json; charset=utf-8', JSON.stringify(result))
  }

  #stream(response: ServerResponse): void {
    response.writeHead(200, { 'cache-control': 'no-store', 'content-type': 'text/event-stream' })
    response.write('retry: 1000\n\n')
    this.#streams.add(response)
    response.on('close', () => this.#streams.delete(response))
  }
}

export default HostConnection
