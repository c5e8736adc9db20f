/*
 * Tests switching bundles off and on at three levels: the stored state with its switch functions,
 * the inventory read from the manifest, and the mounted service with its confirmations. Each test
 * works on real files in temporary folders, so stored results are read back from disk. The service
 * tests also control the clock, and one holds the state lock itself to fix the order of events.
 */
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Context } from '@tarnel-ai/korvel'
import { describe, expect, test } from 'vitest'
import { permissions, temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { WEB_BUNDLES, writeProfile } from '../../../testing/profiles.ts'
import { disableDesktopProfileBundle, enableDesktopProfileBundle } from './bundle-switch.ts'
import {
  clearDesktopProfilePluginState,
  desktopPluginStatePath,
  readDesktopDisabledBundles,
} from './disabled-state.ts'
import { readDesktopProfileBundleInventory } from './inventory.ts'
import { DesktopPluginsService } from './service.ts'

const entry = (profileName: string, ...disabledBundles: string[]) => ({ profileName, disabledBundles })
const stateOf = (...profiles: object[]) => JSON.stringify({ version: 1, profiles })
/**
 * A count of 3 gives p0, p1, p2, which are valid both as profile names and as package names.
 */
const numbered = (count: number) => Array.from({ length: count }, (_, index) => `p${index}`)

/**
 * The profile lists notes twice, for the tests of duplicates, and only notes is a dependency, so
 * only it can be uninstalled. Without an argument no state file exists, which counts as nothing
 * disabled.
 */
function setUp(state?: string) {
  const homeDir = temporaryFolder()
  const statePath = desktopPluginStatePath(temporaryFolder())
  const dir = writeProfile(homeDir, 'work', [...WEB_BUNDLES, 'notes', 'maps', 'notes'], {
    dependencies: { notes: '1' },
  })
  if (state !== undefined) writeFiles(dirname(statePath), { 'state.json': state })
  // A function, so that each call reads the file as it is at that moment.
  const stored = (): unknown => JSON.parse(readFileSync(statePath, 'utf8')).profiles
  return { bootstrap: { profileName: 'work', homeDir, statePath }, homeDir, statePath, dir, stored }
}

describe('disabled bundles', () => {
  // The counts lie just past the limits: 65 profiles against 64, and 513 names against 512. The
  // last state is padded with spaces, which JSON allows, so its size of 65,537 bytes is the only
  // thing wrong with it.
  test.each([
    ['invalid plugin-management state at', '{broken'],
    ['version or profiles', '{"version":2,"profiles":[]}'],
    ['duplicate profile state "a"', stateOf(entry('a'), entry('a'))],
    ['invalid desktop profile name', stateOf(entry('../a'))],
    ['too many profiles', stateOf(...numbered(65).map((name) => entry(name)))],
    ['disabledBundles for profile "a"', stateOf(entry('a', ...numbered(513)))],
    ['disabledBundles for profile "b"', stateOf(entry('b', '../x'))],
    ['too large', stateOf().padEnd(65_537)],
  ])('refuses a state and leaves it alone: %s', async (message, state) => {
    const { bootstrap, statePath } = setUp(state)
    expect(() => readDesktopDisabledBundles(statePath, 'work')).toThrow(message)
    // The direct reader gives the detailed message, while the switch reports only its code and
    // keeps the detail as the cause.
    await expect(disableDesktopProfileBundle(bootstrap, 'notes')).rejects.toMatchObject({
      code: 'persistence-failed',
    })
    expect(readFileSync(statePath, 'utf8')).toBe(state)
  })

  test('stores concurrent changes in canonical order, keeping stale names and other profiles', async () => {
    const { bootstrap, statePath, stored } = setUp(
      stateOf(entry('work', 'stale', 'gone', 'stale'), entry('Other', 'x')),
    )
    // Both changes start together. Each reads and writes inside the lock, so the later one sees
    // what the earlier one stored and neither name is lost.
    await Promise.all(['notes', 'maps'].map((name) => disableDesktopProfileBundle(bootstrap, name)))
    expect(stored()).toEqual([entry('Other', 'x'), entry('work', 'gone', 'maps', 'notes', 'stale')])
    expect(permissions(statePath)).toBe(0o600)
    // The name is still stored but no longer in the manifest, so it cannot be enabled. Clearing
    // the whole profile below does remove it.
    await expect(enableDesktopProfileBundle(bootstrap, 'stale')).rejects.toMatchObject({
      code: 'invalid-target',
    })
    await clearDesktopProfilePluginState(statePath, 'work')
    expect(stored()).toEqual([entry('Other', 'x')])
  })

  // Both states are exactly at a limit and still readable. Disabling notes would add work as the
  // 65th profile, or notes as the 513th name. Each of the 64 profiles holds a name because the
  // writer does not count empty ones.
  test.each([
    ['profiles', stateOf(...numbered(64).map((name) => entry(name, 'x')))],
    ['names', stateOf(entry('work', ...numbered(512)))],
  ])('never writes more %s than it would read', async (_, state) => {
    const { bootstrap, statePath } = setUp(state)
    await expect(disableDesktopProfileBundle(bootstrap, 'notes')).rejects.toMatchObject({
      code: 'persistence-failed',
    })
    expect(readFileSync(statePath, 'utf8')).toBe(state)
  })

  test('passes on a refusal to authorize, and writes nothing through a linked folder', async () => {
    const { bootstrap, statePath } = setUp()
    const refusal = new Error('not now')
    // Checked with toBe: the caller gets its own error object back, not a wrapped one.
    await expect(disableDesktopProfileBundle(bootstrap, 'notes', () => Promise.reject(refusal))).rejects.toBe(
      refusal,
    )
    const elsewhere = temporaryFolder()
    // The refused attempt above has already created this folder, because the lock is taken before
    // authorize runs. It can therefore be removed here and replaced by a link.
    rmSync(dirname(statePath), { recursive: true })
    symlinkSync(elsewhere, dirname(statePath))
    await expect(disableDesktopProfileBundle(bootstrap, 'notes')).rejects.toMatchObject({
      code: 'persistence-failed',
    })
    expect(readdirSync(elsewhere)).toEqual([])
  })
})

describe('inventory', () => {
  test('lists each bundle once, and never counts a product bundle as disabled', () => {
    // The state names the product's bundles as well, yet they must come out as active.
    const { bootstrap } = setUp(stateOf(entry('work', 'maps', ...WEB_BUNDLES)))
    expect(readDesktopProfileBundleInventory(bootstrap)).toEqual([
      ...WEB_BUNDLES.map((packageName) => ({
        packageName,
        status: 'active',
        mutable: false,
        uninstallable: false,
      })),
      { packageName: 'notes', status: 'active', mutable: true, uninstallable: true },
      { packageName: 'maps', status: 'disabled', mutable: true, uninstallable: false },
    ])
  })

  // The first manifest is a quoted string with an invalid byte, which a lenient decoder would turn
  // into valid JSON. The second starts with a byte order mark and must fail for being an array,
  // not for its syntax. The last is valid JSON apart from being one byte too long.
  test.each([
    ['invalid active profile manifest', new Uint8Array([0x22, 0xff, 0x22])],
    ['must hold a JSON object', '\uFEFF[]'],
    ['dependencies are invalid', '{"dependencies":{"Upper":"1"}}'],
    ['tovu.profile field must be an object', '{"tovu":{"profile":null}}'],
    ['tovu.profile.bundles is invalid', '{"tovu":{"profile":{"bundles":["../x"]}}}'],
    ['is too large', '{}'.padEnd(1024 * 1024 + 1)],
  ])('refuses a manifest: %s', (message, manifest) => {
    const { bootstrap, dir } = setUp()
    writeFiles(dir, { 'package.json': manifest })
    expect(() => readDesktopProfileBundleInventory(bootstrap)).toThrow(message)
  })
})

describe('the service', () => {
  async function mount() {
    const files = setUp()
    // An object, so that the now callback sees the time a test sets later.
    const clock = { now: 0 }
    const ctx = new Context()
    await ctx.plugin(DesktopPluginsService, {
      ...files.bootstrap,
      installAnchor: join(files.homeDir, 'package.json'),
      now: () => clock.now,
    })
    const plugins = ctx.desktopPlugins
    // An unlisted name gives an empty id, which leaves the refusal to the service.
    const idOf = (name: string) =>
      plugins.list().find((bundle) => bundle.packageName === name)?.bundleId ?? ''
    return {
      ...files,
      ctx,
      clock,
      plugins,
      idOf,
      // Opens a confirmation for disabling and returns its id; nothing is switched yet.
      confirm: (name: string) => plugins.previewDisable(idOf(name)).previewId,
    }
  }
  const failsWith = (code: string) => expect.objectContaining({ name: 'DesktopPluginsError', code })

  test('switches a bundle off and on under one id, each confirmation serving once', async () => {
    const { plugins, idOf, stored } = await mount()
    const id = idOf('notes')
    const preview = plugins.previewDisable(id)
    // The clock stands at 0, so the expiry shows a lifetime of five minutes, or 300,000 ms.
    expect(preview).toMatchObject({
      profileName: 'work',
      packageName: 'notes',
      expiresAt: '1970-01-01T00:05:00.000Z',
    })
    // A confirmation for disabling does not serve for enabling. The wrong attempt does not use it
    // up either, as the next call succeeds with it.
    await expect(plugins.executeEnable(preview.previewId)).rejects.toEqual(failsWith('preview-expired'))
    expect(await plugins.executeDisable(preview.previewId)).toEqual({ packageName: 'notes' })
    await expect(plugins.executeDisable(preview.previewId)).rejects.toEqual(failsWith('preview-expired'))
    expect(plugins.isDisabled('notes')).toBe(true)
    expect(() => plugins.previewDisable(id)).toThrow(failsWith('already-disabled'))

    await plugins.executeEnable(plugins.previewEnable(id).previewId)
    // The profile's set is empty after enabling, so its entry is left out of the file.
    expect(stored()).toEqual([])
    expect(() => plugins.previewEnable(id)).toThrow(failsWith('already-active'))
    // A package name is not accepted in place of a bundle id.
    expect(() => plugins.previewDisable('notes')).toThrow(failsWith('invalid-target'))
    expect(() => plugins.previewDisable(idOf('@tarnel-ai/tovu-base'))).toThrow(failsWith('immutable-target'))
  })

  test('refuses a confirmation that was crowded out, has expired or has lost its target', async () => {
    const { plugins, clock, confirm, homeDir, statePath } = await mount()
    // Of 257 open confirmations the first has been dropped. The third is still known, as its
    // different error code below shows.
    const [crowdedOut = '', expired = '', orphaned = ''] = numbered(257).map(() => confirm('notes'))
    await expect(plugins.executeDisable(crowdedOut)).rejects.toEqual(failsWith('preview-expired'))
    writeProfile(homeDir, 'work')
    await expect(plugins.executeDisable(orphaned)).rejects.toEqual(failsWith('invalid-target'))
    // Exactly the lifetime: a confirmation is no longer valid at the moment of its expiry. The
    // target is gone too, so the code also shows that expiry is judged first.
    clock.now = 300_000
    await expect(plugins.executeDisable(expired)).rejects.toEqual(failsWith('preview-expired'))
    expect(existsSync(statePath)).toBe(false)
  })

  test('refuses a second change while one runs, and keeps its confirmation', async () => {
    const { plugins, confirm } = await mount()
    const second = confirm('maps')
    // Not awaited, so that the next call arrives while this change is still running.
    const running = plugins.executeDisable(confirm('notes'))
    await expect(plugins.executeDisable(second)).rejects.toThrow(
      'Another Desktop plugin change is already running.',
    )
    await running
    // The same confirmation works now, so the refusal above did not consume it.
    await plugins.executeDisable(second)
    expect(plugins.disabledPackageNames()).toEqual(['maps', 'notes'])
  })

  test('writes nothing when its generation ends while it waits for the lock', async () => {
    const { ctx, plugins, confirm, bootstrap, stored } = await mount()
    // The first promise reports that the other change holds the lock; the second keeps it there
    // until the test lets go.
    const locked = Promise.withResolvers<void>()
    const unlock = Promise.withResolvers<void>()
    const holder = disableDesktopProfileBundle(bootstrap, 'maps', () => {
      locked.resolve()
      return unlock.promise
    })
    // Without this wait the service's change might get the lock first and finish before the
    // disposal.
    await locked.promise
    const waiting = plugins.executeDisable(confirm('notes'))
    // Disposal must complete while the change still waits, since the lock is released only
    // afterwards. A disposal that waited for the change would hang here.
    await ctx.fiber.dispose()
    unlock.resolve()
    await expect(waiting).rejects.toEqual(failsWith('persistence-failed'))
    await holder
    // Only the change that held the lock was stored. The waiting one got the lock after its
    // generation had ended, and notes is absent.
    expect(stored()).toEqual([entry('work', 'maps')])
    expect(() => plugins.list()).toThrow('desktopPlugins service disposed')
  })
})
