import { Deadline } from '../../base/timer.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { isRecord, isWholeNumber } from '../../contracts/records.ts'

export type HostMessage =
  | { readonly kind: 'call'; readonly id: number; readonly method: string; readonly args: readonly unknown[] }
  | { readonly kind: 'result'; readonly id: number; readonly value?: unknown; readonly error?: string }
  | { readonly kind: 'cancel'; readonly id: number }

/** The transport under one end of the channel. */
export interface HostPort {
  /** Throws at once when the transport cannot take the message. */
  send(message: HostMessage): void
  listen(receive: (message: unknown) => void): () => void
}

export interface CallOptions {
  readonly signal?: AbortSignal | undefined
  /** 0 waits for ever, as a call that waits for the user must. */
  readonly timeoutMs?: number
}

type ArgumentsOf<Method> = Method extends (...args: infer Args) => unknown ? Args : never
type ResultOf<Method> = Method extends (...args: never) => infer Result ? Result : never
type Handler<Args, Result> = (args: Args, signal: AbortSignal) => Result | Promise<Result>

/** For a group of methods of which none may be forgotten. */
export type HandlersOf<Served, Names extends keyof Served> = {
  [Name in Names]: Handler<ArgumentsOf<Served[Name]>, ResultOf<Served[Name]>>
}

interface PendingCall {
  resolve(value: unknown): void
  reject(cause: unknown): void
  cleanUp(): void
}

const CLOSED = 'Tovu Host channel closed'

/**
 * One end of the control channel, typed by the methods it serves and those its peer serves. Only JSON
 * crosses: an absent argument arrives as null, and a failure as its message alone.
 */
export class HostRpc<Served, Remote> {
  readonly #port: HostPort
  readonly #timeoutMs: number
  readonly #stopListening: () => void
  readonly #pending = new Map<number, PendingCall>()
  readonly #active = new Map<number, AbortController>()
  readonly #handlers = new Map<string, Handler<never, unknown>>()
  #lastId = 0
  readonly #closing = new AbortController()

  constructor(port: HostPort, timeoutMs = 30_000) {
    this.#port = port
    this.#timeoutMs = timeoutMs
    this.#stopListening = port.listen((message) => this.#receive(message))
  }

  /** Fires when the channel closes. */
  get closed(): AbortSignal {
    return this.#closing.signal
  }

  handle<Name extends keyof Served & string>(
    name: Name,
    handler: Handler<ArgumentsOf<Served[Name]>, ResultOf<Served[Name]>>,
  ): () => void
  handle(name: string, handler: Handler<never, unknown>): () => void {
    if (this.#handlers.has(name)) throw new Error(`Duplicate Host handler: ${name}`)
    this.#handlers.set(name, handler)
    return () => {
      if (this.#handlers.get(name) === handler) this.#handlers.delete(name)
    }
  }

  call<Name extends keyof Remote & string>(
    method: Name,
    args: ArgumentsOf<Remote[Name]>,
    options?: CallOptions,
  ): Promise<ResultOf<Remote[Name]>>
  call(method: string, args: unknown[], options: CallOptions = {}): Promise<unknown> {
    const { signal, timeoutMs = this.#timeoutMs } = options
    if (this.closed.aborted) return Promise.reject(new Error(CLOSED))
    if (signal?.aborted) return Promise.reject(new Error('Tovu Host call cancelled'))

    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      const cancel = () => {
        this.#take(id)?.reject(new Error('Tovu Host call cancelled or timed out'))
        this.#sendQuietly({ kind: 'cancel', id })
      }
      const deadline = new Deadline()
      if (timeoutMs > 0) deadline.start(timeoutMs, cancel)
      signal?.addEventListener('abort', cancel, { once: true })
      const cleanUp = () => {
        deadline.cancel()
        signal?.removeEventListener('abort', cancel)
      }
      this.#pending.set(id, { resolve, reject, cleanUp })
      try {
        this.#port.send({ kind: 'call', id, method, args })
      } catch (cause) {
        this.#take(id)?.reject(cause instanceof Error ? cause : new Error(String(cause)))
      }
    })
  }

  /** Fails every waiting call with the reason. Calls being served run on, but are not answered. */
  close(reason = CLOSED): void {
    if (this.closed.aborted) return
    this.#closing.abort()
    this.#stopListening()
    for (const id of this.#pending.keys()) this.#take(id)?.reject(new Error(reason))
    for (const call of this.#active.values()) call.abort()
    this.#active.clear()
    this.#handlers.clear()
  }

  #take(id: number): PendingCall | undefined {
    const call = this.#pending.get(id)
    this.#pending.delete(id)
    call?.cleanUp()
    return call
  }

  #receive(message: unknown): void {
    if (this.closed.aborted || !isRecord(message)) return
    const { kind, id, method, args, value, error } = message
    if (!isWholeNumber(id, 1)) return

    if (kind === 'result' && typeof error === 'string') this.#take(id)?.reject(new Error(error))
    else if (kind === 'result') this.#take(id)?.resolve(value)
    else if (kind === 'cancel') this.#active.get(id)?.abort()
    else if (kind === 'call' && typeof method === 'string' && Array.isArray(args))
      void this.#serve(id, method, args)
  }

  // The handler starts in this very turn, so messages take effect in the order in which they were sent.
  async #serve(id: number, method: string, args: unknown[]): Promise<void> {
    const call = new AbortController()
    this.#active.set(id, call)
    try {
      const handler = this.#handlers.get(method)
      if (!handler) throw new Error(`Unknown Host operation: ${method}`)
      // The peer is this same program, so its arguments are what the method map says they are.
      const value: unknown = await Reflect.apply(handler, undefined, [args, call.signal])
      if (!this.closed.aborted) this.#port.send({ kind: 'result', id, value })
    } catch (cause) {
      if (!this.closed.aborted) this.#sendQuietly({ kind: 'result', id, error: errorMessage(cause) })
    } finally {
      this.#active.delete(id)
    }
  }

  #sendQuietly(message: HostMessage): void {
    try {
      this.#port.send(message)
    } catch {
      // The peer is gone, which the transport's owner notices and handles.
    }
  }
}
