// Reads and writes private state files. They are small and most are needed before the first window, so everything
// here is synchronous. Code that can wait writes with `profiles/state/atomic-write.ts`.
import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  readSync,
  type Stats,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { attempt } from '../contracts/attempt.ts'
import { openSync, removeFile, renameSync, unlinkSync } from './patient-files.ts'

export const PRIVATE_FILE_MODE = 0o600
export const EXECUTABLE_FILE_MODE = 0o700
export const PRIVATE_DIRECTORY_MODE = 0o700

export type StateFileFault = 'not-a-file' | 'too-large' | 'wrong-mode' | 'changed' | 'not-utf8'

export interface StateFileRules {
  readonly maxBytes: number
  /** What to do about permissions other than 0600. By default nothing; Windows has none to check. */
  readonly otherMode?: 'refuse' | 'repair'
  /** Counts a file with a second hard link as not a file. */
  readonly singleLink?: boolean
  /** The entry as the caller saw it earlier; the file that is read must still be that one. */
  readonly examined?: Stats
  /** Words a fault as the caller's own error, or returns nothing to have the file count as absent. */
  refuse(fault: StateFileFault): Error | undefined
}

export interface ModeOptions {
  /** Goes on where permissions cannot be changed, for evidence that is worth more than its mode. */
  readonly bestEffortMode?: boolean
}

export interface ReplaceOptions extends ModeOptions {
  readonly mode?: number
  readonly directoryMode?: number
  readonly temporaryName?: string
  /** How long the process may stand still while the system refuses to replace the file. */
  readonly patienceMs?: number | undefined
}

/** The entry at the path itself, never the target of a link; nothing when it is missing. */
export function examine(path: string): Stats | undefined {
  return lstatSync(path, { throwIfNoEntry: false })
}

export function hasMode(stats: Stats, mode: number): boolean {
  return process.platform === 'win32' || (stats.mode & 0o777) === mode
}

/** The file's text, or nothing when it is missing. Failures of the system pass through unchanged. */
export function readStateFile(path: string, rules: StateFileRules): string | undefined {
  const bytes = readStateBytes(path, rules)
  if (!bytes) return undefined
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return refused(rules, 'not-utf8')
  }
}

export function readStateBytes(path: string, rules: StateFileRules): Buffer | undefined {
  const examined = rules.examined ?? examine(path)
  if (!examined) return undefined
  const isFile = (stats: Stats) => stats.isFile() && !(rules.singleLink && stats.nlink > 1)
  if (!isFile(examined)) return refused(rules, 'not-a-file')
  if (examined.size > rules.maxBytes) return refused(rules, 'too-large')
  if (rules.otherMode === 'refuse' && !hasMode(examined, PRIVATE_FILE_MODE))
    return refused(rules, 'wrong-mode')

  // Non-blocking, so that a pipe put there since the examination cannot hang the open.
  const file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  try {
    const opened = fstatSync(file)
    if (!isFile(opened) || opened.dev !== examined.dev || opened.ino !== examined.ino)
      return refused(rules, 'changed')
    const bytes = readAtMost(file, rules.maxBytes + 1)
    if (bytes.length > rules.maxBytes) return refused(rules, 'too-large')
    if (rules.otherMode === 'repair' && !hasMode(opened, PRIVATE_FILE_MODE))
      fchmodSync(file, PRIVATE_FILE_MODE)
    return bytes
  } finally {
    closeSync(file)
  }
}

function refused(rules: StateFileRules, fault: StateFileFault): undefined {
  const error = rules.refuse(fault)
  if (error) throw error
}

function readAtMost(file: number, limit: number): Buffer {
  const chunks: Buffer[] = []
  for (let left = limit; left > 0; ) {
    const chunk = Buffer.allocUnsafe(Math.min(left, 64 * 1024))
    const length = readSync(file, chunk)
    if (length === 0) break
    chunks.push(chunk.subarray(0, length))
    left -= length
  }
  return Buffer.concat(chunks)
}

/** Replaces the file in one step: a reader, or the start after a crash, sees the old content or the new. */
export function replaceFile(
  path: string,
  content: string | Uint8Array,
  {
    mode = PRIVATE_FILE_MODE,
    directoryMode = PRIVATE_DIRECTORY_MODE,
    temporaryName = `.${randomUUID()}.tmp`,
    bestEffortMode = false,
    patienceMs,
  }: ReplaceOptions = {},
): void {
  mkdirSync(dirname(path), { recursive: true, mode: directoryMode })
  const temporary = join(dirname(path), temporaryName)
  try {
    createFile(temporary, content, mode, { bestEffortMode })
    renameSync(temporary, path, patienceMs)
  } catch (cause) {
    // What is refused is often the temporary file, which a scanner reads. Its removal then takes as long.
    if (patienceMs === undefined) attempt(() => unlinkSync(temporary))
    else removeFile(temporary).catch(() => {})
    throw cause
  }
}

/** Creates a file that must not exist yet, with exactly this mode whatever the umask, flushed to disk. */
export function createFile(
  path: string,
  content: string | Uint8Array,
  mode = PRIVATE_FILE_MODE,
  options?: ModeOptions,
): void {
  const file = openSync(path, 'wx', mode)
  try {
    writeFileSync(file, content)
    setMode(file, mode, options)
    fsyncSync(file)
  } catch (cause) {
    // Half a file would pass for a whole one: a lock without its owner, for one, could never be reclaimed.
    attempt(() => unlinkSync(path))
    throw cause
  } finally {
    closeSync(file)
  }
}

/** Makes the folder if needed and narrows it to 0700. A link or a file in its place is refused, untouched. */
export function ensurePrivateDirectory(path: string, refuse: () => Error, options?: ModeOptions): void {
  if (!examine(path)) mkdirSync(path, { recursive: true, mode: PRIVATE_DIRECTORY_MODE })
  const stats = lstatSync(path)
  if (!stats.isDirectory()) throw refuse()
  if (!hasMode(stats, PRIVATE_DIRECTORY_MODE)) setMode(path, PRIVATE_DIRECTORY_MODE, options)
}

/** Of a path or of an open file. */
export function setMode(target: string | number, mode: number, options?: ModeOptions): void {
  try {
    if (typeof target === 'number') fchmodSync(target, mode)
    else chmodSync(target, mode)
  } catch (cause) {
    if (!options?.bestEffortMode) throw cause
  }
}
