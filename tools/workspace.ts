/*
 * Lists files by walking folders recursively, skipping generated ones.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'

export { WORKSPACE_ROOT } from '../desktop/scripts/package-root.ts'

const GENERATED_FOLDERS = new Set(['node_modules', 'lib', 'dist', '.cache', '.git'])

/** Every file below the folder that a person wrote. */
export function sourceFiles(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name)
    // A symbolic link to a folder lands here too, so it is listed and not followed.
    if (!entry.isDirectory()) return [path]
    return GENERATED_FOLDERS.has(entry.name) ? [] : sourceFiles(path)
  })
}
