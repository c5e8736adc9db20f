/*
 * Runs the profile service in a real `Context` against a fake launcher, whose mocks record what
 * was persisted and how often a restart was requested. The tests follow a selection through its
 * two steps, persisting and then restarting, and cover repeated calls, competing targets, failures
 * and disposal midway. The last one drives the same service through the tray menu, with a fake
 * runtime that collects the registered items.
 */
import { Context } from '@tarnel-ai/korvel'
import { expect, it, vi } from 'vitest'
import type { DesktopProfileCreateRequest, DesktopTrayItem } from '../../contracts/runtime.ts'
import { DesktopProfileService } from './profile-service.ts'
import * as trayMenu from './tray-menu.ts'

/**
 * Also serves as the launcher's `create`, so a newly created profile comes back as web-capable by
 * default.
 */
const summary = (name: string, webCapable = true) => ({
  name,
  dir: `/${name}`,
  exists: true,
  bundles: [],
  webCapable,
})

async function setUp() {
  const listed = [summary('desktop'), summary('工作 profile'), summary('headless', false)]
  const launcher = {
    current: { name: 'desktop', dir: '/desktop' },
    list: () => listed,
    create: vi.fn(summary),
    persistSelection: vi.fn(async (_name: string) => {}),
    requestRestart: vi.fn(async () => {}),
    // The launcher permits every deletion, so a refusal in these tests comes from the service.
    canDelete: () => true,
    delete: vi.fn(),
  }
  const ctx = new Context()
  await ctx.plugin(DesktopProfileService, launcher)
  return { ctx, launcher, profiles: ctx.desktopProfiles }
}

it('persists a selection once and restarts once, when asked', async () => {
  const { profiles, launcher } = await setUp()
  // `desktop` is already running. The final list of persisted names shows that choosing it wrote
  // nothing.
  expect((await profiles.prepareSelection('desktop')).restartRequired).toBe(false)
  const preparing = profiles.prepareSelection('work')
  // `toBe` demands the very same promise: a repeated call joins the work in progress instead of
  // persisting again.
  expect(profiles.prepareSelection('work')).toBe(preparing)
  // The target is protected from deletion as soon as preparation starts, before the selection is
  // persisted.
  expect([profiles.canDelete('work'), profiles.canDelete('other')]).toEqual([false, true])
  const selection = await preparing
  expect(await profiles.prepareSelection('work')).toBe(selection)
  await expect(profiles.delete('work')).rejects.toThrow('selected profile "work" cannot be deleted')
  expect(launcher.requestRestart).not.toHaveBeenCalled()

  expect(selection.restart()).toBe(selection.restart())
  await selection.restart()
  // Selecting the prepared profile reuses both the stored selection and its restart, so the counts
  // below stay at one.
  await profiles.select('work')
  expect(launcher.persistSelection.mock.calls).toEqual([['work']])
  expect(launcher.requestRestart).toHaveBeenCalledOnce()
})

it('gives a race to the first target that could be persisted', async () => {
  const { profiles, launcher } = await setUp()
  // Applies to the first call only, which is the one for `broken`. Its failure frees the place for
  // `work`, and `other` then finds it taken.
  launcher.persistSelection.mockRejectedValueOnce(new Error('broken'))
  const outcomes = await Promise.allSettled(['broken', 'work', 'other'].map((name) => profiles.select(name)))
  expect(outcomes.map((outcome) => (outcome.status === 'rejected' ? outcome.reason.message : 'ok'))).toEqual([
    'broken',
    'ok',
    'tovu-plugin-desktop: profile "work" is already selected for restart; cannot select "other" before restart',
  ])
  expect(launcher.requestRestart).toHaveBeenCalledOnce()
})

it('retries only the restart after it failed, and resolves when the restart ends the generation', async () => {
  const { ctx, profiles, launcher } = await setUp()
  // The first restart fails and leaves the selection persisted. The second disposes the context
  // from within, and the waiting `select` must still resolve.
  launcher.requestRestart
    .mockRejectedValueOnce(new Error('busy'))
    .mockImplementation(() => ctx.fiber.dispose())
  await expect(profiles.select('work')).rejects.toThrow('busy')
  const retry = profiles.select('work')
  expect(profiles.select('work')).toBe(retry)
  await retry
  expect(launcher.persistSelection).toHaveBeenCalledOnce()
  expect(launcher.requestRestart).toHaveBeenCalledTimes(2)
})

it('refuses every call after the generation, and restarts for no selection that lands late', async () => {
  const { ctx, profiles, launcher } = await setUp()
  // The context ends while the selection is being persisted, so the write succeeds but its caller
  // is rejected and no restart follows.
  launcher.persistSelection.mockImplementation(() => ctx.fiber.dispose())
  await expect(profiles.select('work')).rejects.toThrow('desktopProfiles service disposed')
  await expect(profiles.delete('other')).rejects.toThrow('desktopProfiles service disposed')
  expect(() => profiles.current).toThrow('desktopProfiles service disposed')
  expect(launcher.requestRestart).not.toHaveBeenCalled()
})

it('lists the profiles in the tray, and creates and selects one from there', async () => {
  const { ctx, profiles, launcher } = await setUp()
  const items = new Set<DesktopTrayItem>()
  const refresh = vi.fn()
  const runtime = {
    locale: 'en',
    registerTrayItem(item: DesktopTrayItem) {
      items.add(item)
      // Disposing the handle takes the item out of the set, which lets the end of the test check
      // that nothing stays registered.
      return { refresh, dispose: () => items.delete(item) }
    },
    // Stands for a user who submits the name `fresh` as soon as the window opens.
    openProfileCreateWindow: (request: DesktopProfileCreateRequest) => request.onSubmit('fresh'),
  }
  ctx.reflect.provide('desktopRuntime', runtime)
  await ctx.plugin(trayMenu)
  const [menu] = items
  const entries = menu?.submenu?.() ?? []
  expect(entries.map((entry) => [entry.label(), entry.checked?.(), entry.enabled?.()])).toEqual([
    ['desktop', true, true],
    ['工作 profile', false, true],
    ['headless (Unavailable for Desktop)', false, false],
    ['New Profile…', undefined, undefined],
  ])
  // Labels are functions, so entries built earlier pick up the new locale without the submenu
  // being rebuilt.
  runtime.locale = 'zh'
  expect([menu?.label(), entries[2]?.label()]).toEqual(['Profile：desktop', 'headless（不可用于桌面端）'])

  // Choosing the current profile persists nothing; only `fresh`, created by the last entry,
  // appears in the calls below.
  await entries[0]?.invoke()
  await entries[3]?.invoke()
  expect(launcher.create.mock.calls).toEqual([['fresh']])
  expect(launcher.persistSelection.mock.calls).toEqual([['fresh']])
  // `fresh` is now waiting for its restart, so another target is refused. That refusal leaves `工作
  // profile` unselected, which is why it can be deleted below.
  await expect(entries[1]?.invoke()).rejects.toThrow('already selected for restart')
  expect(refresh).toHaveBeenCalledOnce()
  await profiles.delete('工作 profile')
  expect(refresh).toHaveBeenCalledTimes(2)
  await ctx.fiber.dispose()
  expect(items.size).toBe(0)
})
