/*
 * Pins how image settings are merged from row, environment and defaults, how a call's tier meets
 * an explicit model, and which base addresses can be turned into an endpoint.
 */
import { expect, test } from 'vitest'
import { resolveImageModel, resolveImageToolConfig } from './config.ts'
import { generateContentEndpoint } from './request.ts'

// `Ultra` is set but unknown, so it gives the default tier and the environment's `fast` is not
// consulted. Timeouts differ: 0, 1.5 and `soon` are each passed over for the next candidate, and a
// huge one is cut to the longest timer delay.
test.for([
  [
    {},
    { GEMINI_RELAY_BASE: ' b ', TOVU_GENERATE_IMAGE_TIER: 'fast' },
    { endpoint: 'b', model: 'gemini-2.5-flash-image' },
  ],
  [
    { endpoint: 'row', tier: 'Ultra' },
    { TOVU_GENERATE_IMAGE_ENDPOINT: 'a', TOVU_GENERATE_IMAGE_TIER: 'fast' },
    { endpoint: 'row', tier: 'commercial' },
  ],
  [
    { apiKey: ' ', timeoutMs: 0 },
    { TOVU_GENERATE_IMAGE_TIMEOUT_MS: 'soon' },
    { apiKey: 'relay-supplies-real-key', timeoutMs: 180_000 },
  ],
  [{ timeoutMs: 1.5 }, { TOVU_GENERATE_IMAGE_TIMEOUT_MS: '9999999999' }, { timeoutMs: 2_147_483_647 }],
] as const)('resolves the row %j over the environment %j', ([row, environment, expected]) => {
  expect(resolveImageToolConfig(row, environment)).toMatchObject(expected)
})

// The tier is still trimmed and reported although the model does not come from it.
test('an explicit model beats the tier of a call', () => {
  const config = resolveImageToolConfig({}, { TOVU_GENERATE_IMAGE_MODEL: 'own' })
  expect(resolveImageModel(' standard ', config)).toEqual({
    tier: 'standard',
    model: 'own',
    overridden: true,
  })
})

test('forms the endpoint from a root or from another endpoint, and refuses anything else', () => {
  // Trailing slashes are dropped from a root, and a complete endpoint has its model replaced.
  for (const base of ['https://r/v1beta//', 'https://r/v1beta/models/old:generateContent']) {
    expect(generateContentEndpoint(base, 'm')).toBe('https://r/v1beta/models/m:generateContent')
  }
  expect(() => generateContentEndpoint(' ', 'm')).toThrow('出图中转根为空')
  expect(() => generateContentEndpoint('https://r/v1beta/openai', 'm')).toThrow('不要再写兼容层地址')
  expect(() => generateContentEndpoint('https://r/m:generateContent', 'm')).toThrow('缺 /models/<model> 段')
})
