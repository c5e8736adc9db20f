// A marker exists while the application runs and an orderly exit removes it, so a start that finds one knows
// that the run before it crashed, was killed or lost power.
import { randomUUID } from 'node:crypto'
import { basename, dirname, join } from 'node:path'
import { unlinkSync } from '../../base/patient-files.ts'
import { ensurePrivateDirectory, readStateBytes, replaceFile } from '../../base/state-file.ts'
import { attemptJson } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'

/** The marker's path below the data folder, and its name in a diagnostic archive. */
export const DESKTOP_ACTIVE_RUN_ENTRY = 'crash-evidence/active-run.json'

export interface DesktopRunRecord {
  readonly startedAt: string
  readonly pid: number
  readonly version: string
}

export interface UnreadableDesktopRun {
  readonly unreadable: true
}

export interface DesktopRun {
  readonly previousRun: DesktopRunRecord | UnreadableDesktopRun | undefined
  /** Removes the marker if it is still this run's. After a failure it may be called again. */
  markClean(): void
}

interface StoredMarker {
  readonly run: DesktopRunRecord | UnreadableDesktopRun
  readonly ownerId?: unknown
}

export function desktopActiveRunPath(userDataDir: string): string {
  return join(userDataDir, DESKTOP_ACTIVE_RUN_ENTRY)
}

/** The run that the marker names. It may have crashed since. */
export function readDesktopActiveRun(path: string): DesktopRunRecord | undefined {
  const run = readMarker(path)?.run
  return run && 'pid' in run ? run : undefined
}

export function beginDesktopRun(path: string, { startedAt, pid, version }: DesktopRunRecord): DesktopRun {
  const previousRun = readMarker(path)?.run
  const ownerId = randomUUID()
  ensurePrivateDirectory(dirname(path), () => desktopError('active run directory is invalid'), {
    bestEffortMode: true,
  })
  replaceFile(path, `${JSON.stringify({ startedAt, pid, version, ownerId })}\n`, {
    temporaryName: `.${basename(path)}.${process.pid}.${randomUUID()}.tmp`,
    bestEffortMode: true,
  })

  let clean = false
  return {
    previousRun,
    markClean() {
      if (!clean && readMarker(path)?.ownerId === ownerId) unlinkSync(path)
      clean = true
    },
  }
}

function readMarker(path: string): StoredMarker | undefined {
  const bytes = readStateBytes(path, {
    maxBytes: Number.POSITIVE_INFINITY,
    singleLink: true,
    refuse: () => desktopError('active run marker is invalid'),
  })
  return bytes && (parseMarker(bytes.toString()) ?? { run: { unreadable: true } })
}

function parseMarker(text: string): StoredMarker | undefined {
  const value = attemptJson(text)
  if (!isRecord(value)) return undefined
  const { startedAt, pid, version, ownerId } = value
  if (typeof startedAt !== 'string' || typeof pid !== 'number' || typeof version !== 'string')
    return undefined
  return { run: { startedAt, pid, version }, ownerId }
}
