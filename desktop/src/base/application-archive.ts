// A packaged build lives in a read-only archive. Scripts load from paths inside it; what the operating
// system itself must open lies at the same place in the unpacked twin beside it.

export const APPLICATION_ARCHIVE = 'app.asar'
export const UNPACKED_ARCHIVE = `${APPLICATION_ARCHIVE}.unpacked`
export const INSTALLED_PACKAGES_FOLDER = 'node_modules'

const ARCHIVE_FOLDER = /([/\\])app\.asar\1/
const ARCHIVE_OR_TWIN = /(?:^|[/\\])app\.asar(?:\.unpacked)?(?:[/\\]|$)/i

/** Whether the path leads through the archive. Of one of our own files: whether this build is packaged. */
export function isInsideArchive(path: string): boolean {
  return ARCHIVE_FOLDER.test(path)
}

/** Whether the path touches the archive or the twin of any installation, however it is spelled. */
export function isArchivePath(path: string): boolean {
  return ARCHIVE_OR_TWIN.test(path)
}

/** The same place in the unpacked twin; a path outside the archive stays as it is. */
export function unpackedArchivePath(path: string): string {
  return path.replace(ARCHIVE_FOLDER, `$1${UNPACKED_ARCHIVE}$1`)
}

/**
 * For a walk over the user's files, where Electron would take any file named `*.asar` for a folder. The work
 * must be synchronous and load no module: meanwhile our own archive cannot be read either.
 */
export function withPlainFiles<Result>(work: () => Result): Result {
  const before: unknown = Reflect.get(process, 'noAsar')
  Reflect.set(process, 'noAsar', true)
  try {
    return work()
  } finally {
    Reflect.set(process, 'noAsar', before)
  }
}
