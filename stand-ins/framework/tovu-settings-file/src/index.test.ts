/*
 * Exercises the file-backed settings service against real files in a temporary home. A helper
 * loads the plugin into a fresh context and records warnings and update events, so the tests can
 * compare what is stored, what is in memory and what was announced. They cover simultaneous
 * writes, refused operations and edits made outside the service.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Context } from '@tarnel-ai/korvel'
import SettingsFile from '@tarnel-ai/tovu-settings-file'
import v from '@tarnel-ai/vettle'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../../desktop/testing/files.ts'

async function open(text: string, path = 'settings.yaml') {
  const tovuHome = temporaryFolder({ [path]: text })
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  const warnings: unknown[] = []
  const updates: unknown[] = []
  // Both listeners are attached before the plugin loads, so that whatever it reports while
  // starting is recorded too.
  ctx.logger.exporter({ export: ({ args }) => warnings.push(args[0]) })
  ctx.on('settings/updated', (ns, value) => updates.push([ns, value]))
  await ctx.plugin(SettingsFile, { tovuHome, path })
  const file = join(tovuHome, path)
  return { settings: ctx.settings, file, stored: () => readFileSync(file, 'utf8'), warnings, updates }
}

const Sizes = v.object({
  width: v.number().default(1),
  height: v.number().default(1),
  by: v.dict(v.number()),
})

test('stores changes made side by side, keeping comments and what others wrote', async () => {
  const { settings, stored } = await open('# mine\nsizes:\n  width: 2 # wide\nforeign: 1\n')
  const sizes = settings.register('sizes', Sizes, { base: { height: 7 } })

  // Neither call waits for the other. The second write has to start from the document that the
  // first one left, or one of the two changes would be lost.
  await Promise.all([sizes.update({ width: 3 }), settings.update('ui-theme', { preference: 'dark' })])

  expect(stored()).toBe('# mine\nsizes:\n  width: 3 # wide\nforeign: 1\nui-theme:\n  preference: dark\n')
  // `height` comes from the base and so appears in `value` but not in the stored text. Namespaces
  // are described in order of registration, which puts `sizes` after the built-in ones.
  expect(settings.describe().at(-1)).toMatchObject({ user: { width: 3 }, value: { width: 3, height: 7 } })
})

test.each([
  ['settings.yaml', 'sizes:\n  by:\n    a: 1\n'],
  ['settings.json', `${JSON.stringify({ sizes: { by: { a: 1 } } }, null, 2)}\n`],
])('changes nothing in %s when one operation is refused', async (path, expected) => {
  const { settings, stored, updates } = await open('', path)
  settings.register('sizes', Sizes, { validate: ({ width }) => expect(width).toBe(1) })
  await settings.mutate('sizes', [{ op: 'set', path: ['by', 'a'], value: 1 }])

  const unset = { op: 'unset', path: ['by', 'a'] } as const
  // The unset is acceptable alone; the string fails the schema. In the next call the number passes
  // the schema, and `validate` refuses it.
  await expect(
    settings.mutate('sizes', [unset, { op: 'set', path: ['by', 'b'], value: 'x' }]),
  ).rejects.toThrow('by.b')
  await expect(settings.mutate('sizes', [unset, { op: 'set', path: ['width'], value: 2 }])).rejects.toThrow()

  // `a: 1` is still there, so neither unset leaked out of its refused batch. The single update
  // belongs to the first `mutate`.
  expect(stored()).toBe(expected)
  expect(updates).toHaveLength(1)
})

test('follows edits of the file, and keeps the last good values while it is broken', async () => {
  const { settings, file, stored, warnings, updates } = await open('')
  const widths: number[] = []
  settings.register('sizes', Sizes).watch(({ width }) => widths.push(width))

  writeFileSync(file, 'locale: { preference: zh }\nsizes: { width: 5 }\n')
  await expect.poll(() => widths, { timeout: 20_000 }).toEqual([5])
  // `locale` is announced ahead of `sizes` because namespaces are visited in order of
  // registration.
  expect(updates[0]).toEqual(['locale', { preference: 'zh' }])

  writeFileSync(file, 'locale: [')
  await expect.poll(() => warnings.join(), { timeout: 20_000 }).toContain('invalid settings document')
  // A write parses the file afresh, so it fails here and leaves the broken text for the user to
  // repair.
  await expect(settings.update('locale', { preference: 'en' })).rejects.toThrow('invalid settings document')
  expect([settings.get('locale'), stored()]).toEqual([{ preference: 'zh' }, 'locale: ['])
})
