/*
 * Holds the names of the Windows build outputs and the default options of their verifiers, so that
 * the checks agree on where to look.
 */
import { DESKTOP_EXECUTABLE_NAME } from '../../../src/base/identity.ts'
import { PACKAGE_ROOT } from '../../package-root.ts'
import { packageVersion } from '../closure/installed-packages.ts'

// No name carries the version: the release storage keeps each version in a folder of its own.
export const WINDOWS_EXECUTABLE_FILE = `${DESKTOP_EXECUTABLE_NAME}.exe`
export const WINDOWS_INSTALLER_FILE = `${DESKTOP_EXECUTABLE_NAME}-x64-Setup.exe`
export const WINDOWS_PORTABLE_FILE = `${DESKTOP_EXECUTABLE_NAME}-x64-Portable.zip`
export const WINDOWS_APPLICATION_FOLDER = 'win-unpacked'

export interface WindowsVerificationOptions {
  readonly desktopRoot: string
  readonly version: string
}

export function windowsVerificationOptions(): WindowsVerificationOptions {
  // Reads the manifest at once, so a missing version stops a verification before it looks at an
  // artifact.
  return { desktopRoot: PACKAGE_ROOT, version: readPackageVersion(PACKAGE_ROOT) }
}

export function readPackageVersion(root: string): string {
  // A version that is absent, empty or not a string gives this message.
  return packageVersion(root, `desktop package at ${root} has no valid version`)
}
