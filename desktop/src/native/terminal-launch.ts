import { desktopError } from '../contracts/errors.ts'
import type { DesktopTerminalSpec } from '../contracts/runtime.ts'
import { type RuntimeSurface, reportFailure } from './dialog/runtime-dialogs.ts'

/** Never throws: a failure is shown to the user. */
export function launchTerminal(surface: RuntimeSurface, spec: DesktopTerminalSpec | undefined): void {
  const reportTerminalLaunchError = (cause: unknown) => reportFailure(surface, 'terminal', cause)
  try {
    if (!spec) throw desktopError('terminal profile is not configured')
    // The package manager's shims build native modules against this version.
    if (!process.versions.electron) throw desktopError('the terminal requires the Electron runtime version')
    throw desktopError(`the terminal is unavailable on ${process.platform}`)
  } catch (cause) {
    reportTerminalLaunchError(cause)
  }
}
