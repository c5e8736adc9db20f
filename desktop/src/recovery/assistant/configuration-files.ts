import { execFile } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { createFile, PRIVATE_DIRECTORY_MODE } from '../../base/state-file.ts'
import { errorCode } from '../../contracts/errors.ts'

/** Opens the path with its default application. Completes with an error text, which is empty on success. */
type OpenPath = (path: string) => Promise<string>

export async function openConfigurationFile(path: string, openPath: OpenPath): Promise<void> {
  const failure = await openPath(path)
  if (failure) throw new Error(failure)
}

/** A home that has never started has no settings document yet, and the user may want to write one. */
export async function openSettingsDocument(
  path: string,
  openPath: OpenPath,
  platform: string = process.platform,
): Promise<void> {
  mkdirSync(dirname(path), { recursive: true, mode: PRIVATE_DIRECTORY_MODE })
  try {
    createFile(path, '')
  } catch (cause) {
    if (errorCode(cause) !== 'EEXIST') throw cause
  }
  // macOS has no application for YAML out of the box, but it always has a text editor.
  if (platform === 'darwin') await promisify(execFile)('/usr/bin/open', ['-t', path])
  else await openConfigurationFile(path, openPath)
}
