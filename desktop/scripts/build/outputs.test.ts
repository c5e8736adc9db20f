// What the shell, the Loader, the Web client and other packages find by name. The package must have been built.
import { existsSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import manifest from '../../package.json' with { type: 'json' }
import { outputPath } from '../../src/base/package-paths.ts'
import { temporaryFolder } from '../../testing/files.ts'
import { runScript } from '../../testing/run-script.ts'
import { toolEntry } from '../command.ts'
import { WORKSPACE_ROOT } from '../package-root.ts'
import { MAIN_PROCESS_ENTRIES, NATIVE_PAGES, PRELOAD_ENTRIES, SCRIPT_MODE_ENTRIES } from './entries.ts'
import { KIT_MODULES, SEED_MODULES } from './vendor/modules.ts'

const words = (text: string) => text.split(/\s+/)
const read = (...path: string[]) => readFileSync(outputPath(...path), 'utf8')
/**
 * `index` is the package root: it gives an empty subpath, while `profile` gives `/profile`.
 */
const subpathOf = (name: string) => (name === 'index' ? '' : `/${name}`)

/**
 * These lists are written out by hand rather than derived from the entries, so that adding,
 * removing or renaming an entry fails here until its name is listed as public or private.
 */
const PUBLIC_SCRIPTS = words(`index profile webserver windows-pwsh-sandbox terminal agent-audit pnpm
  profile-service desktop-plugins profiles diagnostics image-tool notifications updates`)
const PRIVATE_SCRIPTS = words(`main host-process-entry diagnostic-export-worker windows-acl-runner desktop-cli
  packaged-runtime-smoke packaged-host-smoke native-runtime runtime module-resolution transcript-view-seed
  desktop-runtime-environment profile-manager desktop-terminal update-checker update-download`)
const PAGES = words(
  'compatibility-chrome desktop-dialog profile-create profile-selector recovery transition user-login',
)

/** A package that has this one installed. */
function consumer(files: Record<string, string>): string {
  const folder = temporaryFolder(files)
  // Node and TypeScript look for packages in the `node_modules` beside the importing file, so the
  // link lets the temporary folder resolve this package by name, through its `exports`.
  symlinkSync(join(WORKSPACE_ROOT, 'node_modules'), join(folder, 'node_modules'))
  return folder
}

test('every script lies directly in lib, beside its source map', () => {
  // Both lists and the entry names are sorted before comparison, so only membership counts. A name
  // in both lists would fail, because it would appear twice here and once among the keys.
  const scripts = [...PUBLIC_SCRIPTS, ...PRIVATE_SCRIPTS]
  // No step deletes an output, so the files alone could be left from an earlier build.
  expect(Object.keys({ ...MAIN_PROCESS_ENTRIES, ...SCRIPT_MODE_ENTRIES }).sort()).toEqual(scripts.sort())
  expect(Object.keys(PRELOAD_ENTRIES)).toEqual(['preload', 'compatibility-preload'])

  // `bin` and `client` are built by steps of their own and therefore join only after the
  // comparison with the entry tables.
  const files = [...scripts, 'bin', 'client'].map((name) => `${name}.js`)
  const expected = [...files, 'preload.cjs', 'compatibility-preload.cjs'].flatMap((file) => [
    file,
    `${file}.map`,
  ])
  expect(expected.filter((file) => !existsSync(outputPath(file)))).toEqual([])
  expect(read('bin.js')).toMatch(/^#!\/usr\/bin\/env node\n/)
})

test('exports the public scripts and the client face, and nothing private', async () => {
  // For `index` the key is `.`, and for `profile` it is `./profile`. The whole map is compared, so
  // an extra export fails as well as a missing one.
  const exported = [...PUBLIC_SCRIPTS, 'client'].map((name) => [
    `.${subpathOf(name)}`,
    { types: expect.any(String), default: `./lib/${name}.js` },
  ])
  expect(manifest.exports).toEqual({ ...Object.fromEntries(exported), './package.json': './package.json' })

  // The imports are bare, so every public module is evaluated in plain Node. One that throws on
  // loading, or prints a warning to stderr, fails the test.
  const imports = PUBLIC_SCRIPTS.map((name) => `import '${manifest.name}${subpathOf(name)}'`)
  const cwd = consumer({ 'main.mjs': imports.join('\n') })
  expect(await runScript('main.mjs', [], { cwd })).toMatchObject({ status: 0, stderr: '' })
})

test('declares every export, down to the modules behind it', async () => {
  // Each module gets its own namespace, `entry0`, `entry1` and so on, since equal names from two
  // modules would clash under a plain `export *`.
  const imports = [...PUBLIC_SCRIPTS, 'client'].map(
    (name, index) => `export * as entry${index} from '${manifest.name}${subpathOf(name)}'`,
  )
  // With `skipLibCheck` off the compiler also checks the declaration files themselves, so a broken
  // import between two of them is reported instead of silently becoming `any`.
  const cwd = consumer({
    'main.mts': imports.join('\n'),
    'tsconfig.json': JSON.stringify({
      extends: join(WORKSPACE_ROOT, 'tsconfig.json'),
      compilerOptions: { skipLibCheck: false, allowJs: false, checkJs: false },
      include: ['main.mts'],
    }),
  })
  // The compiler prints its errors to stdout along with the file list, so this one text serves
  // both checks below.
  const { stdout } = await runScript(toolEntry('typescript', 'tsc'), ['--listFiles'], { cwd })
  // A module deep behind an export must be among the files read, which shows that the declarations
  // were really followed.
  expect(stdout).toContain(outputPath('types/extensions/image/plugin.d.ts'))
  // Faults in the declarations of libraries are not ours.
  expect(stdout.split('\n').filter((line) => /^(?:main\.mts|.*\/lib\/types\/).*: error /.test(line))).toEqual(
    [],
  )
})

test('the client face asks the page for the shared libraries only, and the bridges for Electron only', () => {
  // Collects the distinct ids of the `require("…")` calls left in the built text, in order of
  // first appearance.
  const required = (file: string) => [
    ...new Set(Array.from(read(file).matchAll(/\brequire\("([^"]+)"\)/g), ([, id]) => id)),
  ]
  expect(required('client.js')).toContain('antd')
  // The roles are reversed on purpose: the shared modules are the received value, and each
  // required id must be among them. Shared modules that the client does not use are allowed.
  expect([...SEED_MODULES, ...Object.keys(KIT_MODULES)]).toEqual(
    expect.arrayContaining(required('client.js')),
  )
  // A page has no `process`, so any access that the build did not replace would throw there.
  expect(read('client.js').match(/\bprocess[.[].*/g)).toBeNull()
  expect(read('client.js').slice(0, 80)).toMatch(
    /^window\.__ModuleLoader__\.load\(\{ id: "tovu-plugin-desktop"/,
  )
  expect(read('client.js').slice(-80)).toMatch(
    /return module\.exports; \} \}\);\s+\/\/# sourceMappingURL=client\.js\.map\s*$/,
  )
  expect([required('preload.cjs'), required('compatibility-preload.cjs')]).toEqual([
    ['electron'],
    ['electron'],
  ])
})

test.for(PAGES)('the page %s loads only assets that lie beside it', (page) => {
  // Ties the hand-written list to the build's own, one page at a time.
  expect(NATIVE_PAGES).toContain(page)
  const document = read('native-ui', `${page}.html`)
  const addresses = Array.from(document.matchAll(/\b(?:src|href)="([^"]*)"/g), ([, address = '']) => address)
  // Without this, a document in which the pattern finds nothing would pass the loop below
  // unchecked.
  expect(addresses).not.toEqual([])
  for (const address of addresses) {
    expect(address).toMatch(/^\.\/assets\//)
    // Scripts must have their map beside them; style sheets and other assets need only exist.
    const files = address.endsWith('.js') ? [address, `${address}.map`] : [address]
    expect(files.filter((file) => !existsSync(outputPath('native-ui', file)))).toEqual([])
  }
})
