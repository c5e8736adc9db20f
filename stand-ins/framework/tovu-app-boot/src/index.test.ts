/*
 * Exercises the boot package through its public exports, on real temporary folders instead of a
 * mocked file system. The boot tests share `bootProfile`, which writes a small profile, loads its
 * patch file and boots a root from both; the others cover patch files, profile names, module
 * links, environment layers and the rejection handler. Tests that change global state put it back,
 * since later tests run in the same process.
 */
import { EventEmitter } from 'node:events'
import { existsSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Context } from '@tarnel-ai/korvel'
import {
  boot,
  composeEntries,
  healProfilesModuleFallback,
  installFailLoud,
  loadLayeredEnv,
  loadOptionalPatches,
  loadOverlayPatches,
  resolveProfileDir,
} from '@tarnel-ai/tovu-app-boot'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../desktop/testing/files.ts'

/** Boots a profile that holds one installed plugin, which provides its configuration as a service. */
function bootProfile(patch: string, setup?: (ctx: Context) => void): Promise<Context> {
  const dir = temporaryFolder({
    'korvel.yml': '[]\n',
    'patch.yml': patch,
    'node_modules/echo/package.json': '{ "type": "module", "exports": { "import": "./main.js" } }',
    'node_modules/echo/main.js': 'export const apply = (ctx, config) => ctx.provide(config.as, config)',
    'broken.mjs': 'export const apply = () => { throw new Error("no luck") }',
  })
  // The round trip through JSON shows that patches are plain data: an expression is still an
  // unevaluated `$js` object here and survives the copy.
  const patches = JSON.parse(JSON.stringify(loadOverlayPatches('test', join(dir, 'patch.yml'))))
  // Serves as the starting point for resolving `echo`, which is found in the `node_modules` beside
  // it. The `package.json` itself need not exist.
  const base = pathToFileURL(join(dir, 'package.json')).href
  return boot('test', join(dir, 'korvel.yml'), patches, setup, base)
}

test('boots rows of the profile and of the installation, with their expressions evaluated', async () => {
  const ctx = await bootProfile(`
    - insert:
        - { id: jobs, name: '@tarnel-ai/tovu-jobs' }
        - { id: off, name: missing, disabled: !!js "process.pid > 0" }
        - { id: set, group: true, config: [{ id: one, name: echo, config: { as: one, sum: !!js 1 + 1 } }] }`)

  // `1 + 1` has become 2. The row `off` names a missing package, but its expression is true for a
  // positive process id, so it is disabled and cannot fail the boot.
  expect(ctx.get('one')).toEqual({ as: 'one', sum: 2 })
  expect([...ctx.loader.entries()].map(({ id }) => id)).toEqual(['include:jobs', 'include:set:one'])
  await ctx.fiber.dispose()
})

test('names every row that failed and leaves nothing running', async () => {
  const released = vi.fn()
  const booting = bootProfile(
    '- insert: [{ id: a, name: ./broken.mjs }, { id: b, name: missing }]',
    (ctx) => {
      ctx.logger.exporter({ export() {} })
      // The effect returns the mock as its disposer, so a call to it proves that the root was
      // disposed.
      ctx.effect(() => released)
    },
  )

  // Both rows appear in one message, so loading does not stop at the first failure.
  await expect(booting).rejects.toThrow(/^test: failed to load .\/broken.mjs \(include:a\): no luck; missing/)
  expect(released).toHaveBeenCalledOnce()
})

test('does not see the profile once the internal resolver is off', async () => {
  const booting = bootProfile('- insert: [{ name: echo }]', (ctx) => {
    // `boot` sets its resolver before it runs the setup, so clearing it here takes effect before
    // the rows are mounted.
    ctx.loader.internal = undefined
  })
  await expect(booting).rejects.toThrow(/Cannot find package 'echo' imported from .*korvel-plugin-loader/)
})

test('replaces a configuration whole, and ignores changes of unknown rows or other packages', () => {
  const inserted = [{ insert: [{ id: 'a', name: 'one', config: { old: true } }] }]
  const changes = [
    { id: 'a', config: { new: true } },
    { id: 'a', name: 'two', disabled: true },
    { id: 'b', disabled: true },
  ]

  // `old` is gone because the configurations are not merged. The second change names package `two`
  // while row `a` holds `one`, so its `disabled` is ignored, as is the change to the unknown `b`.
  expect(composeEntries([inserted, changes])).toEqual([{ id: 'a', name: 'one', config: { new: true } }])
  // Composing must leave the given patches as they were.
  expect(inserted[0]?.insert[0]?.config).toEqual({ old: true })
})

test('tells a missing patch file from a wrong one', () => {
  const dir = temporaryFolder({ map: 'a: 1', empty: '', unclosed: '[' })
  const load = (name: string) => () => loadOptionalPatches('test', join(dir, name))

  expect(load('missing')()).toBeUndefined()
  expect(() => loadOverlayPatches('test', join(dir, 'missing'))).toThrow('no such file')
  expect(load('map')).toThrow('must be a top-level YAML array of loader patch entries')
  // An empty file parses to null, which is not an array, so it is refused where a missing file
  // gives undefined.
  expect(load('empty')).toThrow('must be a top-level YAML array of loader patch entries')
  expect(load('unclosed')).toThrow('failed to parse patches')
})

test.each(['a/b', 'a\\b', '..', 'node_modules'])('refuses the profile name %s', (name) => {
  expect(() => resolveProfileDir(name, '/home')).toThrow('invalid profile name')
})

test('links the installation for the profiles, unless an archive resolver serves them', async () => {
  const root = temporaryFolder({
    'app/package.json': '{ "dependencies": { "@a/b": "1", "absent": "1" } }',
    'app/node_modules/@a/b/package.json': '{}',
  })
  const options = { installAnchor: join(root, 'app/package.json'), home: join(root, 'home') }
  const marker = Symbol.for('tovu-plugin-desktop.archive-module-resolver')

  // A positive count makes the healing return before it touches the disk, hence no home folder
  // below.
  Reflect.set(globalThis, marker, 1)
  // The marker is global and would switch off the healing in later calls if it stayed.
  await healProfilesModuleFallback(options).finally(() => Reflect.deleteProperty(globalThis, marker))
  expect(existsSync(options.home)).toBe(false)

  await healProfilesModuleFallback(options)
  // The second run meets the link of the first and must accept it. The dependency `absent` has no
  // folder and is passed over.
  await healProfilesModuleFallback(options)
  expect(realpathSync(join(options.home, 'profiles/node_modules/@a/b'))).toBe(
    join(root, 'app/node_modules/@a/b'),
  )
})

test('layers the environment without overriding it or letting the working folder steer', () => {
  const root = temporaryFolder({
    '.env': 'SET=project\nBOTH=project\ntovu_home=/x\nDESKTOP_X=1\nELECTRON_X=1\nNODE_OPTIONS=--inspect',
    'home/.env': 'BOTH=user\nTOVU_OWN=user',
  })
  const original = process.env
  // Replaces the environment whole, so that variables of the machine running the test cannot show
  // up in the comparison below.
  process.env = { SET: '', TOVU_HOME: join(root, 'home') }
  onTestFinished(() => {
    process.env = original
  })

  const snapshot = loadLayeredEnv('test', root)

  // `SET` stays empty because an empty string counts as set. `BOTH` comes from the project, which
  // is layered before the home. `tovu_home` is dropped despite its lower case, while `TOVU_OWN`
  // passes because the home file is not filtered.
  expect(process.env).toEqual({ SET: '', TOVU_HOME: join(root, 'home'), BOTH: 'project', TOVU_OWN: 'user' })
  expect(snapshot.get('BOTH')).toEqual({ value: 'project', source: 'project-env', path: join(root, '.env') })
  // Leaving out the project as a source uncovers the value of the home file.
  expect(snapshot.getFrom('BOTH', ['process', 'user-env'])?.value).toBe('user')
  expect(snapshot.get('DESKTOP_X')).toBeUndefined()
})

test('reports an unhandled rejection, releases, and only then exits', async () => {
  const steps: string[] = []
  // Records output and exit in one list, which makes their order testable and keeps the test
  // process alive.
  const host = Object.assign(new EventEmitter(), {
    stderr: { write: (text: string) => steps.push(text) },
    exit: (code: number) => steps.push(`exit ${code}`),
  })
  const remove = installFailLoud('test', host, () => Promise.reject('stuck'))

  host.emit('unhandledRejection', 'lost')

  // `emit` does not wait for the asynchronous handler, so the steps are polled.
  await expect
    .poll(() => steps)
    .toEqual(['test: fatal unhandled rejection: lost\n', 'test: failed to release: stuck\n', 'exit 1'])
  remove()
  expect(host.listenerCount('unhandledRejection')).toBe(0)
})
