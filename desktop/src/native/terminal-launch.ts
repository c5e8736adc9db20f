/*
 * Gathers what the desktop terminal needs, such as the app's executable, the bundled scripts,
 * versions and state directory, and opens it for the configured profile. Errors go to the user as
 * a dialog instead of to the caller.
 */
import { spawn } from 'node:child_process'
import { app } from 'electron'
import { desktopProductVersion, outputPath } from '../base/package-paths.ts'
import { desktopError } from '../contracts/errors.ts'
import type { DesktopTerminalSpec } from '../contracts/runtime.ts'
import { packagedDependencyPath } from '../profiles/resolution/packaged-runtime-path.ts'
import { desktopTerminalStateDirectory, openDesktopTerminal } from '../terminal/profile-terminal/launch.ts'
import { type RuntimeSurface, reportFailure } from './runtime-dialogs.ts'

/** Never throws: a failure is shown to the user. */
export function launchTerminal(surface: RuntimeSurface, spec: DesktopTerminalSpec | undefined): void {
  // Serves two paths: the `catch` below for what is thrown right here, and `onLaunchError` for
  // failures reported by the launch itself.
  const reportTerminalLaunchError = (cause: unknown) => reportFailure(surface, 'terminal', cause)
  try {
    if (!spec) throw desktopError('terminal profile is not configured')
    // The package manager's shims build native modules against this version.
    const shellPlatformVersion = process.versions.electron
    if (!shellPlatformVersion) throw desktopError('the terminal requires the Electron runtime version')
    // `spec` is spread first, so the values listed after it win over fields of the same name.
    openDesktopTerminal({
      ...spec,
      platform: process.platform,
      appExecutable: process.execPath,
      tovuBootstrapPath: outputPath('desktop-cli.js'),
      pnpmBinPath: packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs'),
      shellPlatformVersion,
      productVersion: desktopProductVersion(),
      stateDir: desktopTerminalStateDirectory(app.getPath('userData'), spec.profileName),
      spawn,
      onLaunchError: reportTerminalLaunchError,
    })
  } catch (cause) {
    reportTerminalLaunchError(cause)
  }
}
