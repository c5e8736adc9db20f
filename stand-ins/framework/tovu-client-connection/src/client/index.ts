import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import {
  CALL_PREFIX,
  CHANGES_PATH,
  type RemoteMethod,
  type RemoteParams,
  type RemoteResult,
  type RemoteValue,
} from '../wire.ts'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    connection: ClientConnection
  }
}

export interface Watch {
  /** Resolves once a result that is newer than this call has been delivered, or the attempt has failed. */
  refresh(): Promise<void>
  stop(): void
}

export interface ClientConnection {
  /** Rejects with the Host's message when the call fails. */
  call<Method extends RemoteMethod>(
    method: Method,
    params: RemoteParams<Method>,
  ): Promise<RemoteValue<Method>>
  /** Delivers the method's result now and after every change of it. */
  watch<Method extends RemoteMethod>(
    method: Method,
    params: RemoteParams<Method>,
    deliver: (value: RemoteValue<Method>) => void,
  ): Watch
}

const call: ClientConnection['call'] = async (method, params) => {
  const response = await fetch(`${CALL_PREFIX}/${method}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(params),
  })
  if (!response.ok) throw new Error(`${method} failed with HTTP ${response.status}`)
  const result: RemoteResult<RemoteValue<typeof method>> = await response.json()
  if (!result.ok) throw new Error(result.error.message)
  return result.value
}

/** One run at a time and at most one waiting, so that results never arrive out of order. */
function coalesced(run: () => Promise<void>): () => Promise<void> {
  let last = Promise.resolve()
  let waiting = false
  return () => {
    if (waiting) return last
    waiting = true
    last = last.then(() => {
      waiting = false
      return run().catch(console.warn)
    })
    return last
  }
}

export function apply(ctx: ClientContext): void {
  const changes = new EventSource(CHANGES_PATH)
  ctx.effect(() => () => changes.close())
  ctx.provide('connection', {
    call,
    watch(method, params, deliver) {
      const life = new AbortController()
      const { signal } = life
      const refresh = coalesced(async () => {
        const value = await call(method, params)
        if (!signal.aborted) deliver(value)
      })
      // Whatever changed while the stream was down went unannounced.
      changes.addEventListener('open', refresh, { signal })
      changes.addEventListener('message', ({ data }) => data === method && refresh(), { signal })
      void refresh()
      return { refresh, stop: () => life.abort() }
    },
  })
}
