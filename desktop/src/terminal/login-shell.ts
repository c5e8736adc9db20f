/*
 * Starts the user's shell once to learn which variables its start-up files export. The shell is
 * told to print a random marker, its environment and a second marker, and the parser takes only
 * what lies between the two. The run is bounded in time and output, and a stopped run, a missing
 * marker or a malformed record becomes an error, so callers get a whole environment or none.
 */
import { randomBytes } from 'node:crypto'
import { basename, isAbsolute } from 'node:path'
import { type BoundedChildStop, runBoundedChild } from '../base/bounded-child.ts'

/** Every packaged start waits for the shell. */
export const CAPTURE_TIMEOUT_MS = 2000
const MAX_CAPTURE_BYTES = 1024 * 1024

// Interactive as well as login, because most people export their tools from the interactive file.
const SHELL_ARGUMENTS = new Map([
  ['bash', ['-ilc']],
  ['zsh', ['-ilc']],
  ['fish', ['--login', '--interactive', '--command']],
])

/**
 * Only the file name counts, in any letter case: `/opt/bin/ZSH` is taken as zsh, while `/bin/sh`
 * gives undefined.
 */
const shellArguments = (shell: string) => SHELL_ARGUMENTS.get(basename(shell).toLowerCase())
const captureError = (complaint: string) => new Error(`desktop shell environment ${complaint}`)

/**
 * The same two conditions that the capture throws on, for callers that want to ask first.
 */
export function isSupportedShell(shell: string): boolean {
  return isAbsolute(shell) && shellArguments(shell) !== undefined
}

/** Lets the shell read its start-up files, and returns what it then exports. */
export async function captureLoginShellEnvironment(
  shell: string,
  home: string,
  environment: NodeJS.ProcessEnv,
  timeoutMs = CAPTURE_TIMEOUT_MS,
): Promise<Record<string, string>> {
  if (!isAbsolute(shell)) throw captureError('requires an absolute shell path')
  const args = shellArguments(shell)
  if (!args) throw captureError('does not support this shell')

  // Start-up files may print anything, but cannot guess these.
  const nonce = randomBytes(16).toString('hex')
  const [start, end] = [`tovu-shell-env-start-${nonce}`, `tovu-shell-env-end-${nonce}`]
  // The shell receives `\0` as two characters, which `printf` turns into a NUL. The full paths
  // matter because start-up files may have changed `PATH`.
  const print = (marker: string) => `/usr/bin/printf '%s\\0' '${marker}'`
  const command = [print(start), '/usr/bin/env -0', print(end)].join('; ')

  const { stdout, stopped } = await runBoundedChild(shell, [...args, command], {
    cwd: home,
    env: environment,
    timeoutMs,
    maxOutputBytes: MAX_CAPTURE_BYTES,
    // An interactive shell ignores the terminate signal.
    graceMs: 0,
    stderr: 'ignore',
  })
  // Comes before the parsing, as the output of a stopped run may be cut off.
  if (stopped) throw stopError(stopped, timeoutMs)
  return parseShellEnvironment(stdout, start, end)
}

function stopError(stop: BoundedChildStop, timeoutMs: number): Error {
  if (stop.reason === 'error') return stop.error
  if (stop.reason === 'output') return captureError(`exceeded ${MAX_CAPTURE_BYTES} bytes`)
  if (stop.reason === 'no-pipes') return captureError('has no capture stream')
  return captureError(`timed out after ${timeoutMs}ms`)
}

export function parseShellEnvironment(
  payload: Buffer,
  startMarker: string,
  endMarker: string,
): Record<string, string> {
  const text = payload.toString('utf8')
  const marked = text.indexOf(`${startMarker}\0`)
  if (marked < 0) throw captureError('did not emit its start marker')
  const start = marked + startMarker.length + 1
  // Searching from `start` ignores an end marker that was printed too early.
  const end = text.indexOf(`${endMarker}\0`, start)
  if (end < 0) throw captureError('did not emit its end marker')
  // Splitting `A=1\0` leaves an empty string after the NUL, which the filter drops. Of two records
  // with one name, the later wins.
  return Object.fromEntries(text.slice(start, end).split('\0').filter(Boolean).map(parseRecord))
}

function parseRecord(record: string): [name: string, value: string] {
  const separator = record.indexOf('=')
  // Covers both a record without `=` (-1) and one without a name (0).
  if (separator < 1) throw captureError('emitted an invalid record')
  return [record.slice(0, separator), record.slice(separator + 1)]
}
