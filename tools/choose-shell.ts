import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join, relative } from 'node:path'
import { SHELL_EXECUTABLE } from 'stand-in-shell/client'
import { runChild } from '../desktop/scripts/command.ts'
import { replaceFile } from '../desktop/src/base/state-file.ts'
import { attempt } from '../desktop/src/contracts/attempt.ts'
import { WORKSPACE_ROOT } from './workspace.ts'

const ELECTRON_PACKAGE = dirname(createRequire(import.meta.url).resolve('electron/package.json'))
const REFUSAL = join(WORKSPACE_ROOT, '.cache', 'electron-unavailable')
const DOWNLOAD_TIMEOUT_MS = 10 * 60_000

function installedElectron(): string | undefined {
  // Electron's package names its executable, relative to `dist`, in `path.txt`, which is there
  // only after its install script has run.
  const path = attempt(() =>
    join(ELECTRON_PACKAGE, 'dist', readFileSync(join(ELECTRON_PACKAGE, 'path.txt'), 'utf8')),
  )
  // The name alone does not prove that the program is on the disk.
  return path && existsSync(path) ? path : undefined
}

/** Asks once: on a closed network every start would otherwise wait for the same refusal. */
async function fetchElectron(): Promise<string | undefined> {
  if (existsSync(REFUSAL)) return undefined
  console.log('Fetching Electron…')
  const options = { stdio: 'ignore', timeout: DOWNLOAD_TIMEOUT_MS } as const
  await runChild(process.execPath, [join(ELECTRON_PACKAGE, 'install.js')], options).catch(() =>
    replaceFile(REFUSAL, ''),
  )
  // Looks at the disk again, so a script that ended well but left no program also gives undefined.
  return installedElectron()
}

/** The executable that runs the application's main script. Says which one it is. */
export async function chooseShell(standIn: boolean): Promise<string> {
  // With `standIn` set, Electron is neither looked for nor fetched, and no marker is written.
  const electron = standIn ? undefined : (installedElectron() ?? (await fetchElectron()))
  if (!electron && !standIn)
    console.log(`Electron could not be fetched. Delete ${relative(WORKSPACE_ROOT, REFUSAL)} to try again.`)
  console.log(electron ? 'Starting on Electron.' : 'Starting on the shell stand-in, over Chromium.')
  return electron ?? SHELL_EXECUTABLE
}
