import { closeSync, constants, fstatSync, ftruncateSync, type Stats, writeSync } from 'node:fs'
import { dirname } from 'node:path'
import { openSync, readFileSync, unlinkSync } from '../../base/patient-files.ts'
import { ensurePrivateDirectory, examine, PRIVATE_FILE_MODE, setMode } from '../../base/state-file.ts'
import {
  type DesktopLifecycleEvent,
  MAX_DESKTOP_LIFECYCLE_EVENT_BYTES,
  MAX_DESKTOP_LIFECYCLE_EVIDENCE_BYTES,
} from './events.ts'

const { O_APPEND, O_CREAT, O_EXCL, O_NOFOLLOW, O_NONBLOCK, O_RDONLY, O_RDWR, O_WRONLY } = constants

/**
 * The evidence of exactly one start. Its first line says whose it is and is checked on every descriptor, so
 * after a user switch the retired start cannot write into the file of its successor.
 */
export class LifecycleEvidenceFile {
  readonly #path: string
  readonly #generationLine: Buffer

  /** Replaces the file of the previous start. */
  constructor(path: string, firstEvent: DesktopLifecycleEvent) {
    this.#path = path
    this.#generationLine = lineOf(firstEvent)

    ensurePrivateDirectory(dirname(path), () => new Error('lifecycle evidence directory is invalid'), {
      bestEffortMode: true,
    })
    const previous = examine(path)
    if (previous) {
      assertOrdinaryFile(previous)
      unlinkSync(path)
    }
    this.#open(O_WRONLY | O_CREAT | O_EXCL, (file) => {
      writeWhole(file, this.#generationLine, null, 'generation write')
      setMode(file, PRIVATE_FILE_MODE, { bestEffortMode: true })
    })
  }

  append(event: DesktopLifecycleEvent): void {
    const line = lineOf(event)
    const events = this.#open(O_RDONLY, (file) => this.#readOwnEvents(file))
    const room = MAX_DESKTOP_LIFECYCLE_EVIDENCE_BYTES - this.#generationLine.length - line.length
    const fits = events.length <= room
    this.#open(fits ? O_RDWR | O_APPEND : O_RDWR, (file) => {
      this.#readOwnEvents(file)
      if (fits) return writeWhole(file, line, null, 'append')
      ftruncateSync(file)
      writeWhole(file, Buffer.concat([this.#generationLine, lastLines(events, room), line]), 0, 'replacement')
    })
  }

  #open<T>(flags: number, use: (file: number) => T): T {
    // Non-blocking, so that a pipe in the file's place cannot hang the start.
    const file = openSync(this.#path, flags | O_NOFOLLOW | O_NONBLOCK, PRIVATE_FILE_MODE)
    try {
      return use(file)
    } finally {
      closeSync(file)
    }
  }

  /** All that follows the first line. */
  #readOwnEvents(file: number): Buffer {
    assertOrdinaryFile(fstatSync(file))
    const content = readFileSync(file)
    if (!content.subarray(0, this.#generationLine.length).equals(this.#generationLine))
      throw new Error('lifecycle evidence belongs to another recorder')
    return content.subarray(this.#generationLine.length)
  }
}

function lineOf(event: DesktopLifecycleEvent): Buffer {
  const line = Buffer.from(`${JSON.stringify(event)}\n`)
  if (line.length > MAX_DESKTOP_LIFECYCLE_EVENT_BYTES) throw new Error('lifecycle event is too large')
  return line
}

/** The whole lines within the last bytes. The first of them may have been cut, so it always goes. */
function lastLines(lines: Buffer, bytes: number): Buffer {
  const cutEnd = lines.indexOf('\n', lines.length - bytes)
  return lines.subarray(cutEnd < 0 ? lines.length : cutEnd + 1)
}

function assertOrdinaryFile(stats: Stats): void {
  if (!stats.isFile() || stats.nlink > 1) throw new Error('lifecycle evidence file is invalid')
}

function writeWhole(file: number, bytes: Buffer, position: number | null, what: string): void {
  if (writeSync(file, bytes, 0, bytes.length, position) < bytes.length)
    throw new Error(`lifecycle evidence ${what} was incomplete`)
}
