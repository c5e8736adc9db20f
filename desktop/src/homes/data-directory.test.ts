/*
 * Runs selection and resolution of data directories against real temporary folders, so links,
 * permission bits and missing paths behave as they do on disk. The cases share one pattern:
 * resolve the current location, pass it to a selection as the caller's view, then look at the
 * locator and at the folders that were touched. They cover accepted targets, refused targets, a
 * view that has gone out of date, and a locator whose content or mode is wrong.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../testing/files.ts'
import { replaceFile } from '../base/state-file.ts'
import { createDesktopWebProfile } from '../profiles/catalog/creation.ts'
import { resolveDesktopDataDirectory, selectDesktopDataDirectory } from './data-directory.ts'
import { desktopDataDirectoryStatePath } from './locator-file.ts'

/**
 * Builds a fresh root for each call, so no locator carries over between cases. The fallback home
 * is `home`, with the source `environment`.
 */
function machine() {
  const root = temporaryFolder({ 'home/work': '', 'cluttered/file': '' })
  const at = (name: string) => join(root, name)
  mkdirSync(at('empty'))
  const resolve = () => resolveDesktopDataDirectory(at('data'), at('home'), 'environment')
  return { at, resolve, locator: desktopDataDirectoryStatePath(at('data')) }
}

test('a selection overrides the fallback from then on and leaves both homes alone', async () => {
  const { at, resolve, locator } = machine()
  createDesktopWebProfile(at('other'), 'desktop')
  const first = await selectDesktopDataDirectory(at('data'), resolve(), at('empty'))
  const second = await selectDesktopDataDirectory(at('data'), resolve(), at('other'))

  expect([first.target.kind, second.target.kind]).toEqual(['empty', 'existing'])
  expect(resolve()).toEqual({
    homeDir: at('other'),
    previousHome: at('empty'),
    generation: 2,
    source: 'desktop',
  })
  expect([readdirSync(at('home')), readdirSync(at('empty')), permissions(locator)]).toEqual([
    ['work'],
    [],
    0o600,
  ])
  // With the locator in place, a vanished home is an error; resolution does not drop back to
  // `home`.
  rmSync(at('other'), { recursive: true })
  expect(resolve).toThrow('configured Tovu home is unavailable')
})

// `home/inside` lies within the current home and `.` contains it, so both conflict. `link` points
// to a usable empty folder and is still refused.
test.for([
  ['cluttered', 'target-invalid'],
  ['home', 'path-conflict'],
  ['home/inside', 'path-conflict'],
  ['.', 'path-conflict'],
  ['link', 'target-unavailable'],
  ['missing', 'target-unavailable'],
] as const)('refuses the target %s as %s', async ([target, code]) => {
  const { at, resolve, locator } = machine()
  symlinkSync(at('empty'), at('link'))
  await expect(selectDesktopDataDirectory(at('data'), resolve(), at(target))).rejects.toMatchObject({ code })
  expect(existsSync(locator)).toBe(false)
})

test('a stale view creates nothing', async () => {
  const { at, resolve } = machine()
  const stale = resolve()
  await selectDesktopDataDirectory(at('data'), stale, at('empty'))
  // The stale view has generation 0 while the locator already says 1, so the call fails before
  // `createIfMissing` takes effect.
  const late = selectDesktopDataDirectory(at('data'), stale, at('new'), { createIfMissing: true })
  await expect(late).rejects.toMatchObject({ code: 'busy' })
  expect(existsSync(at('new'))).toBe(false)
})

test.for([
  [{ extra: 1 }, 0o600, 'exactly the supported'],
  [{ generation: 0 }, 0o600, 'exactly the supported'],
  [{ activeHome: 'relative' }, 0o600, 'bounded absolute path'],
  [{ updatedAt: '2026-01-01T00:00:00Z' }, 0o600, 'canonical ISO timestamp'],
  [{}, 0o644, 'permissions must be 600'],
] as const)('never takes a damaged locator for a missing one: %j', ([fields, mode, message]) => {
  // Each row changes one field of a valid record, or just the mode. The `Date` is serialised with
  // milliseconds, which the timestamp row lacks.
  const { at, resolve, locator } = machine()
  const valid = {
    version: 1,
    activeHome: at('home'),
    previousHome: null,
    generation: 1,
    updatedAt: new Date(),
  }
  replaceFile(locator, JSON.stringify({ ...valid, ...fields }))
  chmodSync(locator, mode)
  expect(resolve).toThrow(message)
})
