// biome-ignore lint/style/noRestrictedImports: a log that cannot be removed at once stays for a later run
import { appendFileSync, lstatSync, mkdirSync, readdirSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { maskSecrets } from '../../base/mask-secrets.ts'
import { examine } from '../../base/state-file.ts'
import { succeeds } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import type { LogType } from '../../contracts/logging.ts'
import { type LogFileIdentity, logFileName, parseLogFileName } from './file-names.ts'
import { isErrorType } from './levels.ts'
import { localDateSuffix } from './local-time.ts'

const MIB = 1024 * 1024
const DAY_MS = 86_400_000

export interface LogFileSinkOptions {
  readonly maxFileBytes: number
  readonly maxDirectoryBytes: number
}

export const DESKTOP_LOG_LIMITS: LogFileSinkOptions = { maxFileBytes: 10 * MIB, maxDirectoryBytes: 200 * MIB }

/** The file that one of the two logs is being written to, and how full it is. */
interface Segment extends LogFileIdentity {
  readonly bytes: number
}

interface LogFile extends Segment {
  readonly path: string
  readonly modifiedMs: number
}

/**
 * Owns one log folder: a full log and an error log per local day, in numbered segments, under a total size.
 * Nothing is buffered and no file stays open, so a line that was written survives a crash.
 */
export class LogFileSink {
  readonly #directory: string
  readonly #limits: LogFileSinkOptions
  /** Tracked, so that an ordinary line never lists the folder. */
  #directoryBytes: number
  #today: { full: Segment; error: Segment } | undefined

  constructor(directory: string, limits: LogFileSinkOptions) {
    if (limits.maxFileBytes < 2 || limits.maxDirectoryBytes < 1)
      throw desktopError('log size limits must be positive')
    if (!examine(directory)) mkdirSync(directory, { recursive: true })
    const stats = lstatSync(directory)
    if (stats.isSymbolicLink()) throw desktopError('refusing linked log directory')
    if (!stats.isDirectory()) throw desktopError('log path is not a directory')
    this.#directory = directory
    this.#limits = limits
    this.#directoryBytes = totalBytes(this.#files())
  }

  write(type: LogType, line: string): void {
    this.#record(maskSecrets(line), isErrorType(type))
  }

  /** The one line that is not masked. It never goes to the error log. */
  writeHeader(line: string): void {
    this.#record(line, false)
  }

  purgeOlderThan(days: number): void {
    const cutoff = Date.now() - days * DAY_MS
    this.#removeWhere((file) => file.modifiedMs < cutoff)
  }

  enforceDirectoryCap(): void {
    const oldestFirst = this.#files().sort((a, b) => a.modifiedMs - b.modifiedMs || a.segment - b.segment)
    this.#directoryBytes = totalBytes(oldestFirst)
    for (const file of oldestFirst) {
      if (this.#directoryBytes <= this.#limits.maxDirectoryBytes) break
      if (!tryRemove(file)) continue
      this.#directoryBytes -= file.bytes
      // That may have been the current segment.
      this.#today = undefined
    }
  }

  clear(): void {
    this.#removeWhere(() => true)
    this.close()
  }

  /** A later line finds its place on disk again. */
  close(): void {
    this.#today = undefined
  }

  #record(text: string, alsoToErrorLog: boolean): void {
    const date = localDateSuffix(new Date())
    if (this.#today?.full.date !== date) {
      const files = this.#files()
      this.#today = { full: lastSegment(files, date, false), error: lastSegment(files, date, true) }
    }
    const record = Buffer.from(`${cutToBytes(text, this.#limits.maxFileBytes - 1)}\n`)
    this.#today.full = this.#append(this.#today.full, record)
    if (alsoToErrorLog) this.#today.error = this.#append(this.#today.error, record)
    if (this.#directoryBytes > this.#limits.maxDirectoryBytes) this.enforceDirectoryCap()
  }

  #append(current: Segment, record: Buffer): Segment {
    let target = current.bytes + record.length > this.#limits.maxFileBytes ? nextSegment(current) : current
    while (examine(this.#pathOf(target))?.isFile() === false) target = nextSegment(target)
    appendFileSync(this.#pathOf(target), record)
    this.#directoryBytes += record.length
    return { ...target, bytes: target.bytes + record.length }
  }

  #pathOf({ date, errorLog, segment }: Segment): string {
    return join(this.#directory, logFileName(date, errorLog, segment))
  }

  #removeWhere(condition: (file: LogFile) => boolean): void {
    for (const file of this.#files().filter(condition)) tryRemove(file)
    this.#directoryBytes = totalBytes(this.#files())
  }

  #files(): LogFile[] {
    return readdirSync(this.#directory).flatMap((name) => {
      const path = join(this.#directory, name)
      const identity = parseLogFileName(name)
      const stats = identity && examine(path)
      if (!identity || !stats?.isFile()) return []
      return { ...identity, path, bytes: stats.size, modifiedMs: stats.mtimeMs }
    })
  }
}

/** Where an earlier process left off on that day. */
function lastSegment(files: readonly LogFile[], date: string, errorLog: boolean): Segment {
  const segments = files.filter((file) => file.date === date && file.errorLog === errorLog)
  const [last] = segments.sort((a, b) => b.segment - a.segment)
  return { date, errorLog, segment: last?.segment ?? 0, bytes: last?.bytes ?? 0 }
}

function nextSegment(current: Segment): Segment {
  return { ...current, segment: current.segment + 1, bytes: 0 }
}

function totalBytes(files: readonly LogFile[]): number {
  return files.reduce((sum, file) => sum + file.bytes, 0)
}

/** Never splits a character. */
function cutToBytes(text: string, limit: number): string {
  if (Buffer.byteLength(text) <= limit) return text
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(limit)).read)
}

/** On Windows a viewer may hold the file open; it then stays for a later run. */
function tryRemove(file: LogFile): boolean {
  return succeeds(() => unlinkSync(file.path))
}
