// The row `desktop-pnpm`: the service through which Host plugins change the active profile's packages.
import { type Context, Service } from '@tarnel-ai/korvel'
import type { SubprocessHandle } from '@tarnel-ai/tovu-subprocess'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { desktopError } from '../../contracts/errors.ts'
import { isStringList } from '../../contracts/records.ts'
import { assertDesktopProfileName } from '../catalog/profile-name.ts'
import {
  assertPaths,
  assertPlatformVersion,
  packageManagerVariables,
  pluginArguments,
  pnpmArguments,
  TERMINATION_GRACE_MS,
} from './invocation.ts'
import type {
  DesktopPnpm,
  DesktopPnpmBootstrap,
  DesktopPnpmHandle,
  DesktopPnpmOutcome,
} from './pnpm-contract.ts'

export const name = 'desktop-pnpm'
/**
 * The bootstrap is read from the context in apply, and subprocess at each start.
 */
export const inject = ['desktopPnpmBootstrap', 'subprocess']

export function apply(ctx: Context): void {
  new DesktopPnpmService(ctx, ctx.desktopPnpmBootstrap)
}

/**
 * Allows one operation at a time. Both public methods check their arguments, build a command line
 * and go through #start, which fills the slot; the slot empties when the whole process tree has
 * exited. Closing cancels what is running and refuses every later start.
 */
export class DesktopPnpmService extends Service implements DesktopPnpm {
  readonly #bootstrap: DesktopPnpmBootstrap
  /**
   * Filled by a successful start until its done settles. It is both the lock against a second
   * operation and the handle that #close cancels.
   */
  #active?: DesktopPnpmHandle
  #closed = false

  constructor(ctx: Context, bootstrap: DesktopPnpmBootstrap) {
    // Must come before super, which takes the context and the service name: a bad bootstrap then
    // throws with nothing registered.
    assertBootstrap(bootstrap)
    super(ctx, 'desktopPnpm')
    this.#bootstrap = bootstrap
    ctx.effect(() => () => this.#close(), 'tovu-plugin-desktop: active pnpm operation teardown')
  }

  run(argv: readonly string[], signal?: AbortSignal): DesktopPnpmHandle {
    assertArgv(argv)
    return this.#start(pnpmArguments(this.#bootstrap, argv), this.#bootstrap.activeProfileDir, signal)
  }

  /**
   * The command line names the active profile, because the working folder is the caller's: add x
   * becomes plugin --profile work add x. A relative folder is refused, as it would be resolved
   * against the Host's own working directory.
   */
  runPlugin(argv: readonly string[], invokingDir: string, signal?: AbortSignal): DesktopPnpmHandle {
    assertArgv(argv)
    assertAbsolutePath(invokingDir, 'plugin invoking directory', failure)
    const { tovuBootstrapPath, activeProfileName } = this.#bootstrap
    return this.#start(pluginArguments(tovuBootstrapPath, activeProfileName, argv), invokingDir, signal)
  }

  #start(args: readonly string[], cwd: string, signal: AbortSignal | undefined): DesktopPnpmHandle {
    // These checks precede the spawn, so a refused start leaves neither a process nor a filled
    // slot. Nothing is awaited between here and the assignment of #active, so two callers cannot
    // both get through.
    if (this.#closed) throw failure('generation is closed')
    if (this.#active) throw desktopError('another desktop pnpm operation is already running')
    signal?.throwIfAborted()
    const child = this.ctx.subprocess.spawn({
      argv: [this.#bootstrap.appExecutable, ...args],
      cwd,
      env: packageManagerVariables(this.#bootstrap, process.env),
      stdio: { stdin: 'ignore', stdout: 'pipe', stderr: 'pipe' },
      graceMs: TERMINATION_GRACE_MS,
      signal,
    })
    const { stdout, stderr } = child
    if (!stdout || !stderr) {
      // Nobody is left to hear of a failed start, and an unhandled rejection would end the Host.
      child.done.catch(() => {})
      child.terminate()
      throw failure('subprocess did not expose piped output')
    }
    // Clears the slot after success and failure alike. The callback runs in a later microtask at
    // the earliest, so it cannot come before the assignment below.
    const done = treeOutcome(child).finally(() => {
      this.#active = undefined
    })
    this.#active = { stdout, stderr, done, cancel: () => child.terminate() }
    return this.#active
  }

  async #close(): Promise<void> {
    // Set before anything is awaited, so that no new operation can slip in during the teardown.
    this.#closed = true
    this.#active?.cancel()
    // A rejected done must not make the teardown fail, hence allSettled. With no operation the
    // list holds undefined and settles at once.
    await Promise.allSettled([this.#active?.done])
  }
}

/** A wrapper may exit while the package manager below it is still changing the profile. */
async function treeOutcome(child: SubprocessHandle): Promise<DesktopPnpmOutcome> {
  // The finally waits for the tree even when done rejects, and then passes on the original outcome
  // or rejection.
  const { exitCode, signal } = await child.done.finally(() => child.waitForExit())
  return { exitCode, signal }
}

function assertBootstrap(bootstrap: DesktopPnpmBootstrap): void {
  assertDesktopProfileName(bootstrap.activeProfileName)
  // The keys become part of the message: a relative pnpmBinPath yields "desktop pnpm pnpm entry
  // must be an absolute path".
  const paths = {
    'active Profile directory': bootstrap.activeProfileDir,
    'Kelmar home': bootstrap.homeDir,
    'application executable': bootstrap.appExecutable,
    'pnpm entry': bootstrap.pnpmBinPath,
    'Node command directory': bootstrap.nodeBinDir,
    'Node command': bootstrap.nodeShimPath,
    'environment preloader': bootstrap.clearEnvironmentPath,
    'Tovu bootstrap': bootstrap.tovuBootstrapPath,
  }
  assertPaths(paths, failure)
  assertPlatformVersion(bootstrap.platformVersion, failure)
}

function assertArgv(argv: readonly string[]): void {
  if (argv.length === 0) throw failure('argv must not be empty')
  // The list check comes first, so that includes is called on strings only. A NUL cannot be part
  // of a process argument.
  if (!isStringList(argv) || argv.some((argument) => argument.includes('\0')))
    throw failure('argv must contain only strings without NUL')
}

function failure(problem: string): Error {
  return desktopError(`desktop pnpm ${problem}`)
}
