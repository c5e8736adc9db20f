/*
 * Checks the schema library through its public entry: defaults, refusals that name the path of the
 * bad value, and one shared callable for `import` and `require`.
 */
import { createRequire } from 'node:module'
import v from '@tarnel-ai/vettle'
import { expect, test } from 'vitest'

const Config = v.object({
  mode: v.enum(['plain', 'fancy']).default('plain'),
  port: v.number().step(1).min(0).max(65535).default(80),
  open: v.boolean().default(true),
  url: v
    .string()
    .pattern(/^https?:/)
    .optional(),
  hosts: v.array(v.string()).optional(),
})

test('fills defaults for what is absent or null, and keeps false and zero', () => {
  // `toStrictEqual` tells a missing key from an undefined one, so this also shows that `url` and
  // `hosts` are left out and that the undeclared `other` is dropped.
  expect(Config({ url: null, other: 1 })).toStrictEqual({ mode: 'plain', port: 80, open: true })
  expect(Config({ port: 0, open: false })).toMatchObject({ port: 0, open: false })
})

test.each([
  [{ mode: 'other' }, '$.mode: expected one of plain, fancy'],
  [{ port: 1.5 }, '$.port: expected a multiple of 1'],
  [{ port: 65536 }, '$.port: expected at most 65535'],
  [{ port: '80' }, '$.port: expected a number'],
  [{ url: 'ftp:' }, '$.url: expected text like'],
  [{ hosts: ['a', 2] }, '$.hosts[1]: expected text'],
  [[], '$: expected a map'],
])('refuses %j', (input, message) => {
  // A string given to `toThrow` matches part of the message, which is why the `url` row can stop
  // before the pattern.
  expect(() => Config(input)).toThrow(message)
})

test('gives both module kinds the same callable', () => {
  expect(createRequire(import.meta.url)('@tarnel-ai/vettle')).toBe(v)
  expect(v({ a: v.number().default(1) })({})).toEqual({ a: 1 })
})
