import { type Context, Service } from '@tarnel-ai/korvel'
import type { SessionEvent, SessionEventInput } from './events.ts'

export * from './events.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    sessions: Sessions
  }
  interface Events {
    /** A session was created or restored, or its header changed. */
    'session/listed'(session: Session): void
    'session/event'(session: Session, event: SessionEvent): void
    'session/disposed'(session: Session): void
  }
}

export type SessionId = string & { readonly __brand: 'SessionId' }

/** An id also names a folder. */
export function SessionId(id: string): SessionId {
  if (!/^\w[\w-]*$/.test(id)) throw new Error(`invalid session id ${JSON.stringify(id)}`)
  return id as SessionId
}

export const SESSION_VERSION = 3

export interface SessionHeader {
  readonly type: 'session'
  readonly version: number
  readonly id: SessionId
  readonly createdAt: number
  readonly cwd?: string
  readonly origin?: 'subagent'
  readonly agentPreset?: string
}

export class Session {
  header: SessionHeader
  /** How many of the events were read from storage, and so happened before this Host. */
  readonly restoredEvents: number
  readonly #events: SessionEvent[]
  readonly #ctx: Context

  constructor(ctx: Context, header: SessionHeader, events: readonly SessionEvent[]) {
    this.#ctx = ctx
    this.header = header
    this.#events = [...events]
    this.restoredEvents = events.length
  }

  get events(): readonly SessionEvent[] {
    return this.#events
  }

  append(input: SessionEventInput): void {
    const event = { ...input, seq: this.#events.length, time: Date.now() }
    this.#events.push(event)
    this.#ctx.emit('session/event', this, event)
  }

  /** The header is stored with the first event, so only a blank session can change its preset. */
  selectPreset(agentPreset: string): void {
    if (this.#events.length > 0) throw new Error('the session has already begun')
    this.header = { ...this.header, agentPreset }
    this.#ctx.emit('session/listed', this)
  }
}

export default class Sessions extends Service {
  readonly #sessions = new Map<string, Session>()

  constructor(ctx: Context) {
    super(ctx, 'sessions')
  }

  create(fields: Pick<SessionHeader, 'cwd' | 'origin' | 'agentPreset'> = {}): Session {
    const id = SessionId(crypto.randomUUID())
    return this.restore(
      { type: 'session', version: SESSION_VERSION, id, createdAt: Date.now(), ...fields },
      [],
    )
  }

  restore(header: SessionHeader, events: readonly SessionEvent[]): Session {
    const session = new Session(this.ctx, header, events)
    this.#sessions.set(header.id, session)
    this.ctx.emit('session/listed', session)
    return session
  }

  get(id: string): Session | undefined {
    return this.#sessions.get(id)
  }

  /** Newest first. */
  list(): Session[] {
    return [...this.#sessions.values()].sort((a, b) => b.header.createdAt - a.header.createdAt)
  }

  /** Drops the session from this Host. Its log stays. */
  dispose(id: string): void {
    const session = this.#sessions.get(id)
    if (session && this.#sessions.delete(id)) this.ctx.emit('session/disposed', session)
  }
}
