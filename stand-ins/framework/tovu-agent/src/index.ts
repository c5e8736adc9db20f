import { type Context, Service } from '@tarnel-ai/korvel'
import type { TurnEndReason } from '@tarnel-ai/tovu-session'
import { runTurn } from './turn.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    agents: Agents
  }
}

export default class Agents extends Service {
  static readonly inject = ['agentDefaultModel', 'llm', 'sessions', 'systemPrompt', 'tools']
  readonly #running = new Map<string, { canceller: AbortController; ended: Promise<unknown> }>()

  constructor(ctx: Context) {
    super(ctx, 'agents')
    ctx.on('session/disposed', ({ header }) => this.cancel(header.id))
    ctx.effect(
      () => () => Promise.all([...this.#running.keys()].map((id) => this.cancel(id))),
      'running turns',
    )
  }

  /** Starts a turn with the user's text. Throws at once if it cannot start; the promise never rejects. */
  prompt(sessionId: string, text: string): Promise<TurnEndReason> {
    const session = this.ctx.sessions.get(sessionId)
    if (!session) throw new Error(`there is no session ${sessionId}`)
    if (this.isRunning(sessionId)) throw new Error('the session is still answering')
    const defaultPreset = this.ctx.get('agentPresets')?.defaultId
    if (defaultPreset && !session.header.agentPreset && session.events.length === 0) {
      session.selectPreset(defaultPreset)
    }
    const canceller = new AbortController()
    const ended = runTurn(this.ctx, session, text, canceller.signal).finally(() =>
      this.#running.delete(sessionId),
    )
    this.#running.set(sessionId, { canceller, ended })
    return ended
  }

  isRunning(sessionId: string): boolean {
    return this.#running.has(sessionId)
  }

  async cancel(sessionId: string): Promise<void> {
    const turn = this.#running.get(sessionId)
    turn?.canceller.abort()
    await turn?.ended
  }
}
