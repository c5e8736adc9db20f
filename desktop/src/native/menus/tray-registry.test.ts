/*
 * Checks how registered items become menu templates and how their commands run. Clicks are made by
 * calling an entry's `click` directly, and `outline` flattens a template into one string that
 * shows order and separators. Commands start only after the click has returned, so the tests poll
 * for their effects.
 */
import type { MenuItemConstructorOptions } from 'electron'
import { expect, test, vi } from 'vitest'
import type { DesktopTrayItem } from '../../contracts/runtime.ts'
import { TrayRegistry } from './tray-registry.ts'

const item = (label: string, more: Partial<DesktopTrayItem> = {}): DesktopTrayItem => ({
  group: 'tools',
  order: 10,
  label: () => label,
  invoke() {},
  ...more,
})
/**
 * A separator has no label and shows as `|`. Submenus are not followed.
 */
const outline = (menu: MenuItemConstructorOptions[]) => menu.map(({ label }) => label ?? '|').join(' ')

test('orders the items within their groups, and a disposed one leaves no trace', () => {
  const rebuild = vi.fn()
  const registry = new TrayRegistry(rebuild, expect.unreachable)
  const tray = () => outline(registry.buildTrayTemplate('en', 'App', { show() {}, quit() {} }))
  const registrations = [
    item('A', { order: 20 }),
    item('S', { group: 'status', order: -100 }),
    item('B'),
    item('C'),
  ].map((each) => registry.register(each))
  // B and C share order 10 and keep the order in which they were registered; A has 20 and follows.
  // S sorts lowest with -100 but still comes last, because the group counts before the order.
  expect(tray()).toBe('Open App | B C A | S | Quit')
  expect(outline(registry.buildApplicationMenuItems())).toBe('B C A | S')

  for (const registration of registrations) registration.dispose()
  expect(tray()).toBe('Open App | Quit')
  // Forgets the calls made by registering and disposing, so that only those of a registration
  // already gone would count.
  rebuild.mockClear()
  registrations[0]?.refresh()
  registrations[0]?.dispose()
  expect(rebuild).not.toHaveBeenCalled()
})

test('runs a command after its click has returned, and logs its failure', async () => {
  const logError = vi.fn()
  const invoke = vi.fn(() => {
    throw new Error('no terminal')
  })
  const registry = new TrayRegistry(() => {}, logError)
  registry.register(item('A', { invoke }))
  Reflect.apply(registry.buildApplicationMenuItems()[0]?.click ?? expect.unreachable, undefined, [])
  // The command waits for a promise, so it cannot have run yet. Its synchronous throw then becomes
  // a rejection, which is logged.
  expect(invoke).not.toHaveBeenCalled()
  await expect.poll(() => logError.mock.calls).toEqual([['tray command failed: no terminal']])
})

test('runs the update command only while it is there and enabled', async () => {
  const registry = new TrayRegistry(() => {}, expect.unreachable)
  // Answers false once and true from then on. Each check asks once, so the first is declined and
  // the second runs the command.
  const [invoke, enabled] = [vi.fn(), vi.fn(() => true).mockReturnValueOnce(false)]
  expect(await registry.invokeUpdateCheck()).toBe(false)
  registry.register(item('U', { id: 'check-for-updates', invoke, enabled }))
  expect([await registry.invokeUpdateCheck(), await registry.invokeUpdateCheck()]).toEqual([false, true])
  expect(invoke).toHaveBeenCalledOnce()
})

test('draws the menus again after a click on a marked entry, whose command may change nothing', async () => {
  const rebuild = vi.fn()
  const registry = new TrayRegistry(rebuild, expect.unreachable)
  const submenu = () => [{ type: 'radio' as const, label: () => 'work', checked: () => false, invoke() {} }]
  registry.register(item('Profile', { submenu }))
  const entries = registry.buildApplicationMenuItems()[0]?.submenu
  Reflect.apply((Array.isArray(entries) && entries[0]?.click) || expect.unreachable, undefined, [])
  // One call comes from `register`, the other from the click on an entry that has `checked`.
  await expect.poll(() => rebuild).toHaveBeenCalledTimes(2)
})
