// Chromium's DevTools protocol over a pipe: JSON messages, each ended by a zero byte.
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from '#devtools-protocol'

type Command = keyof Protocol.CommandParameters
type Event = keyof Protocol.Events

interface Incoming {
  sessionId?: string
  id?: number
  result?: unknown
  error?: { message: string }
  method?: string
  params?: unknown
}

let lastCallId = 0

/** The conversation with the browser itself, or with one of its targets. */
export class Channel {
  readonly #ending = Promise.withResolvers<void>()
  readonly ended = this.#ending.promise
  isEnded = false
  readonly #write: (message: object) => void
  readonly #events = new EventEmitter().setMaxListeners(0)
  readonly #calls = new Map<number, (reply: Incoming) => void>()

  constructor(write: (message: object) => void) {
    this.#write = write
  }

  send<Name extends Command>(
    method: Name,
    params?: Protocol.CommandParameters[Name],
  ): Promise<Protocol.CommandReturnValues[Name]> {
    if (this.isEnded) return Promise.reject(new Error(`${method}: the page is gone`))
    return new Promise((resolve, reject) => {
      const id = ++lastCallId
      this.#calls.set(id, ({ result, error }) => {
        if (error) reject(new Error(`${method}: ${error.message}`))
        // The protocol's declarations are the only description of a reply.
        else resolve(result as Protocol.CommandReturnValues[Name])
      })
      this.#write({ id, method, params })
    })
  }

  /** For a command whose only way to fail is that its subject has gone meanwhile. */
  tell<Name extends Command>(method: Name, params?: Protocol.CommandParameters[Name]): void {
    this.send(method, params).catch(() => {})
  }

  on<Name extends Event>(event: Name, listener: (params: Protocol.Events[Name]) => void): () => void {
    this.#events.on(event, listener)
    return () => this.#events.off(event, listener)
  }

  receive(message: Incoming): void {
    if (message.method && !this.isEnded) this.#events.emit(message.method, message.params)
    else if (message.id) {
      this.#calls.get(message.id)?.(message)
      this.#calls.delete(message.id)
    }
  }

  failCalls(message: string): void {
    for (const id of [...this.#calls.keys()]) this.receive({ id, error: { message } })
  }

  end(): void {
    this.isEnded = true
    this.failCalls('the page is gone')
    this.#ending.resolve()
  }
}

export class Connection {
  readonly root: Channel
  readonly #output: Writable
  readonly #channels = new Map<string | undefined, Channel>()

  constructor(input: Readable, output: Writable) {
    this.#output = output.on('error', () => {})
    this.root = this.channel(undefined)
    let unfinished = ''
    input.setEncoding('utf8').on('data', (chunk: string) => {
      const [first = '', ...others] = chunk.split('\0')
      const texts = [unfinished + first, ...others]
      unfinished = texts.pop() ?? ''
      // A turn each: whoever awaits a reply runs before the events that follow it, and a listener that
      // throws does not take the other messages with it.
      for (const text of texts) setImmediate(() => this.#dispatch(JSON.parse(text)))
    })
    input.on('error', () => {})
    input.on('close', () =>
      setImmediate(() => {
        for (const channel of this.#channels.values()) channel.end()
      }),
    )
  }

  channel(sessionId: string | undefined): Channel {
    const channel = new Channel((message) =>
      this.#output.write(`${JSON.stringify({ ...message, sessionId })}\0`),
    )
    channel.on('Target.detachedFromTarget', (detached) => {
      this.#channels.get(detached.sessionId)?.end()
      this.#channels.delete(detached.sessionId)
    })
    this.#channels.set(sessionId, channel)
    return channel
  }

  #dispatch(message: Incoming): void {
    this.#channels.get(message.sessionId)?.receive(message)
  }
}
