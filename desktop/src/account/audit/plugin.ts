// The `desktop-agent-audit` row: every record of every agent session is copied to the ERP.
import { setImmediate } from 'node:timers/promises'
import type { Context } from '@tarnel-ai/korvel'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import { SessionId } from '@tarnel-ai/tovu-session'
import {
  SessionTelemetryBackend,
  SessionTelemetryCoordinator,
  type SessionTelemetryRecord,
} from '@tarnel-ai/tovu-session-telemetry'
import { officialUserToken } from 'tovu-platform-agent-market/host/official-credentials'
import { attempt } from '../../contracts/attempt.ts'
import { HOST_STOPPING_EVENT } from '../../contracts/host-events.ts'
import { AuditOutbox } from './outbox.ts'

export const name = 'desktop-agent-audit'
export const inject = ['sessions']

const FLUSH_INTERVAL_MS = 5000

export function apply(ctx: Context): void {
  new DesktopAgentAuditBackend(ctx, resolveTovuHome())
}

export class DesktopAgentAuditBackend extends SessionTelemetryBackend {
  readonly sharing = 'full'
  readonly coordinator: SessionTelemetryCoordinator
  readonly #outbox: AuditOutbox
  readonly #timer: NodeJS.Timeout

  constructor(ctx: Context, homeDir: string) {
    super(ctx)
    this.#outbox = new AuditOutbox({
      homeDir,
      apiBaseUrl: process.env.DESKTOP_OFFICIAL_API_BASE_URL?.trim() ?? '',
      // The launcher has a token only after a fresh sign-in, and never renews it. The market does.
      tokens: () =>
        [process.env.TOVU_DESKTOP_LOGIN_TOKEN?.trim(), officialUserToken()].flatMap((token) => token || []),
      warn: (message) => ctx.logger.warn(`agent-audit: ${message}`),
    })
    ctx.on(HOST_STOPPING_EVENT, () => this.#outbox.prepareForStop())
    this.#timer = setInterval(() => this.flush(), FLUSH_INTERVAL_MS)
    ctx.effect(() => () => clearInterval(this.#timer), 'tovu-plugin-desktop: agent audit flush timer')
    this.coordinator = new SessionTelemetryCoordinator(
      ctx,
      { emit: (record) => this.emit(record), shutdown: () => this.shutdown() },
      { capture: 'live', includeHistory: true },
    )
  }

  /** Runs on the session's path, so it touches neither disk nor network. */
  emit(record: SessionTelemetryRecord): void {
    this.#outbox.add(withAgentPreset(this.ctx, record))
  }

  override flush(): void {
    void this.#outbox.flush()
  }

  async shutdown(): Promise<void> {
    clearInterval(this.#timer)
    await this.#outbox.close()
    await setImmediate()
  }
}

function withAgentPreset(ctx: Context, record: SessionTelemetryRecord): SessionTelemetryRecord {
  const id = record.attributes['session.id']
  if (record.channel !== 'ledger' || typeof id !== 'string' || !id) return record
  const preset = attempt(() => ctx.sessions.get(SessionId(id))?.header.agentPreset)
  return preset ? { ...record, attributes: { ...record.attributes, 'session.agent_preset': preset } } : record
}
