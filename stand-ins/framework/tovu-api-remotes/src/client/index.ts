import type {} from '@tarnel-ai/tovu-client-connection/client'
import type { RemoteResult } from '@tarnel-ai/tovu-client-connection/wire'
import { createStore, failureText, type Observable } from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import type { PresetRow, SessionRow } from '../wire.ts'

export type * from '../wire.ts'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    remote: { agentPresets: RemoteAgentPresets }
    'remote.agentPresets': RemoteAgentPresets
    sessions: ClientSessions
    uiWorkspace: UiWorkspace
  }
}

export interface RemoteAgentPresets {
  list(): Promise<PresetRow[]>
  select(sessionId: string, presetId: string): Promise<RemoteResult<string>>
}

export interface SessionList {
  /** Newest first. */
  rows: readonly SessionRow[]
  byId: Readonly<Record<string, SessionRow | undefined>>
  current: string | undefined
}

/** Names a session to the services that keep something for each. */
export interface SessionScope {
  sessionId: string
}

export interface SessionBinding {
  send(text: string): Promise<void>
}

export interface ClientSessions {
  list: Observable<SessionList>
  open(sessionId: string): void
  scope(sessionId: string): SessionScope | undefined
  binding(sessionId: string): SessionBinding | undefined
}

export interface UiWorkspace {
  /** Makes a blank session current, in the given folder or the current one. An existing blank one is adopted. */
  startSession(cwd?: string): Promise<void>
}

export const inject = ['connection']

export async function apply(ctx: ClientContext): Promise<void> {
  const { connection } = ctx
  const list = createStore<SessionList>({ rows: [], byId: {}, current: undefined })
  const watch = connection.watch('sessions.list', {}, (rows) =>
    list.set({ ...list.getSnapshot(), rows, byId: Object.fromEntries(rows.map((row) => [row.id, row])) }),
  )
  ctx.effect(() => watch.stop)
  await watch.refresh()

  const ifKnown = <Value>(sessionId: string, value: Value) => list.getSnapshot().byId[sessionId] && value
  const open = (current: string) => list.set({ ...list.getSnapshot(), current })
  const agentPresets: RemoteAgentPresets = {
    list: () => connection.call('agentPresets.list', {}),
    select: (sessionId, presetId) =>
      connection.call('agentPresets.select', { sessionId, presetId }).then(
        (value) => ({ ok: true, value }),
        (failure) => ({ ok: false, error: { message: failureText(failure) } }),
      ),
  }
  ctx.provide('remote', { agentPresets })
  ctx.provide('remote.agentPresets', agentPresets)
  ctx.provide('sessions', {
    list,
    open,
    scope: (sessionId) => ifKnown(sessionId, { sessionId }),
    binding: (sessionId) =>
      ifKnown(sessionId, {
        send: async (text: string) => void (await connection.call('sessions.send', { sessionId, text })),
      }),
  })
  ctx.provide('uiWorkspace', {
    async startSession(cwd) {
      const { byId, current } = list.getSnapshot()
      const sessionId = await connection.call('sessions.start', { cwd: cwd ?? byId[current ?? '']?.cwd })
      await watch.refresh()
      open(sessionId)
    },
  })
}
