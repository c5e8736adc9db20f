// The one way to run a child that must not hang us, flood us or leave descendants behind.
import { type ChildProcess, type SpawnOptions, spawn, spawnSync } from 'node:child_process'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { Deadline } from './timer.ts'

const TASKKILL_TIMEOUT_MS = 5000

export type SpawnChild = (command: string, args: readonly string[], options: SpawnOptions) => ChildProcess

export interface BoundedChildOptions {
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
  readonly timeoutMs: number
  /** For each stream. Exactly this many bytes are still accepted. */
  readonly maxOutputBytes: number
  /** Between the terminate and the kill signal. With 0 the child is killed at once. */
  readonly graceMs: number
  readonly stderr?: 'pipe' | 'ignore'
  readonly signal?: AbortSignal
  readonly spawn?: SpawnChild
  readonly platform?: NodeJS.Platform
}

export type BoundedChildStop =
  | { readonly reason: 'deadline' | 'output' | 'abort' | 'no-pipes' }
  | { readonly reason: 'error'; readonly error: Error }

export interface BoundedChildResult {
  readonly exitCode: number | null
  readonly signal: NodeJS.Signals | null
  readonly stdout: Buffer
  readonly stderr: Buffer
  /** The first reason for which the run was cut short. With one it failed, whatever the exit code. */
  readonly stopped?: BoundedChildStop
}

/** Settles once the child has closed. Rejects only when nothing was started. */
export async function runBoundedChild(
  command: string,
  args: readonly string[],
  options: BoundedChildOptions,
): Promise<BoundedChildResult> {
  const { cwd, env, signal, graceMs, stderr: errorStream = 'pipe', platform = process.platform } = options
  const hasGroup = platform !== 'win32'
  signal?.throwIfAborted()
  const child = (options.spawn ?? spawn)(command, args, {
    cwd,
    env,
    shell: false,
    windowsHide: true,
    // Leads a process group of its own; on Windows the flag would open a console instead.
    detached: hasGroup,
    stdio: ['ignore', 'pipe', errorStream],
  })

  let stopped: BoundedChildStop | undefined
  const [deadline, grace] = [new Deadline(), new Deadline()]
  const endTree = hasGroup ? signalTree : endWindowsTree
  const kill = () => {
    endTree(child, 'SIGKILL')
    // A descendant that left the group would hold the pipes, and so the run, open for good.
    child.stdout?.destroy()
    child.stderr?.destroy()
  }
  const stop = (cause: BoundedChildStop) => {
    if (stopped) return
    stopped = cause
    if (graceMs === 0) return kill()
    endTree(child, 'SIGTERM')
    grace.start(graceMs, kill)
  }
  const abort = () => stop({ reason: 'abort' })
  const overflow = () => stop({ reason: 'output' })

  const stdout = collect(child.stdout, options.maxOutputBytes, overflow)
  const stderr = collect(child.stderr, options.maxOutputBytes, overflow)
  deadline.start(options.timeoutMs, () => stop({ reason: 'deadline' }))
  const closed = Promise.withResolvers<Pick<BoundedChildResult, 'exitCode' | 'signal'>>()
  child.once('close', (exitCode, signal) => closed.resolve({ exitCode, signal }))
  child.on('error', (error) => stop({ reason: 'error', error }))
  signal?.addEventListener('abort', abort)
  if (!child.stdout || (errorStream === 'pipe' && !child.stderr)) stop({ reason: 'no-pipes' })

  const exit = await closed.promise
  deadline.cancel()
  grace.cancel()
  signal?.removeEventListener('abort', abort)
  // Descendants with pipes of their own may have ignored the terminate signal that ended the leader.
  if (stopped && hasGroup) signalGroup(child, 'SIGKILL')
  return { ...exit, stdout: Buffer.concat(stdout), stderr: Buffer.concat(stderr), stopped }
}

/** The list fills as the stream flows. The chunk that passes the cap, and all after it, are dropped. */
function collect(stream: Readable | null, maxBytes: number, overflow: () => void): Buffer[] {
  const chunks: Buffer[] = []
  let total = 0
  stream?.on('data', (chunk: Buffer) => {
    total += chunk.length
    if (total > maxBytes) overflow()
    else chunks.push(chunk)
  })
  return chunks
}

function signalTree(child: ChildProcess, signal: NodeJS.Signals): void {
  if (!signalGroup(child, signal) && child.pid !== undefined) child.kill(signal)
}

function signalGroup(child: ChildProcess, signal: NodeJS.Signals): boolean {
  if (child.pid === undefined) return false
  try {
    return process.kill(-child.pid, signal)
  } catch {
    return false
  }
}

/** Windows has no groups and finds descendants through their parents, so the child must not go first. */
function endWindowsTree(child: ChildProcess): void {
  // The id of a child that has exited may be another program's by now.
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return
  const taskkill = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe')
  const options = { stdio: 'ignore', windowsHide: true, timeout: TASKKILL_TIMEOUT_MS } as const
  spawnSync(taskkill, ['/pid', String(child.pid), '/t', '/f'], options)
  child.kill()
}
