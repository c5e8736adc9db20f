import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { DESKTOP_DATA_DIRECTORY_NAME, LEGACY_DESKTOP_DATA_DIRECTORY_NAME } from './identity.ts'

/**
 * The application's data folder inside the system's one. Until the application has moved the folder of its
 * earlier name, its data is there. Whoever created one of the current name would block the move for good.
 */
export function dataFolderInUse(parent: string): string {
  const current = join(parent, DESKTOP_DATA_DIRECTORY_NAME)
  const legacy = join(parent, LEGACY_DESKTOP_DATA_DIRECTORY_NAME)
  return !existsSync(current) && existsSync(legacy) ? legacy : current
}
