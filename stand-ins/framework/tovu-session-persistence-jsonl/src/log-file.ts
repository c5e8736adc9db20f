import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { constants, zstdCompressSync, zstdDecompressSync } from 'node:zlib'
import { SESSION_VERSION, type SessionEvent, type SessionHeader } from '@tarnel-ai/tovu-session'
import { parseSessionFormatLogFilename } from '@tarnel-ai/tovu-session-format'

export const ZSTD_SUFFIX = '.zstd'

export interface SessionLog {
  readonly header: SessionHeader
  readonly events: readonly SessionEvent[]
}

/** One line of a log. In a compressed log it is a frame of its own, so that lines can be appended. */
export function encodeLine(path: string, record: SessionHeader | SessionEvent): Buffer {
  const line = Buffer.from(`${JSON.stringify(record)}\n`)
  return path.endsWith(ZSTD_SUFFIX)
    ? zstdCompressSync(line, { params: { [constants.ZSTD_c_checksumFlag]: 1 } })
    : line
}

/** Reads the newest log of a session's folder, brought up to the current format. */
export async function readLog(folder: string): Promise<SessionLog> {
  const versionOf = (name: string) => parseSessionFormatLogFilename(name.replace(/\.zstd$/, '')) ?? -1
  const [name] = (await readdir(folder)).sort((a, b) => versionOf(b) - versionOf(a))
  if (name === undefined || versionOf(name) < 0) throw new Error(`${folder} holds no session log`)
  const bytes = await readFile(join(folder, name))
  const text = name.endsWith(ZSTD_SUFFIX) ? decompress(bytes) : bytes.toString()
  // What follows the last line feed is a line that a crash cut short.
  const lines = text.split('\n').slice(0, -1)
  const [header, ...events] = lines.map((line) => JSON.parse(line))
  if (header?.type !== 'session' || header.version > SESSION_VERSION) {
    throw new Error(`${join(folder, name)} has no header of a known format`)
  }
  return { header: migrate(header), events }
}

function migrate(header: SessionHeader): SessionHeader {
  if (header.version === SESSION_VERSION) return header
  return { ...header, version: SESSION_VERSION, ...(header.agentPreset === 'code' && { agentPreset: 'ptc' }) }
}

/** Some versions of Node stop after one frame. `info`, which the types do not know, tells how far it got. */
function decompress(bytes: Buffer): string {
  const frames: Buffer[] = []
  for (let at = 0; at < bytes.length; ) {
    const options = { info: true, finishFlush: constants.ZSTD_e_flush }
    const frame: { buffer: Buffer; engine: { bytesWritten: number } } = Reflect.apply(
      zstdDecompressSync,
      undefined,
      [bytes.subarray(at), options],
    )
    frames.push(frame.buffer)
    at += frame.engine.bytesWritten || bytes.length
  }
  return Buffer.concat(frames).toString()
}
