/*
 * Finds the Chromium program to start, from an explicit setting or else from `PATH`, and remembers
 * the first hit for later calls.
 */
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, resolve } from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome']
let found: string | undefined

/** Looks once, at the start: the application may change `PATH` later. */
export function findChromium(): string {
  const { STAND_IN_CHROMIUM: chosen, PATH = '' } = process.env
  const folders = PATH.split(delimiter).filter(Boolean)
  // Name outranks folder: `chromium` in the last folder beats `google-chrome` in the first.
  const onPath = NAMES.flatMap((name) => folders.map((folder) => resolve(folder, name)))
  found ??= (chosen ? [resolve(chosen)] : onPath).find(isProgram)
  if (found) return found
  throw new Error(
    'Chromium was not found: install it (sudo apt-get install chromium) or set STAND_IN_CHROMIUM to its path.',
  )
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    // Directories can pass the execute check too.
    return statSync(path).isFile()
  } catch {
    return false
  }
}
