/*
 * Lists the entries of the portable zip by name, requires the executable at its root and the
 * application archive under `resources/`, then checks the executable's header in memory. Only the
 * executable is unpacked; for the application archive, presence is enough.
 */
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { type Entry, openPromise } from 'yauzl'
import { APPLICATION_ARCHIVE } from '../../../src/base/application-archive.ts'
import { runCommand } from '../../command.ts'
import { assertPortableExecutableBuffer } from './portable-executable.ts'
import {
  WINDOWS_EXECUTABLE_FILE,
  WINDOWS_PORTABLE_FILE,
  type WindowsVerificationOptions,
  windowsVerificationOptions,
} from './windows-artifacts.ts'

export type WindowsPortableVerificationOptions = WindowsVerificationOptions

/** Resolves to the path of the verified archive. */
export async function verifyWindowsPortable({
  desktopRoot,
}: WindowsPortableVerificationOptions): Promise<string> {
  const path = join(desktopRoot, 'dist', WINDOWS_PORTABLE_FILE)
  const stats = statSync(path)
  if (!stats.isFile() || stats.size === 0) {
    throw new Error(`Windows portable archive is not a non-empty regular file: ${path}`)
  }

  // By default the reader closes the file after the last entry, but the executable is read only
  // after the full listing.
  const archive = await openPromise(path, { autoClose: false })
  try {
    // The reader turns backslashes into slashes, and a folder's name ends in one, so it never matches.
    const entries = new Map<string, Entry>()
    // Of two entries with the same name, the later one is kept.
    for await (const entry of archive.eachEntry()) entries.set(entry.fileName, entry)
    // The full name must match, so `app/` before the executable's name makes it missing.
    const required = (name: string): Entry => {
      const entry = entries.get(name)
      if (!entry) throw new Error(`Windows portable archive is missing ${name}: ${path}`)
      return entry
    }

    const executable = required(WINDOWS_EXECUTABLE_FILE)
    required(`resources/${APPLICATION_ARCHIVE}`)
    assertPortableExecutableBuffer(
      await buffer(await archive.openReadStreamPromise(executable)),
      'Windows portable application',
      `${path}:${WINDOWS_EXECUTABLE_FILE}`,
    )
    return path
  } finally {
    // Needed on every way out, since automatic closing is off.
    archive.close()
  }
}

if (import.meta.main) {
  await runCommand(async () => {
    const path = await verifyWindowsPortable(windowsVerificationOptions())
    console.log(`Windows portable verification passed: ${path}`)
  })
}
