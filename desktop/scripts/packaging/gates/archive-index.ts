// What an application archive holds, by its header alone.
import { getRawHeader } from '@electron/asar'
import { desktopError } from '../../../src/contracts/errors.ts'
import { isRecord } from '../../../src/contracts/records.ts'
import { refuseAny } from './refuse-any.ts'

export interface RawArchiveHeader {
  readonly header: unknown
}

export type ArchiveHeaderReader = (archivePath: string) => RawArchiveHeader

export interface PackagedArchiveIndex {
  /** Every file and link. */
  readonly files: ReadonlySet<string>
  /** Those whose content lies in the unpacked tree. */
  readonly unpackedFiles: ReadonlySet<string>
}

/** The one spelling in which header, required and physical paths are compared. */
export function normalizeArchiveEntry(path: string): string {
  // Both separators split, and empty or `.` segments drop out, so `lib\a.js`, `./lib/a.js` and
  // `lib//a.js` all become `lib/a.js`. A `..` is refused below and not resolved.
  const segments = path.split(/[/\\]/).filter((segment) => segment !== '' && segment !== '.')
  if (segments.length === 0 || segments.includes('..')) {
    throw desktopError(`invalid packaged runtime path ${JSON.stringify(path)}`)
  }
  return segments.join('/')
}

/**
 * Walks the header tree depth first and throws at the first malformed node, so an index that is
 * returned covers the whole header.
 */
export function indexPackagedArchiveHeader(header: unknown): PackagedArchiveIndex {
  const files = new Set<string>()
  const unpackedFiles = new Set<string>()

  const visit = (node: unknown, path: string, inherited: boolean): void => {
    const malformed = (what: string) => desktopError(`malformed archive ${what} at ${path || '(root)'}`)
    if (!isRecord(node)) throw malformed('header entry')
    if ('unpacked' in node && typeof node.unpacked !== 'boolean') throw malformed('unpacked flag')
    // The flag is inherited: a directory marked unpacked puts all leaves below it into
    // `unpackedFiles`, even a child that says `unpacked: false`.
    const unpacked = inherited || node.unpacked === true
    const isLeaf = 'size' in node || 'link' in node

    if ('files' in node) {
      if (!isRecord(node.files) || isLeaf) throw malformed('directory entry')
      for (const [name, child] of Object.entries(node.files)) {
        visit(child, normalizeArchiveEntry(path ? `${path}/${name}` : name), unpacked)
      }
      return
    }
    // A root without `files` ends here too, since its path is empty.
    if (!path || !isLeaf) throw malformed('leaf entry')
    // Names are unique within one directory, but normalizing can bring two entries to one path: a
    // root name `a/b` meets the `b` inside directory `a`.
    if (files.has(path)) throw desktopError(`duplicate archive header entry ${path}`)
    files.add(path)
    if (unpacked) unpackedFiles.add(path)
  }

  visit(header, '', false)
  return { files, unpackedFiles }
}

/**
 * A required entry that the header holds only as a directory counts as missing, because the index
 * takes in leaves alone. The index is returned so that the caller can compare unpacked flags
 * without a second read.
 */
export function verifyPackagedArchive(
  archivePath: string,
  requiredEntries: readonly string[],
  readHeader: ArchiveHeaderReader = getRawHeader,
): PackagedArchiveIndex {
  let raw: RawArchiveHeader
  try {
    raw = readHeader(archivePath)
  } catch (cause) {
    throw desktopError(`failed to inspect packaged runtime at ${archivePath}`, { cause })
  }
  const index = indexPackagedArchiveHeader(raw.header)
  refuseAny(
    requiredEntries.map(normalizeArchiveEntry).filter((entry) => !index.files.has(entry)),
    `packaged runtime at ${archivePath} is missing required archive entries`,
  )
  return index
}
