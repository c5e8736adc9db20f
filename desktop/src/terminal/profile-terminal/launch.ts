// Opens a system terminal in which `tovu`, `pnpm` and `node` are the application's own, bound to the active
// profile. Nothing outside that terminal changes: not the system's `PATH`, not the user's start-up files.
import type { ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { SpawnChild } from '../../base/bounded-child.ts'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { terminalEnvironment, WINDOWS_KEYS } from './environment.ts'
import { prepareDesktopTerminalFiles, replacePrivateFile } from './files.ts'
import type { DesktopTerminalFiles, DesktopTerminalValues } from './values.ts'
import { windowsLaunchBroker } from './windows-scripts.ts'
import {
  type DesktopTerminalExecutableExists,
  type DesktopTerminalExecutableResolver,
  defaultWindowsExecutableResolver,
  resolveWindowsCommandProcessor,
  resolveWindowsShell,
} from './windows-shell.ts'

export { desktopTerminalStateDirectory } from './files.ts'

/**
 * The file written, the bare name in the arguments and the returned path must agree, so all three
 * use this.
 */
const BROKER_FILE = 'launch.cmd'

export type DesktopTerminalSpawn = SpawnChild

export interface DesktopTerminalOptions extends DesktopTerminalValues {
  readonly spawn: DesktopTerminalSpawn
  /** Copied, never changed. By default this process's. */
  readonly environment?: NodeJS.ProcessEnv
  /**
   * Handed to the resolver, with `existsSync` as the default. Neither this nor the resolver is
   * used on macOS.
   */
  readonly windowsExecutableExists?: DesktopTerminalExecutableExists
  readonly windowsExecutableResolver?: DesktopTerminalExecutableResolver
  /** Hears, at most once, of a failure that comes after the call has returned. */
  readonly onLaunchError?: (error: Error) => void
}

export interface DesktopTerminalLaunch extends DesktopTerminalFiles {
  /**
   * Present on Windows only; on macOS the key is absent altogether.
   */
  readonly windowsLauncherPath?: string
  /** The launcher, which ends once it has handed the terminal over. */
  readonly child: ChildProcess
}

interface Launcher {
  readonly command: string
  readonly args: readonly string[]
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
}

/**
 * Writes the files first, because the environment is built from their paths, then starts the
 * launcher and returns without waiting for it. A refused value, an unsupported platform or a
 * missing Windows shell throws from here before anything is spawned. What fails later reaches
 * `onLaunchError`.
 */
export function openDesktopTerminal(options: DesktopTerminalOptions): DesktopTerminalLaunch {
  const files = prepareDesktopTerminalFiles(options)
  const environment = terminalEnvironment(options.environment ?? process.env, options, files)
  const isWindows = options.platform === 'win32'
  const { command, args, cwd, env } = isWindows
    ? prepareWindowsLauncher(options, environment)
    : macosLauncher(options, environment, files)

  // On Windows the hidden child is only the broker, which opens the visible console itself. No
  // streams are kept, so an exit code or signal is all that is learned of a launcher that did
  // start.
  const child = options.spawn(command, args, {
    cwd,
    env,
    detached: !isWindows,
    windowsHide: isWindows,
    shell: false,
    stdio: 'ignore',
  })
  // Attached in the same turn as the spawn: Node emits a failed start later, and an `error` event
  // without a listener would be thrown.
  watchLauncher(child, (error) => reportLaunchError(error, options.onLaunchError))
  // Lets this process end without waiting for the launcher.
  child.unref()
  return { ...files, ...(isWindows && { windowsLauncherPath: join(cwd, BROKER_FILE) }), child }
}

function macosLauncher(
  { profileDir }: DesktopTerminalOptions,
  env: NodeJS.ProcessEnv,
  { welcomePath }: DesktopTerminalFiles,
): Launcher {
  return { command: '/usr/bin/open', args: ['-a', 'Terminal', welcomePath], cwd: profileDir, env }
}

/**
 * Finds both programs before writing the broker, so a missing one leaves the broker file
 * untouched. The state directory must exist by now, which `prepareDesktopTerminalFiles` sees to.
 */
function prepareWindowsLauncher(options: DesktopTerminalOptions, environment: NodeJS.ProcessEnv): Launcher {
  const resolve = options.windowsExecutableResolver ?? defaultWindowsExecutableResolver
  const locate = (name: string) => resolve(name, environment, options.windowsExecutableExists ?? existsSync)
  const shell = resolveWindowsShell(locate)
  const command = resolveWindowsCommandProcessor(shell, locate)
  replacePrivateFile(join(options.stateDir, BROKER_FILE), windowsLaunchBroker(shell.kind))
  // By its bare name, so that no path has to survive the command processor's parsing.
  return {
    command,
    args: ['/D', '/S', '/C', BROKER_FILE],
    cwd: options.stateDir,
    env: { ...environment, [WINDOWS_KEYS.shellExecutable]: shell.executable },
  }
}

/**
 * Node may emit `error` and `exit` for the same child, or `error` more than once, so the flag lets
 * only the first failure through.
 */
function watchLauncher(child: ChildProcess, report: (error: Error) => void): void {
  let failed = false
  const fail = (error: Error) => {
    if (failed) return
    failed = true
    report(error)
  }
  child.on('error', fail)
  child.once('exit', (code, signal) => {
    if (code === 0) return
    // Node gives null for the code when a signal ended the child: `(1, null)` reads `code 1`, and
    // `(null, 'SIGKILL')` reads `signal SIGKILL`.
    const outcome = code === null ? `signal ${signal ?? 'unknown'}` : `code ${code}`
    fail(new Error(`terminal launcher exited with ${outcome}`))
  })
}

/**
 * Runs inside an event handler, where an exception from the reporter would be uncaught. It is
 * caught and printed instead; a reporter that returns normally leaves standard error alone.
 */
function reportLaunchError(error: Error, reporter: DesktopTerminalOptions['onLaunchError']): void {
  const print = (text: string) => process.stderr.write(`${DESKTOP_PACKAGE_NAME}: ${text}\n`)
  try {
    if (reporter) reporter(error)
    else print(`failed to open terminal: ${error.message}`)
  } catch (cause) {
    print(`terminal error reporter failed: ${errorMessage(cause)}`)
  }
}
