/*
 * Boots whole Hosts from the bundle's patch file and drives them through their services. All tests
 * but the last go through startHost, which prepares a temporary home, a model gateway to script,
 * one tool and one session. The gateway records the chats it receives, so the tests compare what
 * the model was sent as well as what the session kept. The last test needs no more than a bare
 * Context with the persistence plugin.
 */
import { appendFileSync, globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { zstdDecompressSync } from 'node:zlib'
import { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-agent'
import { boot, loadOverlayPatches } from '@tarnel-ai/tovu-app-boot'
import { credentialRef } from '@tarnel-ai/tovu-credentials'
import type {} from '@tarnel-ai/tovu-jobs'
import { type Session, SessionId } from '@tarnel-ai/tovu-session'
import SessionPersistence from '@tarnel-ai/tovu-session-persistence-jsonl'
import { SessionTelemetryCoordinator } from '@tarnel-ai/tovu-session-telemetry'
import { defineTool } from '@tarnel-ai/tovu-tools'
import sharp from 'sharp'
import { type ModelGateway, startModelGateway } from 'stand-in-services/model-gateway'
import { expect, onTestFinished, test } from 'vitest'
import { permissions, temporaryFolder } from '../../../../desktop/testing/files.ts'

/**
 * Resolved from this module's own address, so the working directory does not matter.
 */
const BUNDLE = fileURLToPath(new URL('../korvel.patch.yml', import.meta.url))

/**
 * The closed output schema and the single allowed unit give the validation test something to
 * violate. Other tests spread this definition and replace its name and execute.
 */
const measure = defineTool({
  name: 'measure',
  description: 'Counts letters.',
  parameters: { word: { type: 'string', required: true }, unit: { type: 'string', enum: ['letters'] } },
  output: {
    schema: {
      type: 'object',
      additionalProperties: false,
      properties: { size: { type: 'integer', required: true } },
    },
    // The model reads this text, not the object: for 'four' the next request carries '4 letters'.
    render: ({ size }) => [{ type: 'text', text: `${size} letters` }],
  },
  execute: ({ word }) => ({ size: word.length }),
  presentCall: ({ word }) => ({ card: 'generic', title: word }),
})

/**
 * Called again with the same home, this starts another Host on the files that the earlier one
 * left, which is how a restart is tested. The settings patch points tovuHome at that folder.
 */
async function bootHost(home: string): Promise<Context> {
  const patches = [...loadOverlayPatches('test', BUNDLE), { id: 'settings', config: { tovuHome: home } }]
  const ctx = await boot('test', join(home, 'korvel.yml'), patches)
  onTestFinished(() => ctx.fiber.dispose())
  return ctx
}

/**
 * Entries in files are added to the temporary home and may replace the empty korvel.yml.
 */
async function startHost(
  files = {},
): Promise<{ ctx: Context; home: string; gateway: ModelGateway; session: Session }> {
  const home = temporaryFolder({ 'korvel.yml': '[]', ...files })
  const gateway = await startModelGateway()
  onTestFinished(gateway.close)
  const ctx = await bootHost(home)
  await ctx.credentials.set(credentialRef('LOCAL_KEY'), gateway.apiKey)
  // The settings hold the credential's name and not its value, so a test can change or remove the
  // key under LOCAL_KEY without touching the provider.
  const local = { api: 'openai-completions', baseURL: gateway.baseURL, apiKeyEnv: 'LOCAL_KEY' }
  await ctx.settings.update('llm-pi-ai', { providers: { local } })
  await ctx.agentDefaultModel.saveSelection({ provider: 'local', model: gateway.model })
  ctx.tools.register(measure)
  return { ctx, home, gateway, session: ctx.sessions.create({ cwd: home }) }
}

/**
 * Returns the live array, to which later events are still added. Callers keep the reference and
 * look at it again after another turn.
 */
function mirror(ctx: Context): unknown[] {
  const types: unknown[] = []
  new SessionTelemetryCoordinator(
    ctx,
    { emit: ({ attributes }) => types.push(attributes['event.type']), shutdown: async () => {} },
    { capture: 'live', includeHistory: true },
  )
  return types
}

test('completes a turn with a tool call, mirrors it, and resumes it in the next Host', async () => {
  const { ctx, home, gateway, session } = await startHost()
  const mirrored = mirror(ctx)
  ctx.systemPrompt.section({ name: 'last', order: 10300, text: 'Think hard.' })
  gateway.script({ toolCall: { name: 'measure', arguments: { word: 'four' } } })

  expect(await ctx.agents.prompt(session.header.id, 'How long?')).toEqual({ kind: 'completed' })

  expect(mirrored.join(' ')).toBe(
    'turn/start user/message assistant/message tool/call tool/result assistant/message turn/end',
  )
  // The second request repeats the chat so far: the system prompt with the added section behind
  // the persona, the question, the assistant's tool call with its empty text, and the rendered
  // result.
  expect(gateway.chats[1]?.messages.map(({ content }) => content)).toEqual([
    'You are a coding agent.\n\nThink hard.',
    'How long?',
    '',
    '4 letters',
  ])
  expect(permissions(join(home, '.credentials.yaml'))).toBe(0o600)

  // Ends the first Host, so that the log is read, damaged and opened again without a running
  // session behind it.
  await ctx.fiber.dispose()
  const [log = ''] = globSync(join(home, 'sessions/*/*/session.v3.jsonl.zstd'))
  const bytes = readFileSync(log)
  // Every zstd frame begins with the same four magic bytes. Searching for them from offset 4 finds
  // the start of the second frame, so this slice is exactly the first one, which holds the header
  // line alone.
  const firstFrame = bytes.subarray(0, bytes.indexOf(bytes.subarray(0, 4), 4))
  expect(zstdDecompressSync(firstFrame).toString()).toBe(`${JSON.stringify(session.header)}\n`)
  // A crash in the middle of a write leaves part of a frame.
  appendFileSync(log, bytes.subarray(0, 20))

  const next = await bootHost(home)
  const resumed = mirror(next)
  // The partial frame at the end must not cost any complete event, and loading a session must not
  // mirror its old events yet.
  expect([next.sessions.get(session.header.id)?.events, resumed]).toEqual([session.events, []])
  await next.agents.prompt(session.header.id, 'Again')
  // The first turn made 7 events, and a turn without a tool call adds 4: turn/start, user/message,
  // assistant/message and turn/end. The new mirror gets the old 7 as well, because it includes the
  // history.
  expect(resumed).toHaveLength(11)
  await next.fiber.dispose()
  // A third Host finding all 11 shows that the second turn was written readably despite the
  // damaged tail.
  expect((await bootHost(home)).sessions.get(session.header.id)?.events).toHaveLength(11)
})

test('ends a turn with the reason for which it could not finish', async () => {
  const { ctx, gateway, session } = await startHost()
  const ask = () => ctx.agents.prompt(session.header.id, 'Hello')

  gateway.script({ text: 'Well', isCutShort: true })
  expect(await ask()).toEqual({ kind: 'max-tokens' })

  gateway.fail({ status: 503 }, { times: 1 })
  expect(await ask()).toEqual({ kind: 'error', message: 'the model gateway answered HTTP 503' })

  gateway.fail('hang')
  const hanging = ask()
  // The short answer, the 503 and the hanging request make 3, so at this length the cancel meets a
  // request that has really arrived. It also shows that the 503 was not retried.
  await expect.poll(() => gateway.requests, { timeout: 20_000 }).toHaveLength(3)
  // A busy session refuses with a synchronous throw and not with a rejected promise, which is why
  // the function itself is passed.
  expect(ask).toThrow('still answering')
  await ctx.agents.cancel(session.header.id)
  expect(await hanging).toEqual({ kind: 'aborted' })

  // The hang was set without a limit on its times. It has to be lifted so that the next failures
  // come from the key alone.
  gateway.recover()
  await ctx.credentials.set(credentialRef('LOCAL_KEY'), 'wrong')
  expect((await ask()).message).toContain('HTTP 401')
  await ctx.credentials.unset(credentialRef('LOCAL_KEY'))
  expect((await ask()).message).toBe('the credential LOCAL_KEY is missing')
})

test('keeps the tools and the persona of a preset to its own sessions', async () => {
  const plugin = `export const inject = ['tools']
    export const apply = (ctx) => ctx.tools.register({ name: 'own', description: '', parameters: {} })`
  const { ctx, gateway, session } = await startHost({
    'own.mjs': plugin,
    '.agent-presets/maker/preset.yml': 'order: 2',
    '.agent-presets/maker/agent.korvel.yml': '- name: ./own.mjs',
    '.agent-presets/broken/preset.yml': 'order: 3',
    '.agent-presets/broken/agent.korvel.yml': '- name: missing',
  })
  ctx.logger.exporter({ export() {} })

  await ctx.agents.prompt(ctx.sessions.create({ agentPreset: 'maker' }).header.id, 'Hello')
  await ctx.agents.prompt(session.header.id, 'Hello')

  // The maker session sees measure and its preset's own tool, the plain session measure alone. The
  // chats stand in the order of the two prompts above.
  expect(gateway.chats.map(({ tools, messages }) => [tools.length, messages[0]?.content])).toEqual([
    [2, 'You are a helpful assistant.'],
    [1, 'You are a coding agent.'],
  ])
  // The preset that cannot load is still listed, in its place by order. Its failure shows when its
  // key is asked for.
  expect((await ctx.agentPresets.list()).map(({ id }) => id)).toEqual(['ptc', 'maker', 'broken'])
  await expect(ctx.agentPresets.standingKeyFor('broken')).rejects.toThrow('failed to load missing')
})

test('refuses wrong arguments and wrong output, and cancels a call whose time is up', async () => {
  const { ctx } = await startHost()
  // A refused call resolves too, with the reason somewhere in its result, so the tests search the
  // JSON text instead of expecting a rejection.
  const run = async (name: string, args: unknown) => JSON.stringify(await ctx.tools.execute(name, args))
  ctx.tools.register({ ...measure, name: 'chatty', execute: () => ({ size: 1, more: true }) })
  ctx.tools.register({
    ...measure,
    name: 'slow',
    timeoutMs: 1,
    // Nothing but the abort settles this promise. The limit of 1 ms fires the signal, the listener
    // answers with size 0, and the call ends as '0 letters'.
    execute: (_, { signal }) =>
      new Promise((resolve) => signal.addEventListener('abort', () => resolve({ size: 0 }))),
  })

  // Both faults, the missing word and the unknown unit, are reported in one answer.
  expect(await run('measure', { unit: 'x' })).toContain(
    'word is required; arguments.unit must be one of letters',
  )
  expect(await run('chatty', { word: '' })).toContain('output.more is not allowed')
  expect(await run('slow', { word: '' })).toContain('0 letters')
})

test('measures and keeps images of every type, and refuses other bytes', async () => {
  const { attachments } = (await startHost()).ctx
  const picture = (channels: 3 | 4) =>
    sharp({ create: { width: 30, height: 20, channels, background: '#0a08' } })
  // The three WebP variants reach the three branches of the WebP reader: plain lossy is VP8, lossy
  // with transparency is VP8X, and lossless is VP8L.
  const images = [
    ['image/png', picture(3).png()],
    ['image/jpeg', picture(3).jpeg()],
    ['image/gif', picture(3).gif()],
    ['image/webp', picture(3).webp()],
    ['image/webp', picture(4).webp()],
    ['image/webp', picture(3).webp({ lossless: true })],
  ] as const

  for (const [mediaType, image] of images) {
    const data = await image.toBuffer()
    const reference = await attachments.saveImage({ data, mediaType })
    expect(reference).toMatchObject({ width: 30, height: 20, bytes: data.length })
    expect(await attachments.readImage(reference)).toEqual(data)
    // Nine bytes end before any of the sizes do. The closest is GIF, whose height takes bytes 8
    // and 9.
    await expect(attachments.saveImage({ data: data.subarray(0, 9), mediaType })).rejects.toThrow('no valid')
  }
  // This path would lead to the credentials file that startHost has caused to be written one level
  // above the attachments.
  await expect(attachments.readImage({ attachmentId: '../.credentials.yaml' })).rejects.toThrow('invalid')
})

test('tells how each job ended', async () => {
  const { jobs } = (await startHost()).ctx
  const statuses: string[] = []
  jobs.onJobDone(({ status }) => statuses.push(status))

  // Awaiting done does not throw for a failed or killed job. Finishing each job before the next
  // starts fixes the order of the statuses.
  await jobs.start('good', async () => {}).done
  await jobs.start('bad', () => Promise.reject(new Error('no'))).done
  const killed = jobs.start('unwanted', async (signal) => signal.throwIfAborted())
  killed.kill()
  await killed.done

  expect(statuses).toEqual(['completed', 'failed', 'killed'])
})

test('migrates an old session log beside the original', async () => {
  const old = '{"type":"session","version":2,"id":"old","createdAt":1,"agentPreset":"code"}\n'
  // The empty v09 file must not be mistaken for a log newer than v2.
  const root = temporaryFolder({ '_no-cwd/old/session.v2.jsonl': old, '_no-cwd/old/session.v09.jsonl': '' })
  const ctx = new Context()
  await ctx.plugin(SessionPersistence, { root, compression: 'none' })

  const writer = await ctx.sessionPersistence.open(SessionId('old'))
  // A log has one writer at a time, so a second open is refused until the first is closed.
  await expect(ctx.sessionPersistence.open(SessionId('old'))).rejects.toThrow('already open')
  await writer.close()

  const read = (name: string) => readFileSync(join(root, '_no-cwd/old', name), 'utf8')
  // The new file carries the preset under its current id, 'ptc' for the old 'code', while the v2
  // file stays as it was, byte for byte.
  expect(JSON.parse(read('session.v3.jsonl'))).toMatchObject({ version: 3, agentPreset: 'ptc' })
  expect(read('session.v2.jsonl')).toBe(old)
})
