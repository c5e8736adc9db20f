// Installs a profile's dependencies: after a checkpoint was restored, or to leave a legacy layout.
import type { BoundedChildStop, SpawnChild } from '../../base/bounded-child.ts'
import { errorDetail } from '../../contracts/errors.ts'
import { adoptInstalledPackages } from './accept-installed.ts'
import {
  assertPaths,
  assertPlatformVersion,
  type PackageManagerRuntime,
  type PnpmEntry,
  packageManagerEnvironment,
  pnpmArguments,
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

/**
 * Applies to each stream separately, so a report can hold twice as much.
 */
const MAX_REPORTED_CHARACTERS = 8000

export interface ProfileMaterializerOptions extends PackageManagerRuntime, PnpmEntry, RunControls {
  readonly appExecutable: string
  readonly profileDir: string
  /** By default the lockfile is frozen. */
  readonly updateLockfile?: boolean
  readonly spawn?: SpawnChild
}

/**
 * Returned after an exit with 0, and otherwise carried by the error so that the failure can be
 * reported.
 */
export interface ProfileMaterializationResult extends RunOutput {
  /** The whole command line, executable first. */
  readonly argv: readonly string[]
  readonly cwd: string
  /**
   * Narrower than in the general output: a run that was cut short is told by the error's message
   * here, not by a code in this field.
   */
  readonly exitCode: number | null
}

/**
 * Without a result, as after a refused option, the formatter has only the message to show.
 */
export class ProfileMaterializationError extends Error {
  override readonly name = 'ProfileMaterializationError'
  /** Present once the package manager has run. */
  readonly result?: ProfileMaterializationResult

  constructor(message: string, result?: ProfileMaterializationResult) {
    super(message)
    this.result = result
  }
}

/**
 * The last option is needed because the environment sets CI, under which pnpm freezes an existing
 * lockfile by default.
 */
const UPDATE = [
  'install',
  // Otherwise pnpm mends nothing that was done to the packages since its last run.
  '--config.optimisticRepeatInstall=false',
  // A start has no window yet, and without a network pnpm would try again for over a minute.
  '--config.fetchRetryMintimeout=1000',
  '--no-frozen-lockfile',
]

/** The `patience` is pnpm's options for how long it tries to download. */
export async function materializeProfile(
  options: ProfileMaterializerOptions,
  patience: readonly string[] = [],
): Promise<ProfileMaterializationResult> {
  // Comes first, so that bad options change nothing in the profile and start no process.
  validate(options)
  const { appExecutable, profileDir: cwd, signal, spawn } = options
  const limits = runLimits(options)
  const install = options.updateLockfile ? UPDATE : ['install', '--frozen-lockfile']
  const args = pnpmArguments(options, [...install, ...patience])
  // The same environment serves the correction of pnpm's record and the install, so both ask for
  // the package store under the same settings.
  const env = packageManagerEnvironment(options, process.env)
  // Otherwise pnpm empties a moved profile first.
  await adoptInstalledPackages(cwd, env)
  const run = { cwd, env, signal, spawn, ...limits }
  const { output, stopped } = await runPackageManager(appExecutable, args, run)
  const result = { argv: [appExecutable, ...args], cwd, ...output }
  // Must be checked before the exit code, since a process that was told to stop can still exit
  // with 0.
  if (stopped) throw stopFailure(stopped, limits, result)
  if (output.exitCode !== 0) throw failure(unsuccessfulExit(output), result)
  return result
}

export { materializeProfile as rematerializeProfile }

export function formatProfileMaterializationFailure(cause: unknown): string {
  if (!(cause instanceof ProfileMaterializationError) || !cause.result) return errorDetail(cause)
  // Drops the executable and the three entries that pnpmArguments puts before the policy:
  // --import, the cleaner and the pnpm entry. A change to that order must be repeated here, or the
  // reported command is wrong.
  const [_executable, _import, _cleaner, _entry, ...args] = cause.result.argv
  const heading = [
    'Profile dependency materialization failed.',
    `Command: pnpm ${args.join(' ')}`,
    `Working directory: ${cause.result.cwd}`,
  ]
  return failureReport(heading, cause.result, MAX_REPORTED_CHARACTERS)
}

function validate(options: ProfileMaterializerOptions): void {
  const paths = {
    'application executable': options.appExecutable,
    'environment preloader': options.clearEnvironmentPath,
    'pnpm entry': options.pnpmBinPath,
    'Node command directory': options.nodeBinDir,
    'Node command': options.nodeShimPath,
    'Kelmar home': options.homeDir,
    'profile directory': options.profileDir,
  }
  // The paths are checked in the order written above, so with several bad ones the first is
  // reported.
  assertPaths(paths, failure)
  assertPlatformVersion(options.platformVersion, failure)
  // Checked after the defaults are filled in: a left-out timeout counts as 120000 and passes,
  // while an explicit 0, NaN or Infinity is refused.
  const { timeoutMs, maxOutputBytes } = runLimits(options)
  if (!isPositive(timeoutMs)) throw failure('timeout must be positive')
  if (!isPositive(maxOutputBytes)) throw failure('maximum output must be positive')
}

function stopFailure(stop: BoundedChildStop, limits: RunLimits, result: ProfileMaterializationResult): Error {
  switch (stop.reason) {
    case 'no-pipes':
      // Passes no result, so the report is this message alone, without an exit status or streams.
      return failure('subprocess did not expose piped output')
    case 'output':
      return failure(`output exceeded ${limits.maxOutputBytes} bytes`, result)
    case 'deadline':
      return failure(`timed out after ${limits.timeoutMs}ms`, result)
    case 'abort':
      return failure('was aborted', result)
    case 'error':
      // Keeps the message of the underlying error as it is, without the prefix that the other
      // cases get.
      return new ProfileMaterializationError(stop.error.message, result)
  }
}

function failure(problem: string, result?: ProfileMaterializationResult): Error {
  return new ProfileMaterializationError(`profile materializer ${problem}`, result)
}
