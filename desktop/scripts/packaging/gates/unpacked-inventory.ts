// The physical files beside the archive, counted by the package that brings them.
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { DESKTOP_PACKAGE_NAME } from '../../../src/base/identity.ts'
import { desktopError } from '../../../src/contracts/errors.ts'
import { inEnglishOrder, listFiles } from '../file-tree.ts'
import { installedPath, owningPackage } from '../native/inventory.ts'

/**
 * The path is relative to the unpacked root.
 */
export interface UnpackedRuntimeFile {
  readonly path: string
  readonly bytes: number
}

export interface UnpackedRuntimeGroup {
  readonly root: string
  readonly files: number
  readonly bytes: number
}

export interface UnpackedRuntimeSummary {
  readonly files: number
  readonly bytes: number
  readonly groups: readonly UnpackedRuntimeGroup[]
}

export function listUnpackedRuntimeFiles(unpackedRoot: string): UnpackedRuntimeFile[] {
  // `lstatSync` does not follow links, so a link counts with its own size and not with that of its
  // target.
  return listFiles(unpackedRoot).map((path) => ({ path, bytes: lstatSync(join(unpackedRoot, path)).size }))
}

export function summarizeUnpackedRuntime(files: readonly UnpackedRuntimeFile[]): UnpackedRuntimeSummary {
  // Sizes are checked before they are summed, because a single `NaN` would make every later
  // comparison with a budget false.
  for (const { path, bytes } of files) {
    if (Number.isSafeInteger(bytes) && bytes >= 0) continue
    throw desktopError(`unpacked runtime entry ${JSON.stringify(path)} has invalid byte size ${bytes}`)
  }
  const groups = [...Map.groupBy(files, groupOf)].map(([root, members]) => ({ root, ...totalOf(members) }))
  // Largest group first, with the root's name to break ties, so equal sizes still come out in a
  // settled order.
  groups.sort((a, b) => b.bytes - a.bytes || inEnglishOrder(a.root, b.root))
  return { ...totalOf(files), groups }
}

/**
 * Files that no package owns are grouped by their first segment, so `build/app-icon.png` counts
 * under `desktop/build`. The pnpm budget finds its group by the `installedPath` spelling used
 * here.
 */
function groupOf({ path }: UnpackedRuntimeFile): string {
  const owner = owningPackage(path)
  return owner ? installedPath(owner) : `desktop/${path.split('/')[0]}`
}

function totalOf(files: readonly UnpackedRuntimeFile[]) {
  return { files: files.length, bytes: files.reduce((sum, { bytes }) => sum + bytes, 0) }
}

/**
 * Two icons of 300 bytes together give `2 files/300 bytes; desktop/build=2 files/300 bytes`. An
 * empty tree has no groups and gives `0 files/0 bytes` alone.
 */
export function formatUnpackedRuntimeSummary(summary: UnpackedRuntimeSummary): string {
  const size = ({ files, bytes }: Omit<UnpackedRuntimeGroup, 'root'>) => `${files} files/${bytes} bytes`
  const groups = summary.groups.map((group) => `${group.root}=${size(group)}`).join(', ')
  return groups ? `${size(summary)}; ${groups}` : size(summary)
}

export function reportUnpackedRuntime(summary: UnpackedRuntimeSummary): void {
  const inventory = formatUnpackedRuntimeSummary(summary)
  process.stdout.write(`${DESKTOP_PACKAGE_NAME}: selective unpacked inventory of the archive: ${inventory}\n`)
}
