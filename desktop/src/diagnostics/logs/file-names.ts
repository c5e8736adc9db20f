/*
 * Builds log folder paths and file names, and reads names back into date, kind and segment by one
 * pattern.
 */
import { join } from 'node:path'

const LOG_FILE_NAME = /^tovu-(\d{4}-\d{2}-\d{2})(\.error)?(?:\.(\d+))?\.log$/

export interface LogFileIdentity {
  readonly date: string
  readonly errorLog: boolean
  readonly segment: number
}

export function desktopLogDirectory(userDataDir: string): string {
  return join(userDataDir, 'logs')
}

export function desktopHostLogDirectory(userDataDir: string): string {
  return join(desktopLogDirectory(userDataDir), 'host')
}

/**
 * Segment 0 carries no number: an error log's segment 2 is `tovu-2026-08-16.error.2.log`, its
 * segment 0 `tovu-2026-08-16.error.log`.
 */
export function logFileName(date: string, errorLog: boolean, segment: number): string {
  return `tovu-${date}${errorLog ? '.error' : ''}${segment === 0 ? '' : `.${segment}`}.log`
}

export function parseLogFileName(name: string): LogFileIdentity | undefined {
  // A name that does not match leaves date undefined, and a missing number reads as segment 0.
  const [, date, errorMark, segment = '0'] = LOG_FILE_NAME.exec(name) ?? []
  return date ? { date, errorLog: errorMark !== undefined, segment: Number(segment) } : undefined
}

/** Nothing else in a log folder is ever read, counted or removed. */
export function isDesktopLogFileName(name: string): boolean {
  return LOG_FILE_NAME.test(name)
}
