/*
 * Checks how the final hook finds the applications that a packaging run produced, and what it
 * demands of each before running it. Run results are built in memory, and a stubbed existence
 * check lets their paths be resolved without files. The fuse tests write small fake executables to
 * a temporary folder and read them with the real fuse reader. The last test joins both halves and
 * records the order of the smokes.
 */
import { basename, join, relative } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { afterAllArtifactBuild, verifyExecutableFuses } from './after-all-artifacts.ts'
import { type ArtifactBuildResult, resolveFinalPackagedRuntimeContexts } from './final-contexts.ts'
import { ARCH, type PackagedRuntimeContext, resolvePackagedExecutablePath } from './layout.ts'

type Configuration = ArtifactBuildResult['configuration']

/** Fuses 0, 4 and 5 are the required ones. */
const executableWith = (states: string) =>
  `dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01${String.fromCharCode(states.length)}${states}`
/**
 * Only the keys matter to these tests, so the values are empty objects.
 */
const keyedBy = (...keys: unknown[]) => new Map(keys.map((key) => [key, {}]))

/**
 * The target values pass through unchecked, which lets a test hand over a malformed one, such as
 * an array in place of a map.
 */
function built(targets: Record<string, unknown>, configuration: Configuration = {}, outDir = '/out') {
  const platforms = Object.entries(targets).map(
    ([key, value]) => [{ buildConfigurationKey: key }, value] as const,
  )
  return {
    outDir,
    configuration: { productName: 'Product', ...configuration },
    platformToTargets: new Map(platforms),
  }
}

/**
 * One request may cover several platforms. The macOS case below must pick the universal entry and
 * leave the Windows one alone.
 */
const requestOfBoth = new Map([
  [{ buildConfigurationKey: 'mac' }, keyedBy(ARCH.universal)],
  [{ buildConfigurationKey: 'win' }, keyedBy(ARCH.x64)],
])

// Architectures may come as names or as ARCH numbers, and a platform's default architecture gets
// no suffix in its folder name. In the configuration case arm64 is the default, so it gives
// linux-unpacked while armv7l gives linux-armv7l-unpacked. The deb:x64 entry adds nothing, because
// only dir was built.
test.for<[string, ArtifactBuildResult, string[]]>([
  [
    'the keys of its targets',
    built({ win: keyedBy('x64', 'arm64'), linux: keyedBy(ARCH.x64) }),
    ['linux-unpacked/tovu-plugin-desktop', 'win-arm64-unpacked/Product.exe', 'win-unpacked/Product.exe'],
  ],
  [
    "an installer's own list",
    built({ win: new Map([['nsis', { archs: keyedBy(ARCH.ia32) }]]) }, { win: { executableName: 'Ascii' } }),
    ['win-ia32-unpacked/Ascii.exe'],
  ],
  [
    "the request that a disk image's packager keeps",
    built({ mac: new Map([['dmg', { packager: { packagerOptions: { targets: requestOfBoth } } }]]) }),
    ['mac-universal/Product.app/Contents/MacOS/Product'],
  ],
  [
    'the configuration',
    built(
      { linux: keyedBy('dir') },
      {
        linux: {
          defaultArch: 'arm64',
          executableName: 'agent',
          target: ['dir:arm64', { target: 'dir', arch: ['armv7l'] }, 'deb:x64'],
        },
      },
    ),
    ['linux-armv7l-unpacked/agent', 'linux-unpacked/agent'],
  ],
  [
    'the build host, when it made only a directory',
    built({ linux: new Map() }, { linux: { defaultArch: process.arch } }),
    ['linux-unpacked/tovu-plugin-desktop'],
  ],
])('finds the applications of a run from %s', ([, result, executables]) => {
  const contexts = resolveFinalPackagedRuntimeContexts(result, () => true)
  // The comparison is order-sensitive: win-arm64-unpacked comes before win-unpacked even where x64
  // was requested first.
  expect(contexts.map((context) => relative('/out', resolvePackagedExecutablePath(context)))).toEqual(
    executables,
  )
})

test.for<[string, ArtifactBuildResult]>([
  ['unsupported build platform "mas"', built({ mas: keyedBy(ARCH.x64) })],
  ['unsupported win output architecture 9', built({ win: keyedBy(9) })],
  [
    'unsupported win output architecture "mips"',
    built({ win: keyedBy('zip') }, { win: { target: 'zip:mips' } }),
  ],
  [
    'default architecture "mips64"',
    built({ linux: keyedBy(ARCH.x64) }, { linux: { defaultArch: 'mips64' } }),
  ],
  ['cannot determine requested architecture(s) for win', built({ win: keyedBy('zip') })],
  ['cannot determine requested architecture(s) for mac', built({ mac: [] })],
  ['for win/arm64 at /out/win-arm64-unpacked/Product.exe', built({ win: keyedBy(ARCH.x64, ARCH.arm64) })],
])('refuses a run: %s', ([message, result]) => {
  // Paths with arm64 in them count as missing. This matters to the last case, where the x64
  // application exists and the run is still refused for the other one.
  expect(() => resolveFinalPackagedRuntimeContexts(result, (path) => !path.includes('arm64'))).toThrow(
    message,
  )
})

// Each character is the state of the fuse at that position. In 000011 fuse 0 is off while 4 and 5
// are on. In 1000r fuse 4 is marked removed, and the wire ends before fuse 5, which is therefore
// missing.
test.for<[string, string]>([
  ['RunAsScript=DISABLE', executableWith('000011')],
  ['ArchiveIntegrityValidation=REMOVED, OnlyLoadAppFromArchive=MISSING', executableWith('1000r')],
  ['failed to inspect fuses at', 'no wire'],
])('refuses an executable: %s', async ([message, content]) => {
  await expect(verifyExecutableFuses(join(temporaryFolder({ app: content }), 'app'))).rejects.toThrow(message)
})

test('runs one application after the other, and none whose fuses are wrong', async () => {
  // The arm64 executable has all three required fuses on; in the x64 one, fuse 5 is off.
  const outDir = temporaryFolder({
    'win-arm64-unpacked/Product.exe': executableWith('100011'),
    'win-unpacked/Product.exe': executableWith('100010'),
  })
  const steps: string[] = []
  const record = (smoke: string) => async (context: PackagedRuntimeContext) => {
    steps.push(`${smoke} ${basename(context.appOutDir)}`)
  }
  const result = built({ win: keyedBy(ARCH.x64, ARCH.arm64) }, {}, outDir)

  // The two undefined arguments select the default fuse reader and existence check, so the files
  // written above are really read.
  await expect(
    afterAllArtifactBuild(result, undefined, undefined, record('commands'), record('host')),
  ).rejects.toThrow('win-unpacked/Product.exe has invalid required fuses: OnlyLoadAppFromArchive=DISABLE')
  // Both smokes of the first application finish before the second one's fuses are read, and the
  // second is never started.
  expect(steps).toEqual(['commands win-arm64-unpacked', 'host win-arm64-unpacked'])
})
