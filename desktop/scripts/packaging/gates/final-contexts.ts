/*
 * Turns the packager's build result into the list of application directories that the run should
 * have produced, and fails unless the executable of each is on disk. Each platform is paired with
 * its requested architectures, and every pair becomes one context whose folder and file names are
 * worked out from the configuration. Misses are gathered over all platforms before anything is
 * thrown, so one error names them together. The contexts come back sorted by folder, in the shape
 * that the other gates take.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import DESKTOP_MANIFEST from '../../../package.json' with { type: 'json' }
import { desktopError } from '../../../src/contracts/errors.ts'
import { isOneOf } from '../../../src/contracts/records.ts'
import { inEnglishOrder } from '../file-tree.ts'
import { archName, type PackagedRuntimeContext, resolvePackagedExecutablePath } from './layout.ts'
import {
  type PlatformConfiguration,
  requestedArchitectures,
  requireArchCode,
} from './requested-architectures.ts'

const PLATFORM_KEYS = ['linux', 'mac', 'win'] as const
const TARGET_PLATFORMS = { linux: 'linux', mac: 'darwin', win: 'win32' }

type PlatformKey = (typeof PLATFORM_KEYS)[number]

/** What is read of the packager's build result. */
export interface ArtifactBuildResult {
  readonly outDir: string
  readonly configuration: {
    readonly productName?: string | null
    readonly executableName?: string | null
  } & { readonly [Key in PlatformKey]?: PlatformConfiguration | null }
  readonly platformToTargets: ReadonlyMap<{ readonly buildConfigurationKey: string }, unknown>
}

/** The applications that this run asked for. A folder that an earlier run left behind is never looked at. */
export function resolveFinalPackagedRuntimeContexts(
  result: ArtifactBuildResult,
  exists: (path: string) => boolean = existsSync,
): PackagedRuntimeContext[] {
  const contexts: PackagedRuntimeContext[] = []
  const missing: string[] = []
  for (const [{ buildConfigurationKey: key }, targets] of result.platformToTargets) {
    if (!isOneOf(PLATFORM_KEYS, key)) throw desktopError(`unsupported build platform ${JSON.stringify(key)}`)
    for (const arch of requestedArchitectures(key, targets, result.configuration[key] ?? {})) {
      const context = contextOf(result, key, arch)
      const executable = resolvePackagedExecutablePath(context)
      if (exists(executable)) contexts.push(context)
      else missing.push(`${key}/${archName(arch)} at ${executable}`)
    }
  }
  if (missing.length > 0)
    throw desktopError(`cannot locate final executable(s) for ${missing.sort().join(', ')}`)
  return contexts.sort((a, b) => inEnglishOrder(a.appOutDir, b.appOutDir))
}

function contextOf(result: ArtifactBuildResult, key: PlatformKey, arch: number): PackagedRuntimeContext {
  const { configuration } = result
  const manifest: { name: string; productName?: string } = DESKTOP_MANIFEST
  // The folder of the default architecture carries no architecture name, so a changed default
  // changes which folder is looked for. An unknown default throws.
  const defaultArch = requireArchCode(key, configuration[key]?.defaultArch ?? 'x64', 'default architecture')
  // False parts drop out. With the default x64, Linux arm64 gives `linux-arm64-unpacked`, Windows
  // x64 gives `win-unpacked`, and macOS gives `mac-arm64` or plain `mac`.
  const folder = [key, arch !== defaultArch && archName(arch), key !== 'mac' && 'unpacked'].filter(Boolean)
  // The platform's own name wins over the general one, and null counts as unset. Without either,
  // Linux takes the manifest's `name` for its executable, while `productFilename` tries the
  // product names first.
  const executableName = configuration[key]?.executableName ?? configuration.executableName
  return {
    appOutDir: join(result.outDir, folder.join('-')),
    arch,
    targetPlatform: TARGET_PLATFORMS[key],
    packager: {
      productFilename: executableName ?? configuration.productName ?? manifest.productName ?? manifest.name,
      ...(key === 'linux' && { executableName: executableName ?? manifest.name }),
    },
  }
}
