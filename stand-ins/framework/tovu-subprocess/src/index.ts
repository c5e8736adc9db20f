import type { Readable } from 'node:stream'
import type {} from '@tarnel-ai/korvel'

declare module '@tarnel-ai/korvel' {
  interface Services {
    subprocess: Subprocess
  }
}

export const TOVU_ENV_PREFIX = 'TOVU_'
export const SENSITIVE_ENV_PATTERN =
  /(^|_)(API_?KEY|ACCESS_KEY|KEY|TOKEN|SECRET|PASSWORD|PASSWD|CREDENTIALS?)(_|$)/i

/** This process's environment without secrets and without the framework's own variables. */
export function scrubbedParentEnv(): Record<string, string> {
  const isPrivate = (name: string) =>
    SENSITIVE_ENV_PATTERN.test(name) || name.toUpperCase().startsWith(TOVU_ENV_PREFIX)
  return Object.fromEntries(
    Object.entries(process.env).flatMap(([name, value]) =>
      value === undefined || isPrivate(name) ? [] : [[name, value]],
    ),
  )
}

export interface SubprocessSpawnSpec {
  /** The program, then its arguments. No shell reads them. */
  readonly argv: readonly string[]
  readonly cwd?: string
  /** Laid over `scrubbedParentEnv()`. */
  readonly env?: Readonly<Record<string, string | undefined>>
  readonly stdio: {
    readonly stdin: 'ignore'
    readonly stdout: 'pipe' | 'ignore'
    readonly stderr: 'pipe' | 'ignore'
  }
  /** How long a terminated tree may take before it is killed. */
  readonly graceMs: number
  readonly signal?: AbortSignal
}

export interface SubprocessOutcome {
  readonly exitCode: number | null
  readonly signal: NodeJS.Signals | null
}

export interface SubprocessHandle {
  readonly stdout: Readable | undefined
  readonly stderr: Readable | undefined
  /** The end of the child itself. Rejects when it could not be started. */
  readonly done: Promise<SubprocessOutcome>
  /** Ends the child and its descendants. */
  terminate(): void
  /** Resolves when the child and its descendants are gone. */
  waitForExit(): Promise<void>
}

export interface Subprocess {
  spawn(spec: SubprocessSpawnSpec): SubprocessHandle
}
