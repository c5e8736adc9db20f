import type {} from '@tarnel-ai/korvel'
import type { SubprocessHandle, SubprocessOutcome } from '@tarnel-ai/tovu-subprocess'

declare module '@tarnel-ai/korvel' {
  interface Services {
    shell: ShellExecutor
  }
}

export interface ShellExecSpec {
  readonly command: string
  readonly cwd?: string
  readonly env?: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
}

export interface ShellRunResult extends SubprocessOutcome {
  readonly stdout: string
  readonly stderr: string
}

export type ShellProcess = SubprocessHandle

export interface ShellExecutor {
  run(spec: ShellExecSpec): Promise<ShellRunResult>
  start(spec: ShellExecSpec): ShellProcess
}
