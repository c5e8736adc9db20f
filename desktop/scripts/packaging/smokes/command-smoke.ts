// Runs the commands that a finished package carries, from inside its archive, in a home of their own.
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { INSTALLED_PACKAGES_FOLDER } from '../../../src/base/application-archive.ts'
import { desktopError } from '../../../src/contracts/errors.ts'
import { PACKAGED_RUNTIME_MARKER } from '../../../src/contracts/packaged-smokes.ts'
import { type PackagedRuntimeContext, resolvePackagedExecutablePath } from '../gates/layout.ts'
import {
  PNPM_CLI_ENTRY,
  PNPM_RUNTIME_VERSION,
  TOVU_CLI_ENTRY,
  TOVU_RUNTIME_VERSION,
} from '../gates/required-entries.ts'
import {
  packagedRuntimeRunnable,
  quoted,
  SMOKE_TIMEOUT_MS,
  scriptArguments,
  smokeEnvironment,
} from './runnable.ts'

export interface PackagedScriptResult {
  /** The process could not be started, or ran out of time. */
  readonly error?: Error
  /**
   * Set when a signal ended the process, in which case status is null.
   */
  readonly signal: NodeJS.Signals | null
  readonly status: number | null
  readonly stdout: string
  readonly stderr: string
}

/**
 * Kept apart from the smoke so that a caller can supply results without starting a process.
 */
export type PackagedScriptRunner = (
  executable: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
) => PackagedScriptResult

export type PackagedScriptSmoke = (context: PackagedRuntimeContext) => void

interface SmokeCommand {
  readonly label: string
  readonly entry: string
  readonly args: readonly string[]
  /**
   * Judges standard output only. The exit status is checked separately, in judge.
   */
  readonly accepts: (stdout: string) => boolean
}

/**
 * Trims the line break that a command prints at the end, then requires the whole output to match:
 * a warning printed before the version fails the smoke.
 */
const prints = (expected: string) => (stdout: string) => stdout.trim() === expected

/**
 * Run in this order, stopping at the first failure.
 */
const COMMANDS: readonly SmokeCommand[] = [
  { label: 'Tovu CLI', entry: TOVU_CLI_ENTRY, args: ['--version'], accepts: prints(TOVU_RUNTIME_VERSION) },
  { label: 'pnpm CLI', entry: PNPM_CLI_ENTRY, args: ['--version'], accepts: prints(PNPM_RUNTIME_VERSION) },
  {
    label: 'archive/Profile/module/ripgrep',
    entry: 'lib/packaged-runtime-smoke.js',
    args: [],
    accepts: prints(PACKAGED_RUNTIME_MARKER),
  },
  // Through our bootstrap: a child has none of the launcher's resolve hooks, so it installs its own.
  {
    label: 'Desktop CLI config composition',
    entry: 'lib/desktop-cli.js',
    args: ['--profile', 'headless', '--dump-config'],
    // Looks for two fragments instead of the full text, so the rest of the dumped configuration
    // may change without breaking the smoke.
    accepts: (stdout) => stdout.includes('# == ') && stdout.includes('name:'),
  },
  {
    label: 'Desktop CLI Loader boot',
    entry: 'lib/desktop-cli.js',
    args: ['--profile', 'headless', '--help'],
    accepts: (stdout) => stdout.includes('tovu --profile headless'),
  },
]

/**
 * On a timeout spawnSync kills the child and sets error, so a command that hangs is reported as a
 * failure instead of blocking the build.
 */
export const runPackagedScript: PackagedScriptRunner = (executable, args, env) => {
  const { error, signal, status, stdout, stderr } = spawnSync(executable, args, {
    env,
    encoding: 'utf8',
    timeout: SMOKE_TIMEOUT_MS,
    windowsHide: true,
  })
  // A process that never started has no output at all.
  return { error, signal, status, stdout: stdout ?? '', stderr: stderr ?? '' }
}

export function smokePackagedScriptRuntime(context: PackagedRuntimeContext, run = runPackagedScript): void {
  // A package that cannot run on this host is passed over without an error, so a normal return
  // does not by itself show that the commands ran.
  if (!packagedRuntimeRunnable(context)) return
  const executable = resolvePackagedExecutablePath(context)
  // A fresh folder with a random suffix, so runs at the same time do not share state and the
  // user's own home is left alone.
  const home = mkdtempSync(join(tmpdir(), 'tovu-packaged-cli-'))
  try {
    // TOVU_HOME comes last so that it overrides any value from the smoke environment.
    const env = { ...smokeEnvironment(), TOVU_HOME: home }
    for (const command of COMMANDS) {
      // The commands share one home, so a later one sees what the earlier ones left there.
      judge(command, run(executable, [...scriptArguments(context, command.entry), ...command.args], env))
    }
    const fallback = join(home, 'profiles', INSTALLED_PACKAGES_FOLDER)
    // Checked after all the commands, since any of them could have filled the folder. A missing or
    // empty folder is accepted; a single entry fails the smoke.
    if (existsSync(fallback) && readdirSync(fallback).length > 0) {
      throw desktopError(`packaged Desktop CLI recreated the obsolete shared Profile fallback at ${fallback}`)
    }
  } finally {
    // Also runs when a command fails, so no temporary home is left behind. With force, a folder
    // that is already gone is no error.
    rmSync(home, { recursive: true, force: true })
  }
}

function judge({ label, accepts }: SmokeCommand, result: PackagedScriptResult): void {
  const { error, status, signal, stdout, stderr } = result
  // Tested before the status, which says nothing useful when the process did not start. The
  // original error is kept as the cause.
  if (error) throw desktopError(`packaged ${label} smoke could not start`, { cause: error })
  // Both conditions are needed: a command can exit with 0 and print the wrong version, or print
  // the right text and then fail.
  if (status === 0 && accepts(stdout)) return
  throw desktopError(
    `packaged ${label} smoke failed with status ${status}; signal=${signal}; stdout=${quoted(stdout)}; stderr=${quoted(stderr)}`,
  )
}
