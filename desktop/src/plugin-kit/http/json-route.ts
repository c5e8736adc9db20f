// The one way to serve a private JSON route. An answer holds a fixed text; the cause goes to the log.
import type { IncomingMessage, ServerResponse } from 'node:http'
import { hasExactKeys } from '../../contracts/records.ts'
import type { DesktopSettingsErrorResponse } from '../../contracts/settings-view.ts'
import { answerJson } from './answers.ts'
import { BodyTooLargeError, hasJsonMediaType, readJsonBody } from './body.ts'
import { isSameOriginLoopbackRequest } from './origin.ts'

/**
 * 16384 bytes. The limit is applied to the declared length and again while the body is read, so a
 * declared 16384 passes and 16385 is answered with 413.
 */
export const MAX_SETTINGS_BODY_BYTES = 16 * 1024

export interface JsonRouteScope {
  readonly expectedOrigin: string
  reportError(operation: string, cause: unknown): void
}

export interface JsonOutcome {
  /** 200 unless given. */
  readonly status?: number
  readonly body: object
  /** Work that would cut the answer off, such as a restart. */
  readonly afterResponse?: (() => void | Promise<void>) | undefined
}

export interface JsonOperation<Input> {
  /** Completes "failed to ..." in the log. */
  readonly operation: string | ((input: Input) => string)
  /** For an operation that can fail before it is answered. */
  readonly failure?: readonly [status: number, text: string]
  run(input: Input): JsonOutcome | Promise<JsonOutcome>
}

export interface JsonRoute<Input> extends JsonOperation<Input> {
  /** Nothing refuses the body with 400 and the `invalid` text. */
  parse(body: unknown): Input | undefined
  readonly invalid: string
}

/** The body of a route that takes no parameter: exactly `{}`. */
export function parseEmptyBody(body: unknown): null | undefined {
  return hasExactKeys(body, []) ? null : undefined
}

/**
 * Reads no body and hands `run` a null input, so a GET route needs neither `parse` nor an
 * `invalid` text.
 */
export async function serveJsonRead(
  request: IncomingMessage,
  response: ServerResponse,
  scope: JsonRouteScope,
  route: JsonOperation<null>,
): Promise<void> {
  if (admit(request, response, scope, 'GET')) await perform(response, scope, route, null)
}

export async function serveJsonRoute<Input>(
  request: IncomingMessage,
  response: ServerResponse,
  scope: JsonRouteScope,
  route: JsonRoute<Input>,
): Promise<void> {
  // Method and origin are settled before the body is touched, so a foreign page cannot make the
  // process read or parse anything.
  if (!admit(request, response, scope, 'POST')) return
  if (!hasJsonMediaType(request)) return refuse(response, 415, 'content type must be application/json')

  let body: unknown
  try {
    // Refuses an oversized body before reading it. A chunked request declares no length and passes
    // here, which is why the read below carries the same limit.
    checkDeclaredLength(request.headers['content-length'])
    body = await readJsonBody(request, MAX_SETTINGS_BODY_BYTES)
  } catch (cause) {
    // Only the size error earns 413. Malformed JSON, and the SyntaxError for a length such as
    // `1e3`, end in the 400 below.
    if (cause instanceof BodyTooLargeError) return refuse(response, 413, cause.message)
    return refuse(response, 400, 'invalid JSON request')
  }

  const input = route.parse(body)
  // Compares with undefined, not for falsiness: `parseEmptyBody` returns null for a valid `{}`.
  if (input === undefined) return refuse(response, 400, route.invalid)
  await perform(response, scope, route, input)
}

function admit(
  request: IncomingMessage,
  response: ServerResponse,
  { expectedOrigin }: JsonRouteScope,
  method: 'GET' | 'POST',
): boolean {
  if (request.method !== method) {
    answerJson(response, 405, { error: 'method not allowed' }, { allow: method })
    return false
  }
  // For POST the last argument is true, which makes a matching Origin header mandatory. A GET may
  // instead prove itself by `sec-fetch-site` and its referer.
  if (isSameOriginLoopbackRequest(request, expectedOrigin, method === 'POST')) return true
  refuse(response, 403, 'forbidden')
  return false
}

function checkDeclaredLength(declared: string | undefined): void {
  if (declared === undefined) return
  if (!/^\d+$/.test(declared)) throw new SyntaxError('content length is not a number')
  if (Number(declared) > MAX_SETTINGS_BODY_BYTES) throw new BodyTooLargeError()
}

async function perform<Input>(
  response: ServerResponse,
  scope: JsonRouteScope,
  route: JsonOperation<Input>,
  input: Input,
): Promise<void> {
  const operation = typeof route.operation === 'string' ? route.operation : route.operation(input)
  try {
    // Awaited inside the try, so a synchronous throw and a rejected promise both reach the catch.
    const { status = 200, body, afterResponse } = await route.run(input)
    answerJson(response, status, body)
    if (!afterResponse) return
    const report = (cause: unknown) => scope.reportError(`${operation} after response`, cause)
    // Deferred to a later turn of the event loop, once the answer has been handed over. Starting
    // from a resolved promise turns a synchronous throw into a rejection, so `report` gets either
    // kind; the status already sent stays as it is.
    setImmediate(() => Promise.resolve().then(afterResponse).catch(report))
  } catch (cause) {
    scope.reportError(operation, cause)
    refuse(response, ...(route.failure ?? [500, 'request failed']))
  }
}

function refuse(response: ServerResponse, status: number, error: string): void {
  answerJson(response, status, { error } satisfies DesktopSettingsErrorResponse)
}
