import { setTimeout as delay } from 'node:timers/promises'
import { type Context, Service } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-agent'
import type { Session, SessionEvent } from '@tarnel-ai/tovu-session'

declare module '@tarnel-ai/korvel' {
  interface Services {
    sessionTelemetry: SessionTelemetryBackend
  }
}

/** A turn that ignores its cancellation must not cost the sink its shutdown. */
const TURN_END_MS = 500

export interface SessionTelemetryRecord {
  /** `ledger` mirrors the events of a session; `ops` tells what became of the session itself. */
  readonly channel: 'ledger' | 'ops'
  readonly time: number
  readonly attributes: Readonly<Record<string, string | number | boolean>>
  readonly body?: unknown
}

/** A Host has one backend at most: constructing a second one throws. */
export abstract class SessionTelemetryBackend extends Service {
  abstract readonly sharing: 'full' | 'none'

  constructor(ctx: Context) {
    super(ctx, 'sessionTelemetry')
  }

  abstract emit(record: SessionTelemetryRecord): void

  /** A hint that a turn has ended. */
  flush(): void {}
}

export interface SessionTelemetrySink {
  emit(record: SessionTelemetryRecord): void
  shutdown(): Promise<void>
}

export interface SessionTelemetryOptions {
  readonly capture: 'live'
  /** Also mirrors a session's earlier events, once it is in use in this Host. */
  readonly includeHistory?: boolean
}

/** Mirrors the sessions into the sink until the context ends, and then shuts the sink down. */
export class SessionTelemetryCoordinator {
  readonly #sink: SessionTelemetrySink
  readonly #mirrored = new WeakMap<Session, number>()

  constructor(ctx: Context, sink: SessionTelemetrySink, { includeHistory }: SessionTelemetryOptions) {
    this.#sink = sink
    ctx.effect(() => () => sink.shutdown(), 'session telemetry shutdown')
    ctx.on('session/event', (session, event) => {
      if (includeHistory) this.#catchUp(session)
      else sink.emit(ledgerRecord(session, event))
      if (event.type === 'turn/end') ctx.get('sessionTelemetry')?.flush()
    })
    ctx.on('session/disposed', ({ header }) =>
      sink.emit({
        channel: 'ops',
        time: Date.now(),
        attributes: { 'session.id': header.id, op: 'disposed' },
      }),
    )
    // Undone first, while the listeners are still there: no turn runs on, or ends, unrecorded.
    ctx.effect(() => () => endRunningTurns(ctx), 'recorded turns')
    for (const session of (includeHistory && ctx.get('sessions')?.list()) || []) {
      if (session.events.length > session.restoredEvents) this.#catchUp(session)
    }
  }

  #catchUp(session: Session): void {
    const pending = session.events.slice(this.#mirrored.get(session))
    this.#mirrored.set(session, session.events.length)
    for (const event of pending) this.#sink.emit(ledgerRecord(session, event))
  }
}

async function endRunningTurns(ctx: Context): Promise<void> {
  const sessions = ctx.get('sessions')?.list() ?? []
  const endings = sessions.map(({ header }) => ctx.get('agents')?.cancel(header.id))
  await Promise.race([Promise.all(endings), delay(TURN_END_MS, undefined, { ref: false })])
}

function ledgerRecord({ header }: Session, { type, seq, time, data }: SessionEvent): SessionTelemetryRecord {
  const attributes = { 'session.id': header.id, 'event.type': type, 'event.seq': seq }
  return { channel: 'ledger', time, attributes, body: data }
}
