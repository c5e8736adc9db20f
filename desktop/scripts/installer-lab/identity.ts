// Content identities. Only paths, kinds, sizes and contents count, so that a folder on the build
// machine and its installed copy on another have the same one.
import { createHash } from 'node:crypto'
import { closeSync, lstatSync, openSync, readlinkSync, readSync } from 'node:fs'
import { dirname, relative, resolve, sep } from 'node:path'
import { sha256 } from '../../src/base/sha256.ts'
import { listFiles } from '../packaging/file-tree.ts'

export interface WindowsNsisAbArtifactIdentity {
  readonly path: string
  readonly size: number
  readonly sha256: string
}

/** A link is never followed: its size and digest are those of its target text. */
export interface WindowsNsisAbFileIdentity extends WindowsNsisAbArtifactIdentity {
  readonly kind: 'file' | 'symlink'
}

export interface WindowsNsisAbTreeIdentity {
  readonly treeSha256: string
  readonly fileCount: number
  readonly totalBytes: number
  readonly files: readonly WindowsNsisAbFileIdentity[]
}

const READ_SIZE = 1024 * 1024

export function identifyWindowsNsisAbFile(path: string, root = dirname(path)): WindowsNsisAbArtifactIdentity {
  const stats = lstatSync(path)
  if (!stats.isFile()) throw new Error(`NSIS A/B artifact is not a regular file: ${path}`)
  return { path: relative(root, path).split(sep).join('/'), size: stats.size, sha256: hashFile(path) }
}

export function normalizeWindowsNsisAbRelativePath(path: string): string {
  const normalized = path.replaceAll('\\', '/')
  if (normalized === '' || /^(?:\/|[A-Za-z]:)/.test(normalized) || normalized.includes('\0')) {
    throw new Error(`NSIS A/B path must be a non-empty relative path: ${path}`)
  }
  if (normalized.split('/').some((segment) => ['', '.', '..'].includes(segment))) {
    throw new Error(`NSIS A/B path must be normalized: ${path}`)
  }
  return normalized
}

/** Each exclusion is the exact path of one file or link: no pattern, and no folder. */
export function identifyWindowsNsisAbTree(
  root: string,
  exclusions: readonly string[] = [],
): WindowsNsisAbTreeIdentity {
  const excluded = new Set(exclusions.map(normalizeWindowsNsisAbRelativePath))
  const paths = listFiles(root).filter((path) => !excluded.has(path))
  return identifyListing(paths.map((path) => identifyEntry(resolve(root, path), path)))
}

/** The identity of the tree that holds these entries, which are already in order. */
export function identifyListing(files: readonly WindowsNsisAbFileIdentity[]): WindowsNsisAbTreeIdentity {
  const lines = files.map((file) => `${[file.path, file.kind, file.size, file.sha256].join('\0')}\n`)
  const totalBytes = files.reduce((sum, file) => sum + file.size, 0)
  return { treeSha256: sha256(lines.join('')), fileCount: files.length, totalBytes, files }
}

function identifyEntry(absolute: string, path: string): WindowsNsisAbFileIdentity {
  const stats = lstatSync(absolute)
  if (stats.isFile()) return { path, kind: 'file', size: stats.size, sha256: hashFile(absolute) }
  if (!stats.isSymbolicLink()) {
    throw new Error(`NSIS A/B input contains an unsupported filesystem entry: ${absolute}`)
  }
  const target = readlinkSync(absolute)
  return { path, kind: 'symlink', size: Buffer.byteLength(target), sha256: sha256(target) }
}

/** In pieces, because the archive and the installers run to hundreds of megabytes. */
function hashFile(path: string): string {
  const hash = createHash('sha256')
  const piece = Buffer.allocUnsafe(READ_SIZE)
  const file = openSync(path, 'r')
  try {
    for (let length = readSync(file, piece); length > 0; length = readSync(file, piece)) {
      hash.update(piece.subarray(0, length))
    }
  } finally {
    closeSync(file)
  }
  return hash.digest('hex')
}
