/*
 * Runs a shell command by starting PowerShell as a child process through the `subprocess` service.
 * Both entry points turn the spec into an argument vector and then share one spawn: `run` collects
 * the whole output and resolves once the child is done, while `start` hands back the live process.
 * The vector is built in an overridable method, so a subclass can change what is executed without
 * touching how it is spawned or read.
 */
import { text } from 'node:stream/consumers'
import { type Context, Service } from '@tarnel-ai/korvel'
import type { ShellExecSpec, ShellExecutor, ShellProcess, ShellRunResult } from '@tarnel-ai/tovu-shell'
import v, { type Infer } from '@tarnel-ai/vettle'

export const Config = v.object({ pwshPath: v.string().optional(), cwd: v.string().optional() })
export type Config = Infer<typeof Config>

export class PwshLocalExecutor extends Service implements ShellExecutor {
  static readonly inject = ['subprocess']
  static readonly Config = Config
  readonly config: Config

  constructor(ctx: Context, config: Config) {
    super(ctx, 'shell')
    this.config = config
  }

  run(spec: ShellExecSpec): Promise<ShellRunResult> {
    return this.runArgv(spec, this.argvOf(spec))
  }

  start(spec: ShellExecSpec): ShellProcess {
    return this.startArgv(spec, this.argvOf(spec))
  }

  protected argvOf(spec: ShellExecSpec): readonly string[] {
    // `||` instead of `??` means that an empty `pwshPath` also falls back to `pwsh`.
    return [
      this.config.pwshPath || 'pwsh',
      '-NoLogo',
      '-NoProfile',
      '-NonInteractive',
      '-Command',
      spec.command,
    ]
  }

  protected async runArgv(spec: ShellExecSpec, argv: readonly string[]): Promise<ShellRunResult> {
    const child = this.#spawn(spec, argv)
    // Both pipes are drained while waiting for the end, since a child that fills an unread pipe
    // would block and never finish. An undefined stream yields an empty string through the
    // defaults.
    const [outcome, stdout = '', stderr = ''] = await Promise.all([
      child.done,
      child.stdout && text(child.stdout),
      child.stderr && text(child.stderr),
    ])
    return { ...outcome, stdout, stderr }
  }

  protected startArgv(spec: ShellExecSpec, argv: readonly string[]): ShellProcess {
    return this.#spawn(spec, argv)
  }

  #spawn({ cwd = this.config.cwd, env, signal }: ShellExecSpec, argv: readonly string[]): ShellProcess {
    const stdio = { stdin: 'ignore', stdout: 'pipe', stderr: 'pipe' } as const
    return this.ctx.subprocess.spawn({ argv, cwd, env, signal, stdio, graceMs: 3000 })
  }
}

export default PwshLocalExecutor
