// Who may import what is held by the folders' order, the linter, the compiler and the build.
// Each is shown a breach here.
import { readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { expect, test } from 'vitest'
import { bundle, isPackageImport, withoutElectron } from '../desktop/scripts/build/bundle.ts'
import { toolEntry } from '../desktop/scripts/command.ts'
import { temporaryFolder } from '../desktop/testing/files.ts'
import { runScript } from '../desktop/testing/run-script.ts'
import { missingElectronImports } from './electron-imports.ts'
import { folderOrderBreaches } from './folder-order.ts'
import { sourceFiles, WORKSPACE_ROOT } from './workspace.ts'

const SOURCES = join(WORKSPACE_ROOT, 'desktop', 'src')

/** Taken from the disk, so that a new subsystem cannot be forgotten. */
const SUBSYSTEMS = readdirSync(SOURCES, { withFileTypes: true })
  .filter(
    (entry) => entry.isDirectory() && !['base', 'contracts', 'client', 'native-ui'].includes(entry.name),
  )
  .map(({ name }) => `../${name}/a.ts`)
/**
 * The folder order passes over whatever lies outside `src`, packages included, so it is the linter
 * that has to refuse these.
 */
const OUTSIDE = ['../../../stand-ins/shell/src/a.ts', 'stand-in-services/erp', '../../testing/files.ts']
const PAGES = ['../client/a.ts', '../native-ui/a.ts']
/**
 * Both page folders keep the same rules. Of the product's other folders tried here, they may
 * import `contracts` alone, because the rest does not run in a page.
 */
const PAGE_LAYER = {
  allowed: ['../contracts/a.ts', 'react'],
  refused: ['node:fs', 'node:fs/promises', 'electron', '../base/a.ts', ...SUBSYSTEMS, ...OUTSIDE],
}

/**
 * Each key is a file below `src`, and its specifiers are written as seen from there. The targets
 * need not exist, since both checks judge the specifier and do not open what it names.
 */
const IMPORTS: Record<string, { allowed: string[]; refused: string[] }> = {
  'contracts/a.ts': {
    allowed: ['./b.ts'],
    refused: [
      'node:fs',
      'electron',
      'react',
      '../base/a.ts',
      '../index.ts',
      ...SUBSYSTEMS,
      ...PAGES,
      ...OUTSIDE,
    ],
  },
  'base/a.ts': {
    allowed: ['./b.ts', '../contracts/a.ts', 'node:fs', 'node:fs/promises'],
    refused: ['electron', '@tarnel-ai/korvel', '../index.ts', ...SUBSYSTEMS, ...PAGES, ...OUTSIDE],
  },
  'native/a.ts': {
    allowed: ['electron', '../base/a.ts', '@tarnel-ai/korvel'],
    refused: ['../launcher/start/a.ts', ...PAGES, ...OUTSIDE],
  },
  'index.ts': { allowed: ['./host/a.ts'], refused: ['./launcher/start/a.ts', './client/a.ts'] },
  'launcher/lifetime/a.ts': { allowed: [], refused: ['../start/a.ts'] },
  'launcher/main.ts': { allowed: ['./start/a.ts', ...SUBSYSTEMS], refused: [...PAGES, ...OUTSIDE] },
  'client/b.ts': PAGE_LAYER,
  'native-ui/b.ts': PAGE_LAYER,
}

test.for(Object.entries(IMPORTS))(
  'the order and the linter keep %s to its layer',
  async ([path, { allowed, refused }]) => {
    const specifiers = [...allowed, ...refused]
    const cwd = temporaryFolder({
      'biome.json': readFileSync(join(WORKSPACE_ROOT, 'biome.json')),
      [`desktop/src/${path}`]: specifiers.map((from) => `export * from '${from}'\n`).join(''),
    })
    // The limit on diagnostics is lifted because Biome otherwise prints only the first of them,
    // and the refusals left out would look like allowed imports.
    const { status, stdout } = await runScript(
      toolEntry('@biomejs/biome', 'biome'),
      ['lint', '--vcs-enabled=false', '--reporter=github', '--max-diagnostics=none', 'desktop'],
      { cwd },
    )
    const reported = [...stdout.matchAll(/^::error .*noRestrictedImports.*?,line=(\d+)/gm)]
    // Neither check is enough alone. The order says nothing about `node:fs`, nor about
    // `launcher/lifetime` importing `../start/a.ts`, as both ends lie in `launcher/`. The set also
    // merges a specifier that both refuse.
    const objected = new Set([
      ...reported.map(([, line]) => specifiers[Number(line) - 1]),
      ...folderOrderBreaches(join(cwd, 'desktop/src')).map(({ specifier }) => specifier),
    ])
    // Compared as whole lists, so an allowed import that is refused fails the test just as a
    // missed breach does.
    expect([...objected].sort()).toEqual(refused.toSorted())
    expect(status).toBe(1)
  },
)

test('the order refuses every kind of import against it, naming the file and both folders', () => {
  // Only the sources are made up; the order still comes from the real document. Three of the nine
  // files must raise no objection: `fine.ts`, `fine.test.ts`, because a test may load the entry,
  // and `quoting.ts`, whose imports stand in a comment and a string.
  const sources = temporaryFolder({
    'host/fine.ts': `import { a } from '../profiles/a.ts'\nimport './b.ts'`,
    'host/fine.test.ts': `import * as plugin from '../index.ts'`,
    'host/quoting.ts': `// Taken from '../launcher/a.ts'\nconst script = "import '../plugin/a.js'"`,
    'host/deep/types.ts': `import type {} from '../../launcher/a.ts'`,
    'homes/late.ts': `await import(\n  // Only when needed.\n  '../native/a.ts'\n)`,
    'homes/own-name.mts': `export { a } from 'tovu-plugin-desktop/profile'`,
    'newcomer/a.ts': `export type A = import('../base/a.ts').A`,
    'profiles/a.test.ts': `import '../recovery/a.ts'`,
    'updates/entry.ts': `export * from '../index.ts'`,
  })
  // Cuts the reason off at the first comma, so the wording of the reasons can change without
  // breaking this test, and gives Windows paths forward slashes.
  const messages = folderOrderBreaches(sources).map(({ message }) =>
    message.split(',')[0]?.replaceAll(sep, '/'),
  )
  // `newcomer/` has no row in the table, so even `base/` is refused to it. `own-name.mts` imports
  // the product by its package name, which counts as the public entries.
  expect(messages.sort()).toEqual([
    'homes/late.ts: homes/ may not import native/',
    'homes/own-name.mts: homes/ may not import *.ts',
    'host/deep/types.ts: host/ may not import launcher/',
    'newcomer/a.ts: newcomer/ may not import base/',
    'profiles/a.test.ts: profiles/ may not import recovery/',
    'updates/entry.ts: updates/ may not import *.ts',
  ])
})

// Together with the project's real sources, any of which could draw in the other world's declarations.
test.for([
  ['desktop/src/contracts', ['process', 'document']],
  ['desktop/src/client', ['process']],
  ['desktop/src/native-ui', ['process']],
  ['desktop', ['document']],
] as const)('the compiler does not let %s use %j', async ([project, globals]) => {
  // The probe uses both globals, and the compiler complains of those that the project's settings
  // do not declare. The temporary config extends the real one but names its own files, with
  // absolute paths to the sources.
  const cwd = temporaryFolder({
    'probe.mts': 'export const worlds = [process, document]',
    'tsconfig.json': JSON.stringify({
      extends: join(WORKSPACE_ROOT, project, 'tsconfig.json'),
      files: ['probe.mts'],
      include: [project === 'desktop' ? SOURCES : join(WORKSPACE_ROOT, project)],
    }),
  })
  // The compiler looks for type packages from the config's folder upwards, and would find none
  // beside a temporary one.
  symlinkSync(join(WORKSPACE_ROOT, 'node_modules'), join(cwd, 'node_modules'))
  const { stdout } = await runScript(toolEntry('typescript', 'tsc'), [], { cwd })
  // Only complaints about the probe count, so an error elsewhere in the sources cannot pass for a
  // missing global.
  const unknown = [...stdout.matchAll(/^probe\.mts.*Cannot find name '(\w+)'/gm)]
  expect(
    unknown.map(([, name]) => name),
    stdout,
  ).toEqual(globals)
})

// Electron always stands one import behind the entry: by its bare name, by a subpath, and through
// dynamic imports alone.
test.for([
  [`import './window.ts'`, `import 'electron'`],
  [`import './window.ts'`, `import 'electron/main'`],
  [`export const later = () => import('./window.ts')`, `await import('electron')`],
] as const)('the build refuses script-mode code with %j, and behind it %j', async ([host, window]) => {
  const cwd = temporaryFolder({ 'host.ts': host, 'window.ts': window })
  const input = join(cwd, 'host.ts')
  const building = bundle({ cwd, input, external: isPackageImport, plugins: [withoutElectron([input])] })
  // The error has to show the chain from the entry to the module at fault, since the entry itself
  // never mentions Electron.
  await expect(building).rejects.toThrow(/imports Electron: .*host\.ts → .*window\.ts/)
})

test('the product never asks whether it runs on a stand-in', () => {
  const product = sourceFiles(SOURCES).filter((path) => !/\.test\.|[/\\]fixtures[/\\]/.test(path))
  const asking = product.filter((path) => /STAND_IN|stand-in/.test(readFileSync(path, 'utf8')))
  expect(asking.map((path) => relative(SOURCES, path))).toEqual([])
})

test('an import from Electron that the shell stand-in lacks is refused, unless it is a type', () => {
  const sources = temporaryFolder({
    'native/a.ts': "import { app, type Cookies, desktopCapturer as capturer } from 'electron'",
    'native/preload/b.ts': "import { contextBridge } from 'electron'",
  })
  expect(missingElectronImports(sources)).toEqual([
    expect.stringMatching(/^native.a\.ts: the shell stand-in has no desktopCapturer/),
  ])
})
