// The main process's entry.
import { existsSync, readdirSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'
import { DESKTOP_DATA_DIRECTORY_NAME, LEGACY_DESKTOP_DATA_DIRECTORY_NAME } from '../base/identity.ts'
import { isRunning } from '../base/is-running.ts'
import { renameSync, rmdirSync } from '../base/patient-files.ts'
import { examine } from '../base/state-file.ts'
import { attempt } from '../contracts/attempt.ts'
import { errorDetail, errorMessage } from '../contracts/errors.ts'
import { restrainPage } from '../local-windows/page-security.ts'
import { exportDiagnostics, handleFatalLauncherFailure } from './start/last-resort.ts'
import { start } from './start/start.ts'

// A terminal that has been closed must not take the application with it.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

async function run(): Promise<void> {
  app.setName(DESKTOP_DATA_DIRECTORY_NAME)
  moveLegacyDataFolder()
  app.on('web-contents-created', (_event, page) => restrainPage(page))
  if (process.argv.includes('--export-diagnostics')) app.exit(await printDiagnosticsArchive())
  else await start()
}

function moveLegacyDataFolder(): void {
  // Only the parent is asked for: the first request for the data folder creates it, which would block the move.
  const parent = app.getPath('appData')
  const legacy = join(parent, LEGACY_DESKTOP_DATA_DIRECTORY_NAME)
  const current = join(parent, DESKTOP_DATA_DIRECTORY_NAME)
  if (!existsSync(legacy)) return
  try {
    if (isEmptyFolder(current)) rmdirSync(current)
    if (existsSync(current)) return
    if (isInUse(legacy)) throw new Error('the earlier release is running')
    renameSync(legacy, current)
  } catch (cause) {
    process.stderr.write(`tovu-plugin-desktop: userData migration skipped: ${errorMessage(cause)}\n`)
    // A new folder would leave the earlier one behind for good.
    app.setPath('userData', legacy)
  }
}

/** Windows refuses to move the folder of a running application. Elsewhere, Chromium's lock names its process. */
function isInUse(folder: string): boolean {
  const lock = attempt(() => readlinkSync(join(folder, 'SingletonLock'))) ?? ''
  const owner = /-(\d+)$/.exec(lock)?.[1]
  return owner !== undefined && isRunning(Number(owner))
}

function isEmptyFolder(path: string): boolean {
  return examine(path)?.isDirectory() === true && readdirSync(path).length === 0
}

async function printDiagnosticsArchive(): Promise<number> {
  try {
    await app.whenReady()
    await writeLine(process.stdout, await exportDiagnostics())
    return 0
  } catch (cause) {
    const failure = `tovu-plugin-desktop: failed to export diagnostics: ${errorDetail(cause)}`
    await writeLine(process.stderr, failure).catch(() => {})
    return 1
  }
}

/** Waits for the write, since the exit that follows does not. */
function writeLine(stream: NodeJS.WriteStream, line: string): Promise<void> {
  return new Promise((resolve, reject) =>
    stream.write(`${line}\n`, (error) => (error ? reject(error) : resolve())),
  )
}

run().catch(handleFatalLauncherFailure)
