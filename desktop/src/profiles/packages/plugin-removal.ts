// Removes one plugin for the Recovery Assistant. The framework's command changes both the installed
// packages and the profile's bundle list.
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { BoundedChildStop } from '../../base/bounded-child.ts'
import { readJsonFile } from '../../base/json-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { errorCode, errorDetail } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import { assertDesktopProfileName } from '../catalog/profile-name.ts'
import {
  assertPaths,
  assertPlatformVersion,
  type PackageManagerRuntime,
  packageManagerEnvironment,
  pluginArguments,
} from './invocation.ts'
import {
  failureReport,
  isPositive,
  type RunControls,
  type RunLimits,
  type RunOutput,
  runLimits,
  runPackageManager,
  unsuccessfulExit,
} from './launcher-run.ts'
import { PNPM_IGNORE_MINIMUM_RELEASE_AGE } from './policy.ts'

const PACKAGE_NAME = /^(?:@[a-z0-9][a-z0-9._-]*\/)?[a-z0-9][a-z0-9._-]*$/

/** Reported in place of the exit code, which says nothing about a run that was cut short. */
const STOP_CODES: Record<Exclude<BoundedChildStop['reason'], 'error'>, string> = {
  deadline: 'ETIMEDOUT',
  output: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER',
  abort: 'ABORT_ERR',
  'no-pipes': 'EPIPE',
}

export interface RecoveryPluginEnvironmentOptions extends PackageManagerRuntime {
  /** Holds the packaged `pnpm` command, which must win over any on the machine. */
  readonly pnpmBinDir: string
  /**
   * Replaces the environment of this process as the one inherited, and is not added to it.
   */
  readonly environment?: NodeJS.ProcessEnv
}

export interface RecoveryPluginUninstallOptions extends RecoveryPluginEnvironmentOptions, RunControls {
  readonly appExecutable: string
  readonly tovuBootstrapPath: string
  readonly profileName: string
  readonly profileDir: string
  readonly packageName: string
}

interface Removal {
  readonly packageName: string
  readonly profileName: string
}

/**
 * The exit code can only be 0 here, because every other ending is thrown as an error.
 */
export interface RecoveryPluginUninstallResult extends Removal {
  readonly exitCode: 0
  readonly stdout: string
  readonly stderr: string
}

export class RecoveryPluginUninstallError extends Error {
  override readonly name = 'RecoveryPluginUninstallError'
  /** Present once the command has run. */
  readonly result?: Removal & RunOutput
  /** Other plugins whose source is gone. pnpm reads it again whenever it removes anything else. */
  readonly removeFirst: readonly string[]

  /**
   * Errors from the checks before the run pass neither a result nor plugins to remove first.
   */
  constructor(message: string, result?: Removal & RunOutput, removeFirst: readonly string[] = []) {
    super(message)
    this.result = result
    this.removeFirst = removeFirst
  }
}

/**
 * The packaged node and pnpm folders come before the inherited search path, in that order. The
 * platform is a parameter so that the Windows rules can be tried on another system.
 */
export function recoveryPluginEnvironment(
  options: RecoveryPluginEnvironmentOptions,
  platform: string = process.platform,
): NodeJS.ProcessEnv {
  return packageManagerEnvironment(options, options.environment ?? process.env, platform)
}

export async function removeRecoveryPlugin(
  options: RecoveryPluginUninstallOptions,
): Promise<RecoveryPluginUninstallResult> {
  const { packageName, profileName } = options
  // The defaults are filled in once, so the limits that are checked are the ones that the run
  // gets.
  const limits = runLimits(options)
  validate(options, limits)
  const { output, stopped } = await runPackageManager(
    options.appExecutable,
    pluginArguments(options.tovuBootstrapPath, profileName, ['remove', packageName]),
    { cwd: options.profileDir, env: recoveryPluginEnvironment(options), signal: options.signal, ...limits },
  )
  // A stopped run never counts as a success, even if the process exited with 0: its code becomes a
  // text such as ETIMEDOUT, or null.
  const exitCode = stopped ? stopCode(stopped) : output.exitCode
  if (exitCode === 0)
    return { packageName, profileName, exitCode, stdout: output.stdout, stderr: output.stderr }
  // The exit code must come after the spread output. The other way round, the process's own code
  // would hide the reason for the stop.
  const result = { packageName, profileName, ...output, exitCode }
  // The plugin being removed is left out, since it cannot be a condition for its own removal.
  const removeFirst = pluginsWithoutSource(options.profileDir).filter((name) => name !== packageName)
  throw new RecoveryPluginUninstallError(
    `tovu plugin remove ${unsuccessfulExit(result)}`,
    result,
    removeFirst,
  )
}

function pluginsWithoutSource(profileDir: string): string[] {
  // A missing or damaged manifest counts as one without dependencies, so that looking for a hint
  // does not replace the failure being reported.
  const manifest = attempt(() => readJsonFile(join(profileDir, 'package.json')))
  const dependencies = isRecord(manifest) && isRecord(manifest.dependencies) ? manifest.dependencies : {}
  return Object.keys(dependencies).filter((name) => {
    // Only file: sources are looked at. For file:../../gone in a profile at /home/profiles/work
    // the path tested is /home/gone; a version range or a link: source does not match and is
    // passed over.
    const [, source] = /^file:(.+)/.exec(String(dependencies[name])) ?? []
    return source && !existsSync(resolve(profileDir, source))
  })
}

/**
 * Shows the command as one would type it, without the bootstrap and its option. The policy has a
 * line of its own because pluginArguments does not add it to the command. No character limit is
 * given, so both streams appear whole.
 */
export function formatRecoveryPluginRemoveFailure(cause: unknown): string {
  if (!(cause instanceof RecoveryPluginUninstallError) || !cause.result) return errorDetail(cause)
  const heading = [
    'Tovu plugin uninstall failed.',
    `Command: tovu plugin --profile ${cause.result.profileName} remove ${cause.result.packageName}`,
    `Package-manager policy: ${PNPM_IGNORE_MINIMUM_RELEASE_AGE}`,
  ]
  return failureReport(heading, cause.result)
}

function validate(options: RecoveryPluginUninstallOptions, limits: RunLimits): void {
  // Gives each refusal the same opening words and no result, which tells it apart from a command
  // that ran and failed.
  const invalid = (problem: string) =>
    new RecoveryPluginUninstallError(`recovery plugin uninstall ${problem}`)
  // This check throws its own error, which does not get the prefix used for the others.
  assertDesktopProfileName(options.profileName)
  if (!PACKAGE_NAME.test(options.packageName)) throw invalid('package name is invalid')
  const paths = {
    'application executable': options.appExecutable,
    'Tovu bootstrap': options.tovuBootstrapPath,
    'Profile directory': options.profileDir,
    'Kelmar home': options.homeDir,
    'Node command directory': options.nodeBinDir,
    'Node command': options.nodeShimPath,
    'pnpm command directory': options.pnpmBinDir,
  }
  assertPaths(paths, invalid)
  // The detail offered by the check is ignored in favour of one fixed text.
  assertPlatformVersion(options.platformVersion, () => invalid('platform version is invalid'))
  // Both limits must be finite and above zero, so Infinity cannot be used to switch one off.
  if (!Object.values(limits).every(isPositive)) throw invalid('process limits are invalid')
}

/**
 * An error from the process itself has no fixed entry in the table, so its own code is used, or
 * null if it has none. As null is not 0, the removal still fails.
 */
function stopCode(stop: BoundedChildStop): string | null {
  return stop.reason === 'error' ? (errorCode(stop.error) ?? null) : STOP_CODES[stop.reason]
}
