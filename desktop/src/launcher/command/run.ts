/*
 * Carries out one call of the command and gives its exit status. Arguments that do not parse end
 * in status 1, with the message and the help on the error stream. Errors from the actions
 * themselves are not caught here but reach the caller.
 */
import { dirname } from 'node:path'
import { dataFolderInUse } from '../../base/data-folder.ts'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { desktopProductVersion } from '../../base/package-paths.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { exportDesktopDiagnostics } from '../../diagnostics/archive/export.ts'
import { DESKTOP_CLI_HELP, type DesktopCliAction, parseDesktopCli } from './arguments.ts'
import { defaultDesktopUserDataDirectory } from './data-folder.ts'
import { launchApplication } from './launch.ts'

export interface DesktopCliOptions {
  /** The data folder to export from, in place of the application's own. */
  readonly userDataDir?: string
}

/** Returns the exit code. Only a launch loads Electron, so everything else works without a display. */
export async function runDesktopCli(
  args: readonly string[],
  options: DesktopCliOptions = {},
): Promise<number> {
  let action: DesktopCliAction
  try {
    action = parseDesktopCli(args)
  } catch (cause) {
    process.stderr.write(`${DESKTOP_PACKAGE_NAME}: ${errorMessage(cause)}\n${DESKTOP_CLI_HELP}`)
    return 1
  }

  switch (action) {
    case 'launch':
      // Settles only when the application has ended, with the status to pass on.
      return launchApplication()
    case 'help':
      return succeed(DESKTOP_CLI_HELP)
    case 'version':
      return succeed(`${packageVersion()}\n`)
    case 'export-diagnostics': {
      // The default path ends in the application's own folder name. Taking that off leaves the
      // parent, such as /home/x/.config, where the folder in use is looked up.
      const userDataDir = options.userDataDir ?? dataFolderInUse(dirname(defaultDesktopUserDataDirectory()))
      // The export is awaited before anything is written, so a failure leaves standard output
      // empty.
      return succeed(`${await exportDesktopDiagnostics(userDataDir, { appVersion: packageVersion() })}\n`)
    }
  }
}

function packageVersion(): string {
  return desktopProductVersion(() => new Error('package.json has no string version'))
}

function succeed(output: string): number {
  process.stdout.write(output)
  return 0
}
