// The framework starts its ACL runner with the Host's executable. Ours would open the desktop application
// instead, unless it is in script mode. This repairs that one launch; confinement stays the framework's.
import { existsSync } from 'node:fs'
import { win32 } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import type { Config } from '@tarnel-ai/tovu-pwsh-local'
import { SandboxPwshExecutor } from '@tarnel-ai/tovu-pwsh-sandbox'
import type { ShellExecSpec, ShellProcess, ShellRunResult } from '@tarnel-ai/tovu-shell'
import { outputPath } from '../../base/package-paths.ts'
import { withScriptMode } from '../../base/script-mode.ts'
import { upstreamRunnerPath } from './upstream-runner.ts'

/**
 * The facts about the running process that the adaptation depends on. They are passed in as one
 * value, so `adaptWindowsAclExecution` reads no globals and gives the same answer for the same
 * input.
 */
export interface WindowsAclAdaptation {
  readonly platform: string
  /** Whether the Host runs inside the application's executable rather than a plain Node. */
  readonly shellPlatformHost: boolean
  readonly execPath: string
  /**
   * Compared as an exact string with the second word of the command, so another spelling of the
   * same path would not match.
   */
  readonly upstreamRunner: string
  readonly trampoline: string
}

export interface AdaptedWindowsAclExecution {
  readonly spec: ShellExecSpec
  readonly argv: readonly string[]
}

type Exists = (path: string) => boolean

/**
 * Worked out once, when the module loads. The runner is resolved here too, so a runner that cannot
 * be resolved fails the import and not a later command.
 */
const THIS_HOST: WindowsAclAdaptation = {
  platform: process.platform,
  shellPlatformHost: process.versions.electron !== undefined,
  execPath: process.execPath,
  upstreamRunner: upstreamRunnerPath(),
  trampoline: outputPath('windows-acl-runner.js'),
}

/** A system PowerShell. `PATH` is not asked, so that a portable copy is never chosen. */
export function desktopWindowsPwshPath(
  environment: NodeJS.ProcessEnv,
  platform: string,
  exists: Exists = existsSync,
): string | undefined {
  if (platform !== 'win32') return undefined
  // The order is the preference: PowerShell 7 if it is installed, else the Windows PowerShell that
  // comes with the system. With neither present, `find` gives undefined.
  return [
    win32.join(environment.ProgramFiles ?? 'C:\\Program Files', 'PowerShell\\7\\pwsh.exe'),
    win32.join(environment.SystemRoot ?? 'C:\\Windows', 'System32\\WindowsPowerShell\\v1.0\\powershell.exe'),
  ].find((path) => exists(path))
}

export function desktopWindowsPwshConfig(
  config: Config,
  environment: NodeJS.ProcessEnv,
  platform: string,
  exists?: Exists,
): Config {
  // A configured path wins as it is, without a look at whether the file exists.
  if (config.pwshPath) return config
  const pwshPath = desktopWindowsPwshPath(environment, platform, exists)
  return pwshPath ? { ...config, pwshPath } : config
}

export function adaptWindowsAclExecution(
  spec: ShellExecSpec,
  argv: readonly string[],
  host: WindowsAclAdaptation,
): AdaptedWindowsAclExecution {
  // For example, [exe, runner, a, b] becomes [exe, trampoline, runner, a, b]. The trampoline
  // compares that third word with its own resolution of the runner before it imports it.
  const [program, runner, ...runnerArguments] = argv
  const startsRunner = program === host.execPath && runner === host.upstreamRunner
  // All conditions must hold. Any other command passes through with the very same `spec` and
  // `argv`.
  if (host.platform !== 'win32' || !host.shellPlatformHost || !startsRunner) return { spec, argv }
  // The two changes need each other. Without script mode the executable would open the
  // application, and without the trampoline nothing would leave that mode before PowerShell
  // starts. The caller's `spec` is copied, not changed.
  return {
    spec: { ...spec, env: withScriptMode(spec.env ?? {}) },
    argv: [program, host.trampoline, runner, ...runnerArguments],
  }
}

export class DesktopWindowsPwshSandbox extends SandboxPwshExecutor {
  constructor(ctx: Context, config: Config) {
    super(ctx, desktopWindowsPwshConfig(config, process.env, process.platform))
  }

  protected override runArgv(spec: ShellExecSpec, argv: readonly string[]): Promise<ShellRunResult> {
    const adapted = adaptWindowsAclExecution(spec, argv, THIS_HOST)
    return super.runArgv(adapted.spec, adapted.argv)
  }

  /**
   * Both ways of launching are overridden, since a command started here meets the same runner as
   * one sent through `runArgv`.
   */
  protected override startArgv(spec: ShellExecSpec, argv: readonly string[]): ShellProcess {
    const adapted = adaptWindowsAclExecution(spec, argv, THIS_HOST)
    return super.startArgv(adapted.spec, adapted.argv)
  }
}
