// A session recorded under a preset that is no longer offered can be neither resumed nor switched, so its
// header is rewritten. This must run before the framework opens any log: each has only one writer.
import { closeSync, type Dirent, lstatSync, readdirSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { constants, zstdCompressSync, zstdDecompressSync } from 'node:zlib'
import { parseSessionFormatLogFilename } from '@tarnel-ai/tovu-session-format'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { openSync, readFileSync, renameSync } from '../../base/patient-files.ts'
import { removeTree } from '../../base/remove-tree.ts'
import { createFile } from '../../base/state-file.ts'
import { attempt, attemptJson } from '../../contracts/attempt.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { isOneOf, isRecord } from '../../contracts/records.ts'
import { firstFrameEnd, frameEnd } from './zstd-frames.ts'

export const MIGRATION_TARGET_PRESET = 'standard'
export const RETIRED_PRESETS = ['minimal', 'ptc', 'korvel'] as const

const LOG_SUFFIX = '.zstd'

/** Holds any usual header, which is the log's first frame. */
const START_BYTES = 16 * 1024

export interface SessionPresetMigrationResult {
  readonly scanned: number
  readonly migrated: number
}

export interface SessionPresetMigrationLogger {
  info(message: string): void
  warn(message: string): void
}

/** Never fails: a log that cannot be migrated must not keep the application from starting. */
export async function migrateRetiredSessionPresets(
  sessionsRoot: string,
  logger: SessionPresetMigrationLogger,
): Promise<SessionPresetMigrationResult> {
  const logs = entries(sessionsRoot, isFolder)
    .flatMap((project) => entries(project, isFolder))
    .flatMap((session) => entries(session, isLog))
  let migrated = 0
  for (const path of logs) {
    try {
      // The whole history of an account may be gigabytes, and the user is waiting for this start.
      const content = mayNameRetiredPreset(readStart(path)) && withTargetPreset(readFileSync(path))
      if (!content) continue
      replaceLog(path, content)
      migrated++
    } catch (cause) {
      logger.warn(
        `${DESKTOP_PACKAGE_NAME}: session preset migration skipped "${path}": ${errorMessage(cause)}`,
      )
    }
  }
  if (migrated > 0) {
    logger.info(
      `${DESKTOP_PACKAGE_NAME}: migrated ${migrated} of ${logs.length} session logs to preset "${MIGRATION_TARGET_PRESET}"`,
    )
  }
  return { scanned: logs.length, migrated }
}

function entries(folder: string, wanted: (entry: Dirent) => boolean): string[] {
  const listed = attempt(() => readdirSync(folder, { withFileTypes: true })) ?? []
  return listed.filter(wanted).map((entry) => join(folder, entry.name))
}

function isFolder(entry: Dirent): boolean {
  return entry.isDirectory()
}

function isLog(entry: Dirent): boolean {
  if (!entry.isFile() || !entry.name.endsWith(LOG_SUFFIX)) return false
  return parseSessionFormatLogFilename(entry.name.slice(0, -LOG_SUFFIX.length)) !== undefined
}

function readStart(path: string): Buffer {
  const file = openSync(path, 'r')
  try {
    const start = Buffer.alloc(START_BYTES)
    return start.subarray(0, readSync(file, start))
  } finally {
    closeSync(file)
  }
}

function mayNameRetiredPreset(logStart: Buffer): boolean {
  const headerEnd = frameEnd(logStart, 0)
  if (headerEnd === undefined) return false
  return headerEnd > logStart.length || isOneOf(RETIRED_PRESETS, presetOf(decode(logStart, headerEnd)))
}

/** The log with a new first frame and its event frames byte for byte; nothing when it stays as it is. */
function withTargetPreset(log: Buffer): Buffer | undefined {
  const headerEnd = firstFrameEnd(log)
  if (headerEnd === undefined) return undefined
  const line = decode(log, headerEnd).replace(/\n$/, '')
  // Events that share the header's frame are not ours to re-encode.
  if (line.includes('\n')) return undefined
  const preset = presetOf(line)
  if (!isOneOf(RETIRED_PRESETS, preset)) return undefined
  const header = line.replace(`"agentPreset":"${preset}"`, `"agentPreset":"${MIGRATION_TARGET_PRESET}"`)
  if (header === line) return undefined
  const frame = zstdCompressSync(Buffer.from(`${header}\n`, 'latin1'), {
    params: { [constants.ZSTD_c_checksumFlag]: 1 },
  })
  return Buffer.concat([frame, log.subarray(headerEnd)])
}

/** One character for each byte, so that all but the preset comes back exactly as it was. */
function decode(log: Buffer, headerEnd: number): string {
  return zstdDecompressSync(log.subarray(0, headerEnd)).toString('latin1')
}

function presetOf(line: string): unknown {
  const header = attemptJson(line)
  return isRecord(header) && header.type === 'session' ? header.agentPreset : undefined
}

function replaceLog(path: string, content: Buffer): void {
  // A fixed name, so that what a failed run left does not pile up. It is never written through.
  const temporary = `${path}.preset-migration`
  removeTree(temporary)
  createFile(temporary, content, lstatSync(path).mode & 0o777)
  renameSync(temporary, path)
}
