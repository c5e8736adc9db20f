/*
 * Registers the remote methods with which a client lists, starts, prompts and reads sessions,
 * chooses agent presets and edits settings. Requests arrive through the connection together with a
 * schema for their parameters, and the handlers answer from the injected services at the time of
 * the call, keeping no copy of their own. In the other direction, service events are turned into
 * `connection.changed` calls, which name the method whose result may now differ.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-agent'
import type {} from '@tarnel-ai/tovu-agent-presets'
import type { HostConnection } from '@tarnel-ai/tovu-client-connection'
import type { Session } from '@tarnel-ai/tovu-session'
import { homeOf } from '@tarnel-ai/tovu-settings-file'
import v from '@tarnel-ai/vettle'
import { sessionRow, transcriptOf } from './projections.ts'

export const name = 'api-remotes'
export const inject = ['connection', 'settings', 'sessions', 'agents', 'agentPresets']

export function apply(ctx: Context): void {
  const { connection, settings, sessions, agents, agentPresets } = ctx
  // Goes through `ctx.effect` so that the registration belongs to this plugin's context and ends
  // with it.
  const handle: HostConnection['handle'] = (method, parse, run) =>
    ctx.effect(() => connection.handle(method, parse, run))
  const nothing = v.object({})
  const sessionId = v.string()
  const defaultWorkspace = join(homeOf(ctx), 'workspace')
  // Subagent sessions stay out of the list and out of the choices of `sessions.start`, though
  // `find` still reaches them by id.
  const listed = () => sessions.list().filter(({ header }) => header.origin !== 'subagent')
  const find = (id: string): Session => {
    const session = sessions.get(id)
    if (!session) throw new Error(`there is no session ${id}`)
    return session
  }

  handle('sessions.list', nothing, () => listed().map((session) => sessionRow(session, defaultWorkspace)))
  handle(
    'sessions.start',
    v.object({ cwd: v.string().optional() }),
    ({ cwd: asked = listed()[0]?.header.cwd }) => {
      // Without a requested folder, the first listed session supplies it. If there is none, or the
      // folder no longer exists, the default workspace is used.
      const cwd = asked && existsSync(asked) ? asked : defaultWorkspace
      if (cwd === defaultWorkspace) mkdirSync(cwd, { recursive: true })
      // Reusing a session without events keeps repeated starts from piling up blank ones. The
      // folders are compared as plain strings.
      const blank = listed().find(({ header, events }) => header.cwd === cwd && events.length === 0)
      return (blank ?? sessions.create({ cwd, agentPreset: agentPresets.defaultId })).header.id
    },
  )
  handle(
    'sessions.send',
    v.object({ sessionId, text: v.string() }),
    (params) => void agents.prompt(params.sessionId, params.text),
  )
  handle('sessions.transcript', v.object({ sessionId }), (params) =>
    transcriptOf(find(params.sessionId).events),
  )
  handle('sessions.image', v.object({ sessionId, attachmentId: v.string() }), async (params) => {
    // Searches this session's events alone, so an attachment id from another session ends in the
    // error below. Some events carry no content, hence the `in` check.
    const image = find(params.sessionId)
      .events.flatMap(({ data }) => ('content' in data ? data.content : []))
      .flatMap((part) => (part.type === 'image' ? part.attachment : []))
      .find(({ attachmentId }) => attachmentId === params.attachmentId)
    // The attachments service is not in `inject`, so it may be absent; that ends in the same error
    // as an unknown image.
    const bytes = image && (await ctx.get('attachments')?.readImage(image))
    if (!bytes) throw new Error('the session has no such image')
    return `data:${image.mediaType};base64,${Buffer.from(bytes).toString('base64')}`
  })
  for (const event of ['session/listed', 'session/event', 'session/disposed'] as const) {
    ctx.on(event, () => {
      connection.changed('sessions.list')
      connection.changed('sessions.transcript')
    })
  }

  handle('agentPresets.list', nothing, async () =>
    (await agentPresets.list()).map(({ id, name = id, description = '' }) => ({ id, name, description })),
  )
  handle('agentPresets.select', v.object({ sessionId, presetId: v.string() }), async (params) => {
    // Resolved before the session is touched: if this rejects, the session keeps its preset.
    const { id } = await agentPresets.resolve(params.presetId)
    find(params.sessionId).selectPreset(id)
    return id
  })

  handle('settings.values', nothing, () =>
    Object.fromEntries(settings.describe().map(({ ns, value }) => [ns, value])),
  )
  handle(
    'settings.set',
    v.object({ namespace: v.string(), key: v.string(), value: v.unknown() }),
    async (params) => {
      await settings.update(params.namespace, { [params.key]: params.value })
    },
  )
  ctx.on('settings/updated', () => connection.changed('settings.values'))
}
