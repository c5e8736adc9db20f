import { readdirSync } from 'node:fs'
import { join, resolve } from 'node:path'

export const WORKSPACE_ROOT = resolve(import.meta.dirname, '..')

const GENERATED_FOLDERS = new Set(['node_modules', 'lib', 'dist', '.cache', '.git'])

/** Every file below the folder that a person wrote. */
export function sourceFiles(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name)
    if (!entry.isDirectory()) return [path]
    return GENERATED_FOLDERS.has(entry.name) ? [] : sourceFiles(path)
  })
}
