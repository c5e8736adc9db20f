import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { outputPath } from '../../base/package-paths.ts'
import { attempt } from '../../contracts/attempt.ts'

const ELECTRON_MISSING = `${DESKTOP_PACKAGE_NAME}: electron is not available in this installation.
Install the desktop launcher globally with npm, which installs electron as a peer automatically:
  npm install -g ${DESKTOP_PACKAGE_NAME}
Or add electron to the profile before launching:
  tovu plugin --profile <name> add electron
Or use the packaged application.
`

/** Runs the application on this terminal and returns its status. */
export async function launchApplication(): Promise<number> {
  const executable = electronExecutable()
  if (!executable) {
    process.stderr.write(ELECTRON_MISSING)
    return 1
  }
  // The terminal gives Ctrl-C to both, and the application needs a moment to end. On Windows only we get it.
  if (process.platform !== 'win32') process.on('SIGINT', () => {})
  process.on('SIGTERM', () => child.kill('SIGTERM'))
  // Hiding the child's window on Windows would hide the application's first window with it.
  const child = spawn(executable, [outputPath('main.js')], { stdio: 'inherit', windowsHide: false })
  const [code, signal] = await once(child, 'exit')
  return code ?? (signal ? 128 : 1)
}

/** Outside Electron, its package exports the path of the executable in place of the API. */
function electronExecutable(): string | undefined {
  const exported = attempt<unknown>(() => createRequire(import.meta.url)('electron'))
  return typeof exported === 'string' ? exported : undefined
}
