import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Context } from '@tarnel-ai/korvel'
import * as defaultModel from '@tarnel-ai/tovu-agent-default-model'
import Credentials from '@tarnel-ai/tovu-credentials'
import Llm from '@tarnel-ai/tovu-llm'
import * as routes from '@tarnel-ai/tovu-llm/routes'
import SettingsFile from '@tarnel-ai/tovu-settings-file'
import type { Fault } from 'stand-in-services/local-service'
import { expect, onTestFinished, test } from 'vitest'
import { parse } from 'yaml'
import { testErp } from '../../../testing/erp.ts'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { syncRemoteProviders } from './sync.ts'

const ROUTE = { displayName: 'G', api: 'openai-completions', baseURL: 'https://gateway.test/v1' }
const provider = (id: string, models: string[], apiKey?: string) => ({
  id,
  ...ROUTE,
  apiKey,
  models: models.map((model) => ({ id: model })),
})

async function homeWith(settings: object, keys: object = {}) {
  const tovuHome = temporaryFolder({
    'settings.yaml': JSON.stringify(settings),
    '.credentials.yaml': JSON.stringify(keys),
  })
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(SettingsFile, { tovuHome })
  await ctx.plugin(Credentials, { tovuHome })
  await ctx.plugin(Llm)
  await ctx.plugin(routes)
  await ctx.plugin(defaultModel)

  const erp = await testErp()
  const lines: string[] = []
  const read = (name: string) => parse(readFileSync(join(tovuHome, name), 'utf8'))
  return {
    tovuHome,
    erp,
    lines,
    settings: () => read('settings.yaml'),
    keys: () => read('.credentials.yaml'),
    sync(answer: Fault) {
      erp.fail(answer, { times: 1 })
      const log = (_: string, line: string) => lines.push(line)
      return syncRemoteProviders(ctx, { apiBaseUrl: erp.root, authorization: 'Bearer secret-token', log })
    },
  }
}

test("makes the home match the ERP, and leaves the user's own routes alone", async () => {
  const home = await homeWith(
    { 'llm-pi-ai': { providers: { 'erp-gone': ROUTE, 'erp-a_b': ROUTE, 'erp-open': ROUTE, mine: ROUTE } } },
    { ERP_GONE_API_KEY: 'old', ERP_OPEN_API_KEY: 'old', MINE: 'mine' },
  )
  const providers = [provider('open', []), provider('a-b', ['first', 'second'], 'secret-key')]
  expect(await home.sync({ json: { version: 3, providers } })).toEqual({
    ok: true,
    version: 3,
    routes: ['erp-open', 'erp-a-b'],
  })
  expect(home.settings()).toEqual({
    'llm-pi-ai': {
      providers: {
        mine: ROUTE,
        'erp-open': ROUTE,
        'erp-a-b': { apiKeyEnv: 'ERP_A_B_API_KEY', ...ROUTE, models: [{ id: 'first' }, { id: 'second' }] },
      },
    },
    'agent-default-model': { provider: 'erp-a-b', model: 'first' },
  })
  expect(home.keys()).toEqual({ MINE: 'mine', ERP_A_B_API_KEY: 'secret-key' })
  expect(home.lines.join()).not.toMatch(/secret|Bearer/)
})

test.for([
  ['mine', 'any', true],
  ['unserved', 'any', false],
  ['erp-a', 'first', true],
  ['erp-a', 'withdrawn', false],
  ['erp-unlisted', 'any', true],
  ['erp-gone', 'first', false],
] as const)('the default model %s/%s survives: %s', async ([route, model, survives]) => {
  const saved = { provider: route, model }
  const home = await homeWith({ 'llm-pi-ai': { providers: { mine: ROUTE } }, 'agent-default-model': saved })
  const providers = [provider('unlisted', []), provider('a', ['first', 'second'])]
  await home.sync({ json: { version: 1, providers, default: { provider: 'a', model: 'second' } } })
  expect(home.settings()['agent-default-model']).toEqual(
    survives ? saved : { provider: 'erp-a', model: 'second' },
  )
})

test('changes nothing for an ERP that is down or talks nonsense', async () => {
  const before = { 'llm-pi-ai': { providers: { 'erp-a': ROUTE } } }
  const home = await homeWith(before, { ERP_A_API_KEY: 'kept' })
  const failures: [Fault, string][] = [
    [{ status: 302, headers: { location: '/elsewhere' } }, 'HTTP 302'],
    ['drop', 'network or timeout failure'],
    [{ body: '<html>' }, 'network or timeout failure'],
    [
      { json: { version: 1, providers: [], padding: 'x'.repeat(4 * 1024 * 1024) } },
      'network or timeout failure',
    ],
    [
      { json: { version: 1, providers: [provider('b', [], 'key'), provider('C', [])] } },
      'payload failed validation',
    ],
  ]
  for (const [answer, detail] of failures) {
    const error = `provider config fetch failed: ${detail}`
    expect(await home.sync(answer)).toEqual({ ok: false, version: 0, routes: [], error })
  }
  expect([home.settings(), home.keys()]).toEqual([before, { ERP_A_API_KEY: 'kept' }])
  expect(home.erp.requests).toHaveLength(failures.length)
})

test('writes no route whose key could not be stored', async () => {
  const home = await homeWith({})
  writeFiles(home.tovuHome, { '.credentials.yaml': '{' })
  const result = await home.sync({ json: { version: 2, providers: [provider('a', ['m'], 'key')] } })
  expect(result).toEqual({
    ok: false,
    version: 2,
    routes: [],
    error: expect.stringContaining('not valid YAML'),
  })
  expect(home.settings()).toEqual({})
})
