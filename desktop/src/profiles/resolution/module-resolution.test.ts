/*
 * Checks which copy of a package wins when a profile, the folders around it and the installation
 * each hold one. Every test lays out labelled packages in a temporary root and then runs a script
 * in a fresh process, because the resolver changes state that belongs to the whole process. The
 * packages answer with their labels, so a result such as "profile > install > import" spells the
 * route: a profile plugin, its dependency from the installation, loaded by import. Failures come
 * back as an error code or name in the same place.
 */
import { mkdirSync, renameSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { describe, expect, test } from 'vitest'
import { buildArchivedInstallation, runInInstallation } from '../../../testing/archived-installation.ts'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { installPackage, writeProfile } from '../../../testing/profiles.ts'
import { requireWindows, windowsPath } from '../../../testing/wine.ts'

/**
 * Built once for all tests; setUp() then calls the result to put an installation into each test's
 * own root.
 */
const install = await buildArchivedInstallation({
  'module-resolution': 'profiles/resolution/module-resolution.ts',
})

/** A package for both module systems that answers with its label, then with what its dependency answers. */
function provide(
  folder: string,
  name: string,
  label: string,
  { version = '1.0.0', needs = '' } = {},
): string {
  // The pattern maps a subpath such as "newer/features/extra" to features/extra.cjs, which lets a
  // test ask for a part of a package as well as its entry.
  const exports = {
    '.': { import: './index.mjs', require: './index.cjs' },
    './features/*': './features/*.cjs',
  }
  // The entries only pass on inner/own, so a dependency is requested from a module deeper in the
  // package and not from its entry. With no needs, the spread literal ends the chain: label
  // "profile" gives ['profile', 'import']. With needs "gap" it is ['profile', 'install',
  // 'import'].
  return installPackage(
    folder,
    name,
    { version, exports },
    {
      'index.mjs': `export { default } from './inner/own.mjs'`,
      'inner/own.mjs': `export default ['${label}', ...${needs ? `(await import('${needs}')).default` : '["import"]'}]`,
      'index.cjs': `module.exports = require('./inner/own.cjs')`,
      'inner/own.cjs': `module.exports = ['${label}', ...${needs ? `require('${needs}')` : '["require"]'}]`,
      'features/extra.cjs': `module.exports = ['${label} extra']`,
    },
  )
}

function link(target: string, path: string): void {
  mkdirSync(dirname(path), { recursive: true })
  symlinkSync(target, path)
}

/**
 * Two profiles share one home. The script knows their manifest URLs as A and B, and required()
 * asks on behalf of A unless told otherwise. Values reach the script as JSON text and return
 * through JSON, so an undefined in an array arrives as null.
 */
function setUp() {
  const root = temporaryFolder()
  const home = join(root, 'home')
  const archive = install(root)
  const profile = writeProfile(home, 'a')
  const other = writeProfile(home, 'b')
  const manifestUrl = (dir: string) => JSON.stringify(pathToFileURL(join(dir, 'package.json')))
  /** Runs the body in a fresh process. A failed request answers with the error's code or name. */
  const run = (body: string) =>
    runInInstallation(
      archive,
      `import fs from 'node:fs'
      import Module, { createRequire } from 'node:module'
      import { load } from '@tarnel-ai/korvel-plugin-loader'
      import { installProfilePackageResolver as retain } from './module-resolution.js'
      const [A, B] = [${manifestUrl(profile)}, ${manifestUrl(other)}]
      const failure = (error) => error.code ?? error.name
      const imported = (name) => load(name).then((module) => module.default.join(' > '), failure)
      const required = (name, from = A) => { try { return createRequire(from)(name).join(' > ') } catch (error) { return failure(error) } }
      console.log(JSON.stringify(await (async () => { ${body} })()))`,
    )
  return { root, home, archive, profile, other, shared: join(home, 'profiles'), run }
}

// The second column is script text put before each request: import has to be awaited, while
// require answers at once.
describe.each([
  ['import', 'await imported'],
  ['require', 'required'],
])('through %s', (system, ask) => {
  const answers = (run: (body: string) => unknown, ...names: string[]) =>
    run(`retain(A); return [${names.map((name) => `${ask}('${name}')`)}]`)

  test('a plugin comes from the profile only when its own copy is newer or the only one', () => {
    const { home, archive, profile, shared, run } = setUp()
    // All five are in the installation at 1.0.0, and only "newer" is beaten by the profile, with
    // 1.0.1. The 999.0.0 copies would win on version alone; they lose because they lie above the
    // profile or in the shared folder, even when the profile links to one.
    for (const name of ['newer', 'equal', 'above', 'stale', 'relinked']) provide(archive, name, 'install')
    provide(profile, 'newer', 'profile', { version: '1.0.1' })
    provide(profile, 'equal', 'profile')
    provide(profile, 'own', 'profile')
    provide(home, 'above', 'home', { version: '999.0.0' })
    provide(shared, 'stale', 'shared', { version: '999.0.0' })
    link(
      provide(shared, 'relinked', 'shared', { version: '999.0.0' }),
      join(profile, 'node_modules/relinked'),
    )
    // Present in the shared folder alone, so it must fail just like "absent", which exists
    // nowhere.
    provide(shared, 'leftover', 'shared')
    expect(
      answers(
        run,
        'newer',
        'newer/features/extra',
        'own',
        'equal',
        'above',
        'stale',
        'relinked',
        'leftover',
        'absent',
      ),
    ).toEqual([
      `profile > ${system}`,
      'profile extra',
      `profile > ${system}`,
      ...Array(4).fill(`install > ${system}`),
      ...Array(2).fill('PackageOverlayNotFoundError'),
    ])
  })

  test('a dependency comes from the other side where its own has none, and never from an older release', () => {
    const { root, archive, profile, shared, run } = setUp()
    for (const name of ['gap', 'stale', 'old']) provide(archive, name, 'install')
    provide(shared, 'stale', 'shared', { version: '999.0.0' })
    // Here the requester's own side does hold a copy, but the link leads into the unpacked folder
    // of another installation, so the answer must still come from the current one.
    link(
      provide(join(root, 'old/app.asar.unpacked'), 'old', 'old release'),
      join(profile, 'node_modules/old'),
    )
    for (const needs of ['gap', 'stale', 'old', 'absent'])
      provide(profile, `needs-${needs}`, 'profile', { needs })
    // Crosses sides twice: the installation's package needs one from the profile, whose own
    // dependency comes from the installation again, past the 999.0.0 copy in the shared folder.
    provide(archive, 'shipped', 'install', { needs: 'needs-stale' })
    // The two module systems report a missing dependency as ERR_MODULE_NOT_FOUND and
    // MODULE_NOT_FOUND; the partial match covers both.
    expect(answers(run, 'needs-gap', 'needs-stale', 'needs-old', 'shipped', 'needs-absent')).toEqual([
      ...Array(3).fill(`profile > install > ${system}`),
      `install > profile > install > ${system}`,
      expect.stringContaining('MODULE_NOT_FOUND'),
    ])
  })

  test('a plugin linked in from elsewhere reaches the profile, and alone may use the shared folder', () => {
    const { root, profile, shared, run } = setUp()
    provide(profile, 'own', 'profile')
    provide(shared, 'common', 'shared')
    for (const needs of ['own', 'common']) {
      const checkout = join(root, `checkout-${needs}`)
      // Moved out of node_modules and linked back, so the plugin's real path lies outside the
      // profile and only the link ties it to one.
      renameSync(provide(root, `needs-${needs}`, 'linked', { needs }), checkout)
      link(checkout, join(profile, `node_modules/needs-${needs}`))
    }
    expect(answers(run, 'needs-own', 'needs-common')).toEqual([
      `linked > profile > ${system}`,
      `linked > shared > ${system}`,
    ])
  })
})

test('a linked profile is recognised under its real path, and nothing else reaches its packages', () => {
  const { root, archive, profile, run } = setUp()
  provide(archive, 'shipped', 'install')
  provide(profile, 'own', 'profile')
  writeFiles(profile, { 'local.mjs': `export { default } from 'shipped'` })
  // The folder moves and a link takes its place, so A still names the old path while the modules
  // really lie under checkout. The query on local.mjs checks that a reload suffix does not hide
  // the profile either.
  renameSync(profile, join(root, 'checkout'))
  link(join(root, 'checkout'), profile)
  expect(
    run(`retain(A); return [
      await imported(new URL('local.mjs?reload=1', A).href),
      required('shipped', new URL('.', A)),
      required('shipped', B),
      await import('own').catch(failure),
      required('own', import.meta.url),
    ]`),
  ).toEqual([
    'install > import',
    'install > require',
    'MODULE_NOT_FOUND',
    'ERR_MODULE_NOT_FOUND',
    'MODULE_NOT_FOUND',
  ])
})

test('plugins get the very module of the installation, and no path in the archive is looked up', () => {
  const { archive, profile, run } = setUp()
  provide(archive, 'framework', 'install', { needs: 'library' })
  provide(archive, 'library', 'install')
  installPackage(profile, 'plugin', { type: 'module' }, { 'index.js': `export { default } from 'framework'` })
  // The wrapper goes in before retain(), so the resolver's own lookups are recorded too. That some
  // were recorded at all is asserted as well, since an empty list would pass the archive check
  // without proving anything. Comparing the arrays by identity shows that the framework was
  // evaluated once.
  expect(
    run(`const { native } = fs.realpathSync, lookups = []
      fs.realpathSync.native = (path) => (lookups.push(path), native(path))
      retain(A)
      const same = (await load('plugin')).default === (await import('framework')).default
      const self = createRequire(A)('tovu-plugin-desktop/package.json').name
      return [same, self, lookups.length > 0, lookups.filter((path) => path.includes('app.asar'))]`),
  ).toEqual([true, 'tovu-plugin-desktop', true, []])
})

test('the latest retain answers the Loader, and the last release restores the runtime', () => {
  const { profile, other, run } = setUp()
  provide(profile, 'plugin', 'a')
  provide(other, 'plugin', 'b')
  // The query makes the runtime evaluate a second instance, which has to share the first one's
  // global state. The retains get sequences 1 (A), 2 (B) and 3 (A). Releasing 3 drops A back to 1,
  // so B answers with 2; releasing B leaves A. The marker counts retains, not profiles, hence 3 at
  // first, and calling each release twice must lower it only once.
  expect(
    run(`const original = Module._resolveFilename
      const marker = () => globalThis[Symbol.for('tovu-plugin-desktop.archive-module-resolver')]
      const look = async (name) => [await imported(name), marker(), Module._resolveFilename === original]
      const reloaded = await import('./module-resolution.js?again')
      const releases = [retain(A), reloaded.installProfilePackageResolver(B), retain(A)]
      const seen = [await look('plugin')]
      for (const release of releases.reverse()) { release(); release(); seen.push(await look('plugin')) }
      return seen`),
  ).toEqual([
    ['a > import', 3, false],
    ['b > import', 2, false],
    ['a > import', 1, false],
    ['ERR_MODULE_NOT_FOUND', null, true],
  ])
})

test('a choice lasts until the next retain, but a missing package is looked for again', () => {
  const { root, archive, profile, run } = setUp()
  provide(archive, 'plugin', 'install')
  provide(join(root, 'download'), 'plugin', 'profile', { version: '2.0.0' })
  provide(join(root, 'download'), 'late', 'profile')
  // One rename brings in both plugin 2.0.0 and "late". The subpath still comes from the
  // installation, as the choice holds for the whole package, while "late" is found because its
  // earlier failure was not kept. Only the second retain lets 2.0.0 win.
  expect(
    run(`retain(A)
      const seen = [await imported('plugin'), await imported('late')]
      fs.renameSync(${JSON.stringify(join(root, 'download/node_modules'))}, ${JSON.stringify(join(profile, 'node_modules'))})
      seen.push(await imported('plugin/features/extra'), await imported('late'))
      retain(A)
      return [...seen, await imported('plugin')]`),
  ).toEqual([
    'install > import',
    'PackageOverlayNotFoundError',
    'install extra',
    'profile > import',
    'profile > import',
  ])
})

test('adopts the state of an earlier release, and refuses anything but a manifest', () => {
  const { profile, run } = setUp()
  provide(profile, 'plugin', 'profile')
  // Strips the live state down and plants a resolve that throws. The next retain must fill the
  // gaps and replace that function. The first retain is still held, so its sequence 1 is put back
  // into the rebuilt set; when the second is released at once, the registration returns to 1 and
  // goes on answering.
  expect(
    run(`retain(A)
      const state = globalThis[Symbol.for('tovu-plugin-desktop.profile-package-resolver.v1')]
      for (const field of ['activeSequences', 'canonicalPaths', 'overlayCandidates']) delete state.registrations.get(A)[field]
      Object.assign(state, { nextSequence: undefined, resolve: () => { throw new Error('outdated') } })
      retain(A)()
      const refusals = ['https://example.com/package.json', A + '?generation=1', new URL('korvel.yml', A).href].map((url) => {
        try { retain(url) } catch (error) { return error.message.split('requires ')[1] }
      })
      return [await imported('plugin'), ...refusals]`),
  ).toEqual(['profile > import', 'a plain file URL', 'a plain file URL', 'a package.json anchor'])
})

test('both sides are told apart by their Windows paths too', async (context) => {
  const windows = await requireWindows(context)
  const { archive, profile, shared } = setUp()
  provide(archive, 'framework', 'install')
  provide(shared, 'framework', 'shared', { version: '999.0.0' })
  provide(profile, 'plugin', 'profile', { needs: 'framework' })
  // Written beside the built module so that the relative import finds it. Joining the outer array
  // turns each inner one into comma-separated text, which gives "profile,install,import" and then
  // "profile,install,require"; a "shared" in either would mean that the 999.0.0 copy had been
  // taken.
  writeFiles(archive, {
    'lib/scenario.js': `import { createRequire } from 'node:module'
      import { pathToFileURL } from 'node:url'
      import { load } from '@tarnel-ai/korvel-plugin-loader'
      import { installProfilePackageResolver } from './module-resolution.js'
      installProfilePackageResolver(pathToFileURL(process.argv[2]).href)
      console.log([(await load('plugin')).default, createRequire(process.argv[2])('plugin')].join(' '))`,
  })
  const paths = [join(archive, 'lib/scenario.js'), join(profile, 'package.json')]
  expect(await windows.node(paths.map(windowsPath))).toMatchObject({
    status: 0,
    stdout: 'profile,install,import profile,install,require\n',
  })
})
