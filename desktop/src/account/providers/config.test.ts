import { expect, test } from 'vitest'
import { parseRemoteProviderConfig } from './config.ts'

const PROVIDER = {
  id: 'gateway-a',
  displayName: 'A',
  api: 'x',
  baseURL: 'https://a.test/v1?',
  models: [{ id: 'm' }],
}
const config = (fields: object) => ({ version: 0, providers: [PROVIDER], ...fields })
const provider = (fields: object) => config({ providers: [{ ...PROVIDER, ...fields }] })
const model = (fields: object) => provider({ models: [{ id: 'm', ...fields }] })

test('keeps the known fields that say something, as received', () => {
  const full = { id: 'big', name: 'Big\tone', contextWindow: 8, maxTokens: 1, input: ['image', 'text'] }
  const local = { ...PROVIDER, id: 'b', baseURL: 'http://[::1]:8000/v1', apiKey: 'k', models: [] }
  const wanted = { provider: 'gateway-a', model: 'big' }
  expect(
    parseRemoteProviderConfig({
      version: 0,
      providers: [
        { ...PROVIDER, extra: 1, models: [{ id: 'm', name: ' ', input: [], extra: 1 }, full] },
        local,
      ],
      default: { ...wanted, extra: 1 },
    }),
  ).toStrictEqual({
    version: 0,
    providers: [{ ...PROVIDER, models: [{ id: 'm' }, full] }, local],
    default: wanted,
  })
})

test.for([
  null,
  config({ version: '3' }),
  config({ version: -1 }),
  config({ providers: [PROVIDER, PROVIDER] }),
  config({ providers: Array.from({ length: 33 }, (_, n) => ({ ...PROVIDER, id: `p${n}` })) }),
  config({ default: null }),
  config({ default: { provider: 'gateway-a', model: 'absent' } }),
  provider({ id: 'Gateway' }),
  provider({ displayName: ' ' }),
  provider({ api: 'a\u0085' }),
  provider({ baseURL: 'http://a.test/v1' }),
  provider({ baseURL: 'https://user@a.test' }),
  provider({ baseURL: 'https://a.test?key=1' }),
  provider({ apiKey: '' }),
  provider({ apiKey: null }),
  provider({ models: [{ id: 'm' }, { id: 'm' }] }),
  model({ name: null }),
  model({ maxTokens: 0 }),
  model({ input: ['text', 'text'] }),
  model({ input: ['audio'] }),
])('refuses the whole answer for one fault (%#)', (payload) => {
  expect(parseRemoteProviderConfig(payload)).toBeUndefined()
})
