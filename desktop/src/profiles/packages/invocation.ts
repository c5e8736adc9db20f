// How the packaged package manager is started, for the Host's service and the launcher's runs alike.
import { pathToFileURL } from 'node:url'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { removeVariables, withScriptMode } from '../../base/script-mode.ts'
import {
  NATIVE_BUILD_HEADERS_URL,
  NATIVE_BUILD_RUNTIME,
  PACKAGED_PNPM_ONLY,
  PROFILE_LAYOUT_VARIABLES,
  withDesktopPnpmPolicy,
} from './policy.ts'

/** What a process gets between the terminate and the kill signal. */
export const TERMINATION_GRACE_MS = 3000

/** What every run needs. All paths are absolute. */
export interface PackageManagerRuntime {
  readonly homeDir: string
  /** The private folder of the packaged `node` command, through which install scripts find a runtime. */
  readonly nodeBinDir: string
  readonly nodeShimPath: string
  /** The version of Electron, against which native add-ons are built. */
  readonly platformVersion: string
}

export interface PnpmEntry {
  /** Loaded before the package manager, to keep script mode from its descendants. */
  readonly clearEnvironmentPath: string
  readonly pnpmBinPath: string
}

/** The arguments that make the application's executable run the package manager. */
export function pnpmArguments(entry: PnpmEntry, argv: readonly string[]): string[] {
  const cleaner = pathToFileURL(entry.clearEnvironmentPath).href
  return ['--import', cleaner, entry.pnpmBinPath, ...withDesktopPnpmPolicy(argv)]
}

/** The same for the framework's `plugin` command. No policy here: the `pnpm` command that it calls adds it. */
export function pluginArguments(
  bootstrapPath: string,
  profileName: string,
  argv: readonly string[],
): string[] {
  return ['--expose-internals', bootstrapPath, 'plugin', '--profile', profileName, ...argv]
}

/** The variables that a run sets over the environment that it inherits. */
export function packageManagerVariables(
  runtime: PackageManagerRuntime & { readonly pnpmBinDir?: string },
  inherited: NodeJS.ProcessEnv,
  platform: string = process.platform,
): NodeJS.ProcessEnv {
  const dropped = Object.keys(inherited).filter((name) =>
    PROFILE_LAYOUT_VARIABLES.includes(name.toUpperCase()),
  )
  const folders = [runtime.nodeBinDir, runtime.pnpmBinDir, searchPath(inherited, platform)]
  return withScriptMode({
    ...Object.fromEntries(dropped.map((name) => [name, undefined])),
    PATH: folders.filter(Boolean).join(platform === 'win32' ? ';' : ':'),
    NODE: runtime.nodeShimPath,
    TOVU_HOME: runtime.homeDir,
    CI: 'true',
    ...PACKAGED_PNPM_ONLY,
    npm_config_runtime: NATIVE_BUILD_RUNTIME,
    npm_config_target: runtime.platformVersion,
    npm_config_disturl: NATIVE_BUILD_HEADERS_URL,
  })
}

/** The whole environment of a run. */
export function packageManagerEnvironment(
  runtime: PackageManagerRuntime & { readonly pnpmBinDir?: string },
  inherited: NodeJS.ProcessEnv,
  platform: string = process.platform,
): NodeJS.ProcessEnv {
  const kept = { ...inherited }
  if (platform === 'win32') removeVariables(kept, ['PATH'])
  return { ...kept, ...packageManagerVariables(runtime, inherited, platform) }
}

function searchPath(environment: NodeJS.ProcessEnv, platform: string): string | undefined {
  if (platform !== 'win32') return environment.PATH
  return environment.PATH ?? Object.entries(environment).find(([name]) => name.toUpperCase() === 'PATH')?.[1]
}

/** Checks the paths in order, each under the label that names it in a failure. */
export function assertPaths(paths: Readonly<Record<string, string>>, fail: (problem: string) => Error): void {
  for (const [label, path] of Object.entries(paths)) assertAbsolutePath(path, label, fail)
}

export function assertPlatformVersion(version: string, fail: (problem: string) => Error): void {
  if (!version || version.includes('\0')) throw fail('platform version must not be empty or contain NUL')
}
