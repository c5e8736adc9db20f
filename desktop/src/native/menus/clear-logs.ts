import { lstat, readdir, truncate } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode } from '../../contracts/errors.ts'
import { isOneOf } from '../../contracts/records.ts'
import { parseLogFileName } from '../../diagnostics/logs/file-names.ts'
import { localDateSuffix } from '../../diagnostics/logs/local-time.ts'

export interface ClearTodayLogsResult {
  readonly fileCount: number
  readonly totalBytes: number
}

/** Empties the files in place, so that the running loggers go on appending under the same names. */
export async function clearTodayLogFiles(
  logDirectory: string,
  today = localDateSuffix(new Date()),
): Promise<ClearTodayLogsResult> {
  let fileCount = 0
  let totalBytes = 0
  for (const path of await logFilesOf(logDirectory, today)) {
    const size = await empty(path)
    if (size > 0) fileCount += 1
    totalBytes += size
  }
  return { fileCount, totalBytes }
}

async function logFilesOf(directory: string, date: string): Promise<string[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch((cause: unknown) => {
    if (errorCode(cause) === 'ENOENT') return []
    throw cause
  })
  const paths: string[] = []
  for (const entry of entries) {
    const path = join(directory, entry.name)
    if (entry.isDirectory()) paths.push(...(await logFilesOf(path, date)))
    else if (parseLogFileName(entry.name)?.date === date) paths.push(path)
  }
  return paths
}

/** Returns the bytes removed. A link is left alone, and a file that rotation has taken away counts as empty. */
async function empty(path: string): Promise<number> {
  try {
    const stats = await lstat(path)
    if (!stats.isFile() || stats.size === 0) return 0
    await truncate(path)
    return stats.size
  } catch (cause) {
    if (isOneOf(['ENOENT', 'ENOTDIR', 'EISDIR'], errorCode(cause))) return 0
    throw cause
  }
}
