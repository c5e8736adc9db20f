/*
 * Builds real application archives with their unpacked trees in temporary folders and checks which
 * ones the packaging gate accepts. The pack helper writes a package that is sound for its platform
 * and architecture, then brings in at most the fault a test names, so a refusal can be put down to
 * that fault. Two further groups skip the disk: one passes hand-written headers to the archive
 * index, the other passes lists of paths and sizes to the check of the unpacked tree.
 */
import { rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import { createPackageFromStreams } from '@electron/asar'
import { describe, expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { ELECTRON_ABI } from '../distribution.ts'
import { verifyPackagedRuntime } from './after-pack.ts'
import { indexPackagedArchiveHeader } from './archive-index.ts'
import { ARCH, type PackagedRuntimeContext, resolvePackagedArchivePath } from './layout.ts'
import {
  REQUIRED_DEPLOYMENT_PRESET_ENTRIES,
  REQUIRED_PACKAGED_RUNTIME_ENTRIES,
  requiredIcons,
  requiredNativeEntries,
} from './required-entries.ts'
import { verifySelectiveUnpackedRuntime } from './selective-unpack.ts'
import { formatUnpackedRuntimeSummary } from './unpacked-inventory.ts'

/**
 * Describes the target and what is wrong with it. With no fields set, the result is a sound Linux
 * x64 package.
 */
interface Fault {
  readonly platform?: string
  readonly arch?: number
  /**
   * An archive path that is never written, whether it would have been packed or unpacked.
   */
  readonly leftOut?: string
  /**
   * An extra path, stored outside the archive and marked as unpacked in its header.
   */
  readonly unpacked?: string
  /** Removed from the resources folder once the archive is written. */
  readonly removed?: string
}

/**
 * Written to the project folder and also put into the archive, since the gate compares the two.
 */
const OUTPUTS = ['lib/main.js', 'lib/chunk-4f2a.js', 'lib/native-ui/recovery.html']
const emptyFiles = (paths: readonly string[]) => Object.fromEntries(paths.map((path) => [path, '']))

/** A real archive with its unpacked tree, sound but for the fault. */
async function pack({ platform = 'linux', arch = ARCH.x64, leftOut, unpacked, removed }: Fault) {
  // The source map and the type declarations exist only in the build output. Sound packages pass
  // without them, so the gate must not ask for them.
  const projectDir = temporaryFolder(emptyFiles([...OUTPUTS, 'lib/main.js.map', 'lib/types/index.d.ts']))
  const context: PackagedRuntimeContext = {
    appOutDir: join(projectDir, 'out'),
    arch,
    targetPlatform: platform,
    packager: { projectDir, productFilename: 'Product' },
  }
  const archive = resolvePackagedArchivePath(context)
  // What has to lie on disk depends on the platform and the architecture, so the list is worked
  // out for each context.
  const physical = [...requiredIcons(platform), ...requiredNativeEntries(context, ELECTRON_ABI)].concat(
    unpacked ?? [],
  )
  // A set, because the lists may name the same path and the archive should hold it once.
  const paths = new Set([...REQUIRED_PACKAGED_RUNTIME_ENTRIES, ...OUTPUTS, ...physical])
  paths.delete(leftOut ?? '')

  // The presets lie beside the archive as ordinary files, not inside it.
  writeFiles(dirname(archive), emptyFiles(REQUIRED_DEPLOYMENT_PRESET_ENTRIES))
  await createPackageFromStreams(
    archive,
    [...paths].map((path) => ({
      type: 'file',
      path,
      unpacked: physical.includes(path),
      stat: { mode: 0o644, size: 1 },
      streamGenerator: () => Readable.from([Buffer.from('x')]),
    })),
  )
  // Without the force option this throws when the path does not exist, so a mistyped fault cannot
  // pass unnoticed.
  if (removed) rmSync(join(dirname(archive), removed), { recursive: true })
  return context
}

const UNIVERSAL = { platform: 'darwin', arch: ARCH.universal }

// The number is the expected count of unpacked files. The universal 12 includes the connector
// script, which is allowed although the rest of its package is not, as a refusal below shows.
test.for<[Fault, number]>([
  [{ platform: 'linux' }, 6],
  [{ platform: 'win32' }, 6],
  [{ platform: 'darwin', arch: ARCH.arm64 }, 4],
  [{ ...UNIVERSAL, unpacked: 'node_modules/@ferrow/tovu-bridge-next/lib/bundled-connector/main.py' }, 12],
])('a sound package passes: %j', async ([target, files]) => {
  expect(verifyPackagedRuntime(await pack(target))).toMatchObject({ files, bytes: files })
})

// Each message is only a fragment of the full error. The missing chunk shows that the gate reads
// the actual build output, as such a name is in no fixed list here. The path ../../lib climbs from
// the resources folder to the project's own output. The 7 files in the last inventory are the 6 of
// a sound Linux package and the stray one.
test.for<[string, Fault]>([
  ['missing required archive entries: korvel.patch.yml', { leftOut: 'korvel.patch.yml' }],
  ['missing required archive entries: lib/chunk-4f2a.js', { leftOut: 'lib/chunk-4f2a.js' }],
  [
    'entries: node_modules/@tarnel-ai/tovu/lib/bin.js',
    { leftOut: 'node_modules/@tarnel-ai/tovu/lib/bin.js' },
  ],
  ['failed to inspect packaged runtime at', { removed: 'app.asar' }],
  ['failed to inventory desktop build output at', { removed: '../../lib' }],
  ['missing the physical deployment presets: presets/standard/agent.korvel.yml, ', { removed: 'presets' }],
  ['unsupported Windows package architecture 3; only x64', { platform: 'win32', arch: ARCH.arm64 }],
  ...[
    { leftOut: 'node_modules/fs-ext/prebuilds/linux-arm64/electron.abi148.node', arch: ARCH.arm64 },
    { leftOut: 'node_modules/@vscode/ripgrep-win32-x64/bin/rg.exe', platform: 'win32' },
    { leftOut: 'node_modules/@vscode/ripgrep-darwin-x64/bin/rg', ...UNIVERSAL },
    { leftOut: 'build/tray-iconTemplate@2x.png', platform: 'darwin' },
  ].map((fault): [string, Fault] => [`is missing required physical entries: ${fault.leftOut}`, fault]),
  [
    'contains host-architecture build output',
    { ...UNIVERSAL, unpacked: 'node_modules/node-pty/build/Release/pty.node' },
  ],
  [
    'must stay in the application archive: lib/native-ui/recovery.html;',
    { unpacked: 'lib/native-ui/recovery.html' },
  ],
  [
    'mirrors ordinary archived modules: node_modules/open/index.js;',
    { unpacked: 'node_modules/open/index.js' },
  ],
  ['non-allowlisted desktop entries: build/app-icon-mac.png;', { unpacked: 'build/app-icon-mac.png' }],
  [
    'non-allowlisted package roots: node_modules/@ferrow/tovu-bridge-next; inventory: 7 files',
    { unpacked: 'node_modules/@ferrow/tovu-bridge-next/lib/index.js' },
  ],
])('refuses a package: %s', async ([message, fault]) => {
  const context = await pack(fault)
  expect(() => verifyPackagedRuntime(context)).toThrow(message)
})

test('a platform without a layout is refused', () => {
  // The context has no architecture, since the platform alone decides where the archive lies.
  const context = { appOutDir: '/out', targetPlatform: 'mas', packager: { productFilename: 'Product' } }
  expect(() => resolvePackagedArchivePath(context)).toThrow('platform "mas"')
})

describe('the archive header', () => {
  test("hands a directory's unpacked flag down to its files and links", () => {
    // Neither leaf carries the flag itself, so both must get it from the directory. A link counts
    // as a file here, although it has no size.
    const inner = { unpacked: true, files: { file: { size: 1 }, link: { link: 'file' } } }
    expect(indexPackagedArchiveHeader({ files: { inner, packed: { size: 1 } } })).toEqual({
      files: new Set(['inner/file', 'inner/link', 'packed']),
      unpackedFiles: new Set(['inner/file', 'inner/link']),
    })
  })

  // The expected text names the place of the fault, with (root) for the header itself. In the last
  // case a flat key a/b and a file b inside a come to the same path, which must not be merged
  // silently.
  test.for<[string, unknown]>([
    ['header entry at (root)', []],
    ['leaf entry at (root)', { size: 1 }],
    ['leaf entry at a', { files: { a: {} } }],
    ['unpacked flag at a', { files: { a: { size: 1, unpacked: 'yes' } } }],
    ['directory entry at a', { files: { a: { size: 1, files: {} } } }],
    ['invalid packaged runtime path ".."', { files: { '..': { size: 1 } } }],
    [
      'duplicate archive header entry a/b',
      { files: { 'a/b': { size: 1 }, a: { files: { b: { size: 1 } } } } },
    ],
  ])('is refused for its %s', ([message, header]) => {
    expect(() => indexPackagedArchiveHeader(header)).toThrow(message)
  })
})

describe('the unpacked tree', () => {
  // Paths are numbered from 0, and the byte size applies to each file, not to the whole group.
  const many = (name: string, count: number, bytes = 1) =>
    Array.from({ length: count }, (_, index) => ({ path: `node_modules/${name}/${index}`, bytes }))

  // Header and tree are given the same paths, so the two agree and only the rules on content and
  // size can fail.
  function verify(files: { path: string; bytes: number }[]) {
    const paths = new Set(files.map(({ path }) => path))
    return verifySelectiveUnpackedRuntime({ files: paths, unpackedFiles: paths }, '/tree', files)
  }

  test('is summed up by package, the largest first', () => {
    const icon = { path: 'build/app-icon.png', bytes: 10 }
    // Files: 1 + 32 + 1 = 34. Bytes: 10 + 32 + 40 = 82. The order goes by bytes, so the single
    // 40-byte file comes before 32 files of one byte. Those 32 are also the most that pnpm may
    // have.
    const summary = verify([icon, ...many('pnpm', 32), ...many('@img/sharp-linux-x64', 1, 40)])
    expect(formatUnpackedRuntimeSummary(summary)).toBe(
      '34 files/82 bytes; node_modules/@img/sharp-linux-x64=1 files/40 bytes, node_modules/pnpm=32 files/32 bytes, desktop/build=1 files/10 bytes',
    )
  })

  // The sizes sit one step past a limit: 33 files against 32, one byte over 33554432, 1501 files
  // against 1500. The koffi cases meet the budgets for the whole tree. The last path becomes
  // node_modules/koffi/0 once its backslashes are turned and the leading one is dropped, and so
  // collides with the first.
  test.for([
    { files: many('pnpm', 33), message: 'pnpm smart-unpack budget 32 files/33554432 bytes' },
    { files: many('pnpm', 1, 33_554_433), message: 'pnpm smart-unpack budget' },
    { files: many('koffi', 1501), message: 'file budget 1500; inventory: 1501 files' },
    { files: many('koffi', 1, 167_772_161), message: 'byte budget 167772160' },
    { files: many('koffi', 1, -1), message: 'has invalid byte size -1' },
    {
      files: [...many('koffi', 1), { path: '\\node_modules\\koffi\\0', bytes: 1 }],
      message: 'duplicate normalized physical entries: node_modules/koffi/0',
    },
  ])('is refused: $message', ({ files, message }) => {
    expect(() => verify(files)).toThrow(message)
  })

  test('must be exactly what the header marks as unpacked', () => {
    // One path for each way to disagree: stray is on disk but not in the header, packed is on disk
    // though the header keeps it in the archive, and lost is marked unpacked but is not on disk. A
    // single error must report all three.
    const index = { files: new Set(['packed', 'lost']), unpackedFiles: new Set(['lost']) }
    const files = ['stray', 'packed'].map((path) => ({ path, bytes: 1 }))
    expect(() => verifySelectiveUnpackedRuntime(index, '/tree', files)).toThrow(
      'absent from the header: stray; not marked unpacked in the header: packed; missing from the physical tree: lost; inventory: ',
    )
  })
})
