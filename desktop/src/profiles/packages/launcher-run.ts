// A package-manager run of the launcher, made while no Host exists.
import { type BoundedChildStop, runBoundedChild, type SpawnChild } from '../../base/bounded-child.ts'
import { TERMINATION_GRACE_MS } from './invocation.ts'

export interface RunLimits {
  readonly timeoutMs: number
  /** For each output stream. */
  readonly maxOutputBytes: number
}

export interface RunControls extends Partial<RunLimits> {
  readonly signal?: AbortSignal
}

interface Run extends RunLimits {
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
  readonly signal?: AbortSignal
  readonly spawn?: SpawnChild
}

export interface RunOutput {
  readonly exitCode: number | string | null
  readonly signal: NodeJS.Signals | null
  readonly stdout: string
  readonly stderr: string
}

interface RunOutcome {
  readonly output: RunOutput & { readonly exitCode: number | null }
  readonly stopped?: BoundedChildStop
}

export function runLimits({ timeoutMs = 120_000, maxOutputBytes = 256 * 1024 }: RunControls): RunLimits {
  return { timeoutMs, maxOutputBytes }
}

export function isPositive(limit: number): boolean {
  return Number.isFinite(limit) && limit > 0
}

export async function runPackageManager(
  executable: string,
  args: readonly string[],
  run: Run,
): Promise<RunOutcome> {
  const { exitCode, signal, stdout, stderr, stopped } = await runBoundedChild(executable, args, {
    ...run,
    graceMs: TERMINATION_GRACE_MS,
  })
  return { output: { exitCode, signal, stdout: stdout.toString(), stderr: stderr.toString() }, stopped }
}

export function unsuccessfulExit({ exitCode, signal }: RunOutput): string {
  return `exited unsuccessfully (code=${exitCode}, signal=${signal})`
}

/**
 * What the package manager itself says of a failure. It writes its errors to standard output, below its progress,
 * after a name or, when a request took too long, a number.
 */
export function reportedError({ stdout, stderr }: RunOutput): string {
  return (/^\[(?:E[A-Z_]+|\d+)\][\s\S]*/m.exec(stdout)?.[0] ?? stderr).trim()
}

/** For the Recovery Assistant and the log. The caller masks it. */
export function failureReport(
  heading: readonly string[],
  output: RunOutput,
  maxCharacters = Infinity,
): string {
  const streams = (['stderr', 'stdout'] as const).flatMap((label) => {
    const text = output[label].trim()
    const shown = text.length > maxCharacters ? `${text.slice(0, maxCharacters)}\n… ${label} truncated` : text
    return text ? `${label}:\n${shown}` : []
  })
  const status = [`Exit status: ${output.exitCode}`, `Signal: ${output.signal ?? 'none'}`]
  return [...heading, ...status, ...streams].join('\n\n')
}
