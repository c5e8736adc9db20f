import { randomUUID } from 'node:crypto'
import { lstatSync, mkdirSync, readdirSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import { removeFile, rename } from '../../base/patient-files.ts'
import { examine, PRIVATE_FILE_MODE } from '../../base/state-file.ts'
import type { ArchiveEntry } from './entries.ts'
import { assertUnlinkedDirectory, findFile, newestFirst } from './found-files.ts'

const ARCHIVES_KEPT = 3
const ARCHIVE_NAME = /^diagnostics-\d+(?:-[0-9a-f-]+)?\.zip$/

/** The archive appears whole or not at all. Returns its path. */
export async function publishArchive(userDataDir: string, entries: Iterable<ArchiveEntry>): Promise<string> {
  const folder = join(userDataDir, 'diagnostics')
  if (!examine(folder)) mkdirSync(folder, { recursive: true })
  assertUnlinkedDirectory(lstatSync(folder), 'diagnostics')

  const path = join(folder, `diagnostics-${Date.now()}-${randomUUID()}.zip`)
  const temporary = `${path}.tmp`
  try {
    await writeZip(temporary, entries)
    await rename(temporary, path)
  } catch (cause) {
    await tryRemove(temporary)
    throw cause
  }
  await removeOldArchives(folder, path)
  return path
}

async function writeZip(path: string, entries: Iterable<ArchiveEntry>): Promise<void> {
  const zip = new ZipFile()
  const added = addEntries(zip, entries).finally(() => zip.end())
  // Its failure is raised below, once the file is closed and can be removed.
  added.catch(() => {})
  await writeFile(path, zip.outputStream, { flag: 'wx', mode: PRIVATE_FILE_MODE })
  await added
}

/** One after the other, so that the evidence is never in memory all at once. */
async function addEntries(zip: ZipFile, entries: Iterable<ArchiveEntry>): Promise<void> {
  for (const { name, content } of entries) {
    const source = Readable.from(content)
    zip.addReadStream(source, name)
    await finished(source)
  }
}

/** The new archive always stays, even when a clock that was set back makes it look like the oldest. */
async function removeOldArchives(folder: string, published: string): Promise<void> {
  const older = readdirSync(folder)
    .filter((name) => ARCHIVE_NAME.test(name))
    .flatMap((name) => findFile(join(folder, name), name) ?? [])
    .filter(({ path }) => path !== published)
    .sort(newestFirst)
  for (const { path } of older.slice(ARCHIVES_KEPT - 1)) await tryRemove(path)
}

function tryRemove(path: string): Promise<void> {
  return removeFile(path).catch(() => {})
}
