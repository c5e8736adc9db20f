// A session recorded under a preset that is no longer offered can be neither resumed nor switched, so its
// header is rewritten. This must run before the framework opens any log: each has only one writer.
import { closeSync, type Dirent, lstatSync, readdirSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { constants, zstdCompressSync, zstdDecompressSync } from 'node:zlib'
import { parseSessionFormatLogFilename } from '@tarnel-ai/tovu-session-format'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { openSync, readFileSync, renameSync } from '../../base/patient-files.ts'
import { removeTree } from '../../base/remove-tree.ts'
import { createFile, readStateFile } from '../../base/state-file.ts'
import { attempt, attemptJson } from '../../contracts/attempt.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { isOneOf, isRecord } from '../../contracts/records.ts'
import { firstFrameEnd, frameEnd } from './zstd-frames.ts'

export const MIGRATION_TARGET_PRESET = 'standard'
export const RETIRED_PRESETS = ['minimal', 'ptc', 'korvel'] as const

const LOG_SUFFIX = '.zstd'

/** The Host has two minutes to boot. On a disk that was just switched on, a long history alone can take them. */
const LONGEST_SCAN_MS = 20_000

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

/**
 * Never fails: a log that cannot be migrated must not keep the application from starting. A scan that runs out of
 * time remembers its place beside the sessions, for the next start to go on from.
 */
export async function migrateRetiredSessionPresets(
  sessionsRoot: string,
  logger: SessionPresetMigrationLogger,
  now: () => number = () => performance.now(),
): Promise<SessionPresetMigrationResult> {
  const end = now() + LONGEST_SCAN_MS
  const placePath = `${sessionsRoot}.preset-migration`
  let scanned = 0
  let migrated = 0
  let stoppedAfter: string | undefined
  for (const { place, logs } of historyAfter(readPlace(placePath), sessionsRoot)) {
    for (const path of logs) if (migrateLog(path, logger)) migrated++
    scanned += logs.length
    if (now() >= end) {
      stoppedAfter = place
      break
    }
  }
  attempt(() => rememberPlace(placePath, stoppedAfter))
  if (migrated > 0) {
    logger.info(
      `${DESKTOP_PACKAGE_NAME}: migrated ${migrated} of ${scanned} session logs to preset "${MIGRATION_TARGET_PRESET}"`,
    )
  }
  if (stoppedAfter) {
    logger.info(
      `${DESKTOP_PACKAGE_NAME}: session preset migration ran out of time after "${stoppedAfter}"; the next start goes on`,
    )
  }
  return { scanned, migrated }
}

/**
 * The logs of each session after a place, which is `project/session`, or `project` once all of its sessions are
 * done. Everything is listed only when its turn comes, since on a slow disk that alone can take minutes.
 */
function* historyAfter(
  lastPlace: string,
  sessionsRoot: string,
): Generator<{ readonly place: string; readonly logs: readonly string[] }> {
  const [lastProject = '', lastSession = ''] = lastPlace.split('/')
  for (const project of entries(sessionsRoot, isFolder)) {
    const isPartlyDone = project === lastProject && lastSession !== ''
    if (project <= lastProject && !isPartlyDone) continue
    const projectPath = join(sessionsRoot, project)
    for (const session of entries(projectPath, isFolder)) {
      if (isPartlyDone && session <= lastSession) continue
      const sessionPath = join(projectPath, session)
      const logs = entries(sessionPath, isLog).map((name) => join(sessionPath, name))
      yield { place: `${project}/${session}`, logs }
    }
    yield { place: project, logs: [] }
  }
}

function readPlace(path: string): string {
  return attempt(() => readStateFile(path, { maxBytes: 4096, refuse: () => undefined })) ?? ''
}

function rememberPlace(path: string, place: string | undefined): void {
  removeTree(path)
  if (place) createFile(path, place)
}

/** Whether the log named a retired preset and has been rewritten. */
function migrateLog(path: string, logger: SessionPresetMigrationLogger): boolean {
  try {
    // The whole history of an account may be gigabytes, and the user is waiting for this start.
    const content = mayNameRetiredPreset(readStart(path)) && withTargetPreset(readFileSync(path))
    if (!content) return false
    replaceLog(path, content)
    return true
  } catch (cause) {
    logger.warn(`${DESKTOP_PACKAGE_NAME}: session preset migration skipped "${path}": ${errorMessage(cause)}`)
    return false
  }
}

/** Sorted, so that a place means the same at the next start. */
function entries(folder: string, wanted: (entry: Dirent) => boolean): string[] {
  const listed = attempt(() => readdirSync(folder, { withFileTypes: true })) ?? []
  return listed
    .filter(wanted)
    .map((entry) => entry.name)
    .sort()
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
