/*
 * Holds the path rules that the home, locator and reset code build on, together with the error
 * they raise. Paths from outside go through `boundedPath` first, which yields an absolute,
 * normalised string. Comparisons then work on the text alone and don't touch the disk, so they
 * don't resolve links. `assertRealDirectory` is the one check that looks at the file system.
 */
import { lstatSync, type Stats } from 'node:fs'
import path from 'node:path'
import { isAbsolutePath } from '../base/absolute-path.ts'
import { isLexicallyWithin } from '../base/containment.ts'
import { errorMessage } from '../contracts/errors.ts'

/**
 * Counted in UTF-8 bytes, not characters: `é` takes two.
 */
const MAX_PATH_BYTES = 32_768

export type DesktopDataDirectoryErrorCode =
  | 'busy'
  | 'invalid-path'
  | 'path-conflict'
  | 'source-unavailable'
  | 'target-invalid'
  | 'target-unavailable'

/** Its message is shown in the Recovery Assistant. */
export class DesktopDataDirectoryError extends Error {
  override readonly name = 'DesktopDataDirectoryError'
  /**
   * Tests and callers can tell failures apart by this, without parsing the message.
   */
  readonly code: DesktopDataDirectoryErrorCode

  constructor(code: DesktopDataDirectoryErrorCode, message: string) {
    super(`tovu-plugin-desktop: ${message}`)
    this.code = code
  }
}

/** The normalised path. `label` names it in the failure. */
export function boundedPath(
  value: unknown,
  label: string,
  refuse = (message: string): Error => new DesktopDataDirectoryError('invalid-path', message),
): string {
  if (!isAbsolutePath(value) || Buffer.byteLength(value) > MAX_PATH_BYTES)
    throw refuse(`${label} must be a bounded absolute path without NUL`)
  // `/a/b/../c/` becomes `/a/c`. The root check compares strings and relies on this form.
  return path.resolve(value)
}

/**
 * Windows paths are lowercased, so `C:\Data` and `c:\data` count as the same. Elsewhere case
 * matters, even on a disk that ignores it.
 */
function comparable(value: string, platform: string): string {
  return platform === 'win32' ? path.resolve(value).toLowerCase() : path.resolve(value)
}

export function isSamePath(left: string, right: string, platform: string = process.platform): boolean {
  return comparable(left, platform) === comparable(right, platform)
}

/** Whether the child is the parent or lies below it. */
export function containsPath(parent: string, child: string, platform: string = process.platform): boolean {
  return isLexicallyWithin(comparable(parent, platform), comparable(child, platform))
}

export function isFilesystemRoot(value: string): boolean {
  // For `/` the parsed root equals the value; for `/home` the root is `/`, so the answer is false.
  return path.parse(value).root === value
}

/**
 * With the default `lstatSync` a link fails even when it leads to a directory. Pass `statSync` to
 * accept one. A failed lookup and a wrong type both carry the caller's `code`.
 */
export function assertRealDirectory(
  directory: string,
  label: string,
  code: DesktopDataDirectoryErrorCode,
  inspect: (path: string) => Stats = lstatSync,
): void {
  let isDirectory: boolean
  try {
    isDirectory = inspect(directory).isDirectory()
  } catch (cause) {
    throw new DesktopDataDirectoryError(code, `${label} is unavailable: ${errorMessage(cause)}`)
  }
  if (!isDirectory)
    throw new DesktopDataDirectoryError(code, `${label} must be a real directory: ${directory}`)
}
