/*
 * Confirms that `dist` holds an installer and an unpacked application, both in the form of a
 * Windows executable. Neither is started, and the installer is not unpacked.
 */
import { join } from 'node:path'
import { runCommand } from '../../command.ts'
import { assertPortableExecutable } from './portable-executable.ts'
import {
  WINDOWS_APPLICATION_FOLDER,
  WINDOWS_EXECUTABLE_FILE,
  WINDOWS_INSTALLER_FILE,
  type WindowsVerificationOptions,
  windowsVerificationOptions,
} from './windows-artifacts.ts'

export type WindowsInstallerVerificationOptions = WindowsVerificationOptions

export interface WindowsInstallerArtifacts {
  readonly installerPath: string
  readonly applicationPath: string
}

export function verifyWindowsInstaller({
  desktopRoot,
}: WindowsInstallerVerificationOptions): WindowsInstallerArtifacts {
  const installerPath = join(desktopRoot, 'dist', WINDOWS_INSTALLER_FILE)
  const applicationPath = join(desktopRoot, 'dist', WINDOWS_APPLICATION_FOLDER, WINDOWS_EXECUTABLE_FILE)
  // The installer goes first, so its fault is the one reported when both are bad. A missing file
  // surfaces as the error of `statSync`, which names the path.
  assertPortableExecutable(installerPath, 'Windows NSIS installer')
  assertPortableExecutable(applicationPath, 'unpacked Windows application')
  return { installerPath, applicationPath }
}

if (import.meta.main) {
  await runCommand(() => {
    const { installerPath } = verifyWindowsInstaller(windowsVerificationOptions())
    console.log(`Windows installer verification passed: ${installerPath}`)
  })
}
