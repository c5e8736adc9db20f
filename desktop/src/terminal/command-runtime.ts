// Puts the packaged `pnpm`, and on Windows `tovu`, on the launcher's `PATH`, which the Host inherits.
// Both are scripts that start the application's own executable in script mode.
import { join } from 'node:path'
import { sha256 } from '../base/sha256.ts'
import { EXECUTABLE_FILE_MODE, PRIVATE_FILE_MODE } from '../base/state-file.ts'
import { desktopError } from '../contracts/errors.ts'
import { isOneOf } from '../contracts/records.ts'
import { assertDesktopProfileName } from '../profiles/catalog/profile-name.ts'
import {
  installRuntimeGeneration,
  PRIVATE_COMMANDS,
  PUBLIC_COMMANDS,
  type RuntimeGenerationPlan,
  runtimeGenerationPlan,
} from './commands/generation.ts'
import {
  CLEANER_FILE,
  type PnpmCommandValues,
  posixPnpmScripts,
  type TovuCommandValues,
  windowsPnpmScripts,
  windowsTovuScript,
} from './commands/shims.ts'
import { assertScriptValues } from './script-text.ts'
import { installPathDirectory, pathSeparator } from './search-path.ts'

interface RuntimeOptions {
  readonly platform: string
  readonly stateDir: string
  /** Whose `PATH` is changed; by default this process's. */
  readonly environment?: NodeJS.ProcessEnv
}

interface RuntimeInstallation {
  /** Now first on `PATH`. */
  readonly pathDir: string
  /** Takes the folder off `PATH` again. The files stay. */
  dispose(): void
}

export interface DesktopPnpmRuntimeOptions extends RuntimeOptions, PnpmCommandValues {}

export interface DesktopPnpmRuntimeInstallation extends RuntimeInstallation {
  readonly pnpmShimPath: string
  readonly nodeBinDir: string
  readonly nodeShimPath: string
  readonly clearEnvironmentPath: string
}

export interface DesktopTovuRuntimeOptions extends RuntimeOptions, TovuCommandValues {}

export interface DesktopTovuRuntimeInstallation extends RuntimeInstallation {
  readonly tovuShimPath: string
}

/**
 * Checks the values, writes them into scripts, then lets `install` store these and change `PATH`.
 * The order matters: a refused value leaves neither files nor a changed `PATH`.
 */
export function installDesktopPnpmRuntime(
  options: DesktopPnpmRuntimeOptions,
): DesktopPnpmRuntimeInstallation {
  const { platform } = options
  // Refused by name, because the choice below treats whatever is not `win32` as POSIX.
  if (!isOneOf(['darwin', 'linux', 'win32'], platform)) {
    throw desktopError(`pnpm runtime is unsupported on ${platform}`)
  }
  assertScriptValues('command runtime', {
    'application executable': options.appExecutable,
    'pnpm entry': options.pnpmBinPath,
    'shell platform version': options.shellPlatformVersion,
    'state directory': options.stateDir,
  })

  // Windows knows a command by its extension, so private file permissions will do; a POSIX script
  // without the executable bit could not be started.
  const { scripts, extension, mode } =
    platform === 'win32'
      ? { scripts: windowsPnpmScripts(options), extension: '.cmd', mode: PRIVATE_FILE_MODE }
      : { scripts: posixPnpmScripts(options), extension: '', mode: EXECUTABLE_FILE_MODE }
  const pnpm = { relativePath: `${PUBLIC_COMMANDS}/pnpm${extension}`, contents: scripts.pnpm, mode }
  // Kept out of the public folder, so the launcher's `PATH` leads to `pnpm` but not to this
  // `node`. Callers get its folder as `nodeBinDir`.
  const node = { relativePath: `${PRIVATE_COMMANDS}/node${extension}`, contents: scripts.node, mode }
  const cleaner = {
    relativePath: `private/${CLEANER_FILE}`,
    contents: scripts.cleaner,
    mode: PRIVATE_FILE_MODE,
  }
  // `private` is listed in its own right because the cleaner lies directly in it.
  const folders = [PUBLIC_COMMANDS, 'private', PRIVATE_COMMANDS]

  const plan = runtimeGenerationPlan('pnpm', platform, folders, [pnpm, node, cleaner])
  // `root` is taken out so that it is not part of the result; callers get the full paths built
  // from it.
  const { root, ...installation } = install(plan, options)
  return {
    ...installation,
    pnpmShimPath: join(root, pnpm.relativePath),
    nodeBinDir: join(root, PRIVATE_COMMANDS),
    nodeShimPath: join(root, node.relativePath),
    clearEnvironmentPath: join(root, cleaner.relativePath),
  }
}

export function installDesktopTovuRuntime(
  options: DesktopTovuRuntimeOptions,
): DesktopTovuRuntimeInstallation {
  // Refused before the other checks, since the only script for this command is a `.cmd` file.
  if (options.platform !== 'win32') throw desktopError(`tovu runtime is unsupported on ${options.platform}`)
  // The name ends up in the script, so it has to be a valid profile name before the script is
  // written.
  assertDesktopProfileName(options.profileName)
  assertScriptValues('command runtime', {
    'application executable': options.appExecutable,
    'Tovu bootstrap': options.tovuBootstrapPath,
    'Kelmar home': options.homeDir,
    'state directory': options.stateDir,
  })

  const relativePath = `${PUBLIC_COMMANDS}/tovu.cmd`
  const tovu = { relativePath, contents: windowsTovuScript(options), mode: PRIVATE_FILE_MODE }
  const plan = runtimeGenerationPlan('tovu', 'win32', [PUBLIC_COMMANDS], [tovu])
  const { root, ...installation } = install(plan, options)
  return { ...installation, tovuShimPath: join(root, relativePath) }
}

/** Named after the profile, unless that name would split `PATH`. */
export function desktopTovuRuntimeStateDirectory(profileStateDir: string, profileName: string): string {
  // Uses the Windows separator on whatever system this runs, as the command exists for Windows
  // only. `work` under `/data` gives `/data/host-commands/work`, whereas `a;b` is replaced by its
  // SHA-256 digest, which holds no separator.
  const folder = profileName.includes(pathSeparator('win32')) ? sha256(profileName) : profileName
  return join(profileStateDir, 'host-commands', folder)
}

/**
 * The files are in place before `PATH` names their folder, so a failed write leaves the
 * environment as it was. Without an `environment` the change applies to this process and is
 * inherited by processes it starts with its own environment.
 */
function install(plan: RuntimeGenerationPlan, { stateDir, environment = process.env }: RuntimeOptions) {
  const { root, obsoletePathDirectories } = installRuntimeGeneration(stateDir, plan)
  const pathDir = join(root, PUBLIC_COMMANDS)
  // The directories that the generation step reports as obsolete are handed on here, so that
  // `PATH` is dealt with in one place. The returned function becomes the caller's `dispose`.
  const dispose = installPathDirectory(environment, pathDir, plan.platform, obsoletePathDirectories)
  return { root, pathDir, dispose }
}
