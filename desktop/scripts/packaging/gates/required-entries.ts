// What a package must hold, in its archive and beside it.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import {
  dependencyClosure,
  packageVersion,
  resolveRuntimePackageRoot,
} from '../closure/installed-packages.ts'
import { listFiles } from '../file-tree.ts'
import {
  fileLockEntry,
  installedPath,
  isInClosure,
  MACOS_UNIVERSAL_NATIVE_ENTRIES,
  REQUIRED_WINDOWS_X64_TERMINAL_ENTRIES,
} from '../native/inventory.ts'
import { ARCH, type PackagedRuntimeContext } from './layout.ts'

/**
 * The `lib` folder below this root is read while the module loads, so a mere import throws if that
 * folder is absent.
 */
const TOVU_ROOT = resolveRuntimePackageRoot('@tarnel-ai/tovu')

export const TOVU_RUNTIME_VERSION = packageVersion(TOVU_ROOT)
export const PNPM_RUNTIME_VERSION = packageVersion(resolveRuntimePackageRoot('pnpm'))

export const TOVU_CLI_ENTRY = installedPath('@tarnel-ai/tovu/lib/bin.js')
export const PNPM_CLI_ENTRY = installedPath('pnpm/bin/pnpm.mjs')

/** Listed from the installed package, since its chunks get new names with every release. */
export const REQUIRED_TOVU_CLI_RUNTIME_ENTRIES = readdirSync(join(TOVU_ROOT, 'lib'), { withFileTypes: true })
  .filter((entry) => entry.isFile() && entry.name.endsWith('.js'))
  .map(({ name }) => installedPath(`@tarnel-ai/tovu/lib/${name}`))
  .sort()

/**
 * The folder is kept as given, so one helper serves both a preset inside an installed package and
 * the application's own.
 */
const presetFiles = (folder: string) => [`${folder}/agent.korvel.yml`, `${folder}/preset.yml`]

/** The preset that the framework's session migration selects. */
export const REQUIRED_AGENT_PRESET_RUNTIME_ENTRIES = presetFiles(
  installedPath('@tarnel-ai/tovu-agent-presets/presets/ptc'),
)
/**
 * Required twice: in the archive, through the list below, and as real files in the resources
 * folder.
 */
export const REQUIRED_DEPLOYMENT_PRESET_ENTRIES = presetFiles('presets/standard')

/**
 * Each of these must be a file or link in the archive header. The desktop build's own outputs are
 * not among them; the after-pack gate appends those for each run.
 */
export const REQUIRED_PACKAGED_RUNTIME_ENTRIES: readonly string[] = [
  'package.json',
  'korvel.patch.yml',
  ...REQUIRED_TOVU_CLI_RUNTIME_ENTRIES,
  installedPath('@tarnel-ai/tovu-subprocess-local/lib/index.js'),
  installedPath('@tarnel-ai/tovu-web-frontend/dist/index.html'),
  installedPath('@tarnel-ai/tovu-app-boot/lib/index.js'),
  ...REQUIRED_AGENT_PRESET_RUNTIME_ENTRIES,
  ...REQUIRED_DEPLOYMENT_PRESET_ENTRIES,
  installedPath('open/index.js'),
  PNPM_CLI_ENTRY,
]

/** Our own outputs are never listed by hand, so every new chunk, page or data file is required. */
export function listDesktopRuntimeEntries(outputFolder: string): string[] {
  // Source maps and type declarations are not demanded: `main.js.map` and `index.d.mts` drop out,
  // while `main.js` becomes `lib/main.js`, its path from the archive's root.
  return listFiles(outputFolder)
    .filter((path) => !/\.(?:map|d\.[cm]?ts)$/.test(path))
    .map((path) => `lib/${path}`)
}

// The native image loader reads an icon from a real path.
export const REQUIRED_MACOS_UNPACKED_RUNTIME_ENTRIES: readonly string[] = [
  'build/app-icon-mac.png',
  'build/tray-iconTemplate.png',
  'build/tray-iconTemplate@2x.png',
]
export const REQUIRED_NON_MACOS_UNPACKED_RUNTIME_ENTRIES: readonly string[] = [
  'build/app-icon.png',
  'build/tray-icon-blue.png',
  'build/tray-icon-blue@1.25x.png',
  'build/tray-icon-blue@1.5x.png',
  'build/tray-icon-blue@2x.png',
]
/**
 * The default allowlist of the unpacked check. The after-pack gate passes the icons of one
 * platform in its place, so there the other platform's icons are not excused.
 */
export const REQUIRED_UNPACKED_RUNTIME_ENTRIES: readonly string[] = [
  ...REQUIRED_MACOS_UNPACKED_RUNTIME_ENTRIES,
  ...REQUIRED_NON_MACOS_UNPACKED_RUNTIME_ENTRIES,
]

export const REQUIRED_MACOS_UNIVERSAL_ENTRIES = MACOS_UNIVERSAL_NATIVE_ENTRIES.map(({ path }) => path)

/**
 * Linux and Windows share the second list, as does any platform name other than `darwin`.
 */
export function requiredIcons(platform: string): readonly string[] {
  return platform === 'darwin'
    ? REQUIRED_MACOS_UNPACKED_RUNTIME_ENTRIES
    : REQUIRED_NON_MACOS_UNPACKED_RUNTIME_ENTRIES
}

/** `abi` is that of the Electron being packaged. */
export function requiredNativeEntries(
  context: PackagedRuntimeContext,
  abi: string,
  closure = dependencyClosure(),
): string[] {
  // Only entries that `isInClosure` accepts are demanded, so an addon outside the dependency
  // closure does not fail the package.
  return nativeEntriesOf(context, abi).filter((path) => isInClosure(path, closure))
}

/**
 * The order of the tests counts. Windows is settled before the architecture is looked at, and
 * universal macOS gets its list before the single-architecture cases. What remains needs one file
 * lock entry, so Linux arm64 yields `fileLockEntry('linux', 'arm64', abi)`.
 */
function nativeEntriesOf({ targetPlatform, arch }: PackagedRuntimeContext, abi: string): readonly string[] {
  if (targetPlatform === 'win32') return REQUIRED_WINDOWS_X64_TERMINAL_ENTRIES
  if (targetPlatform === 'darwin' && arch === ARCH.universal) return REQUIRED_MACOS_UNIVERSAL_ENTRIES
  if (arch === ARCH.x64) return [fileLockEntry(targetPlatform, 'x64', abi)]
  if (arch === ARCH.arm64) return [fileLockEntry(targetPlatform, 'arm64', abi)]
  // Reached by `ia32`, `armv7l`, an absent code, and `universal` outside macOS: no native file is
  // demanded for them.
  return []
}
