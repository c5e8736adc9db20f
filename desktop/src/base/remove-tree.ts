import { chmodSync, lstatSync, readdirSync, type Stats } from 'node:fs'
import { sep, toNamespacedPath } from 'node:path'
import { attempt } from '../contracts/attempt.ts'
import { errorCode } from '../contracts/errors.ts'
import { withPlainFiles } from './application-archive.ts'
import { retryWhileRefused, rmdirSync, unlinkSync } from './patient-files.ts'

const SEPARATOR = Buffer.from(sep)
const ALL_RIGHTS_OF_THE_OWNER = 0o700

/**
 * Removes whatever is there, and of a link only the link. On Windows, Electron's recursive `rmSync` would empty
 * what a junction leads to: the installation, or a user's own folder that holds a plugin.
 */
export function removeTree(path: string): void {
  // As bytes, since on Linux a name need not be text.
  const entry = Buffer.from(toNamespacedPath(path))
  // A process that is still ending may go on writing into the folder.
  retryWhileRefused(() => withPlainFiles(() => removeEntry(entry)), { refusals: ['ENOTEMPTY'] })
}

function removeEntry(path: Buffer): void {
  const entry = lstatSync(path, { throwIfNoEntry: false })
  if (!entry) return
  try {
    if (entry.isDirectory()) {
      // Go's module cache, for one, has folders that their own user may not write.
      if (!isOpenToOwner(entry)) attempt(() => chmodSync(path, ALL_RIGHTS_OF_THE_OWNER))
      for (const name of readdirSync(path, 'buffer')) removeEntry(Buffer.concat([path, SEPARATOR, name]))
      rmdirSync(path)
    } else unlinkSync(path)
  } catch (cause) {
    if (errorCode(cause) !== 'ENOENT') throw cause
  }
}

function isOpenToOwner({ mode }: Stats): boolean {
  return process.platform === 'win32' || (mode & ALL_RIGHTS_OF_THE_OWNER) === ALL_RIGHTS_OF_THE_OWNER
}
