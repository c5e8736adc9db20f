/*
 * Puts a test's files on disk and reads back their modes.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'

/** A fresh folder holding the given files, removed when the running test ends. */
export function temporaryFolder(files: Record<string, string | Uint8Array> = {}): string {
  // The system's temporary folder may be a symbolic link; the resolved path matches what programs
  // report.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tovu-test-')))
  // Registered before the files are written, so the folder goes even if writing fails.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }))
  writeFiles(folder, files)
  return folder
}

export function writeFiles(folder: string, files: Record<string, string | Uint8Array>): void {
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
  }
}

export function permissions(path: string): number {
  // Masks off the file type: a regular file's 0o100600 becomes 0o600.
  return statSync(path).mode & 0o777
}
