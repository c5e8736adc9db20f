// The throwaway trees that the verifications work in.
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { INSTALLED_PACKAGES_FOLDER } from '../../src/base/application-archive.ts'

/** Runs the body, and then the release whatever happened. A failing release replaces the body's failure. */
export async function releasing(release: () => unknown, body: () => unknown): Promise<void> {
  try {
    await body()
  } finally {
    await release()
  }
}

export function withTemporaryFolder(prefix: string, body: (folder: string) => unknown): Promise<void> {
  const folder = createTemporaryFolder(prefix)
  return releasing(
    () => removeFolder(folder),
    () => body(folder),
  )
}

/** By its real path, which is how the module loader and the shims will name it. */
export function createTemporaryFolder(prefix: string): string {
  return realpathSync(mkdtempSync(join(tmpdir(), prefix)))
}

export function removeFolder(folder: string): void {
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
}

/** Where a package of this name is installed for the folder. */
export function installedPath(folder: string, packageName = ''): string {
  return join(folder, INSTALLED_PACKAGES_FOLDER, packageName)
}

export function writeFolder(folder: string, files: Record<string, string>): void {
  mkdirSync(folder, { recursive: true })
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
}

/** On Windows a junction, which needs no privilege. */
export function linkFolder(target: string, path: string): void {
  mkdirSync(dirname(path), { recursive: true })
  symlinkSync(target, path, 'junction')
}

export const jsonLine = (value: unknown) => `${JSON.stringify(value)}\n`
