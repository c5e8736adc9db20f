// The packager's build result does not say which architectures were built. Each kind of target keeps the
// request somewhere else, and the plain directory target does not keep it at all.
import { desktopError } from '../../../src/contracts/errors.ts'
import { isRecord } from '../../../src/contracts/records.ts'
import { archCode, archName } from './layout.ts'

type ConfiguredTarget = string | { readonly target: string; readonly arch?: string | readonly string[] }

export interface PlatformConfiguration {
  readonly defaultArch?: string | null
  readonly executableName?: string | null
  readonly target?: ConfiguredTarget | readonly ConfiguredTarget[] | null
}

/** `key` is the platform's name in the configuration, and `targets` its entry in the build result. */
export function requestedArchitectures(
  key: string,
  targets: unknown,
  configured: PlatformConfiguration,
): number[] {
  if (targets instanceof Map) {
    // electron-builder records no target for a directory build, and always one for any other.
    const named: Targets = targets.size > 0 ? targets : new Map([['dir', {}]])
    for (const rule of [mapKeys, fromTargetRecords, fromConfiguration, fromBuildHost]) {
      const codes = rule(key, named, configured)
      if (codes.length > 0) return [...new Set(codes)]
    }
  }
  throw desktopError(`cannot determine requested architecture(s) for ${key}`)
}

type Targets = ReadonlyMap<unknown, unknown>

/** The keys of a map that is keyed by architecture, as codes or as names. */
function mapKeys(key: string, map: unknown): number[] {
  const keys: unknown[] = map instanceof Map ? [...map.keys()] : []
  const codes = keys.filter((code) => typeof code === 'number')
  const unknown = codes.find((code) => archName(code) === undefined)
  if (unknown !== undefined) throw desktopError(`unsupported ${key} output architecture ${unknown}`)
  if (codes.length > 0) return codes
  const named = keys.map(archCode)
  return named.every((code) => code !== undefined) ? named : []
}

function fromTargetRecords(key: string, targets: Targets): number[] {
  return [...targets.values()].filter(isRecord).flatMap(({ archs, packager }) => {
    const options = isRecord(packager) ? packager.packagerOptions : undefined
    const request: Targets = isRecord(options) && options.targets instanceof Map ? options.targets : new Map()
    const requested = [...request]
      .filter(([platform]) => isRecord(platform) && platform.buildConfigurationKey === key)
      .map(([, byArchitecture]) => byArchitecture)
    return [archs, ...requested].flatMap((map) => mapKeys(key, map))
  })
}

function fromConfiguration(key: string, targets: Targets, { target }: PlatformConfiguration): number[] {
  return [target ?? []].flat().flatMap((entry) => {
    const { target: text, arch = [] } = typeof entry === 'string' ? { target: entry } : entry
    const colon = text.lastIndexOf(':')
    const [name, names] = colon > 0 ? [text.slice(0, colon), text.slice(colon + 1)] : [text, arch]
    return targets.has(name) ? [names].flat().map((given) => requireArchCode(key, given)) : []
  })
}

function fromBuildHost(key: string, targets: Targets): number[] {
  return targets.has('dir') ? [requireArchCode(key, process.arch === 'arm' ? 'armv7l' : process.arch)] : []
}

export function requireArchCode(key: string, name: string, role = 'architecture'): number {
  const code = archCode(name)
  if (code === undefined) throw desktopError(`unsupported ${key} output ${role} ${JSON.stringify(name)}`)
  return code
}
