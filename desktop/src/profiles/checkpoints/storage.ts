// The checkpoint store's own folders and files: private, flushed, and published by rename only.
import { closeSync, fsyncSync, lstatSync, realpathSync, type Stats, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { readJsonFile } from '../../base/json-file.ts'
import { openSync } from '../../base/patient-files.ts'
import { sha256 } from '../../base/sha256.ts'
import {
  ensurePrivateDirectory,
  examine,
  hasMode,
  PRIVATE_DIRECTORY_MODE,
  PRIVATE_FILE_MODE,
  replaceFile,
} from '../../base/state-file.ts'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import { MEBIBYTE } from './format.ts'

export function checkpointFolder(userDataDir: string, profileIdentity: string): string {
  return join(userDataDir, 'health-snapshots', sha256(profileIdentity))
}

/** The application's own folder may have been moved to another disk, with a link left behind. */
export function userDataDirectory(path: string): string {
  return realDirectory(path, 'userDataDir', statSync)
}

export function realDirectory(
  path: string,
  label: string,
  inspect: (path: string) => Stats = lstatSync,
): string {
  assertAbsolutePath(path, label, desktopError)
  const resolved = resolve(path)
  let stats: Stats
  try {
    stats = inspect(resolved)
  } catch (cause) {
    throw desktopError(`${label} is unavailable: ${errorMessage(cause)}`, { cause })
  }
  if (!stats.isDirectory()) throw desktopError(`${label} must be a real directory`)
  // Only for its failure: a profile's key is made from the path, not from where links lead.
  realpathSync(resolved)
  return resolved
}

export function ensureFolder(path: string): void {
  ensurePrivateDirectory(path, () => desktopError(`checkpoint directory is not a real directory: ${path}`))
}

export function isPrivateFolder(stats: Stats): boolean {
  return stats.isDirectory() && hasMode(stats, PRIVATE_DIRECTORY_MODE)
}

export function isPrivateFile(stats: Stats): boolean {
  return stats.isFile() && hasMode(stats, PRIVATE_FILE_MODE)
}

/** False when it is missing. Anything else in its place is a failure. */
export function hasPrivateFolder(path: string, label = 'checkpoint directory'): boolean {
  const stats = examine(path)
  if (stats && !isPrivateFolder(stats)) throw desktopError(`${label} has unsafe type or mode`)
  return stats !== undefined
}

export function readJson(path: string): unknown {
  const stats = lstatSync(path)
  if (!isPrivateFile(stats)) throw desktopError(`checkpoint file has unsafe type or mode: ${path}`)
  if (stats.size > MEBIBYTE) throw desktopError(`checkpoint file is too large: ${path}`)
  return readJsonFile(path)
}

export function writeJson(path: string, value: object): void {
  writeDurably(path, `${JSON.stringify(value)}\n`)
}

export function writeDurably(path: string, content: string | Uint8Array, mode = PRIVATE_FILE_MODE): void {
  ensureFolder(dirname(path))
  replaceFile(path, content, { mode })
  flushFolder(dirname(path))
}

/** Makes a rename in the folder survive a power cut. */
export function flushFolder(path: string): void {
  try {
    const folder = openSync(path, 'r')
    try {
      fsyncSync(folder)
    } finally {
      closeSync(folder)
    }
  } catch {
    // Some systems cannot flush a folder.
  }
}
