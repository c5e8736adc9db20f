/*
 * Checks a finished macOS release image and fails if the application inside would not be accepted
 * as signed and notarized. The shared disk image code supplies the paths within the image to a
 * callback, which puts them through Apple's command-line tools in turn. It can be run by itself on
 * a given folder, and the release command runs it as its last step.
 */
import { join, resolve } from 'node:path'
import { runCommand } from '../../command.ts'
import { PACKAGE_ROOT } from '../../package-root.ts'
import {
  type DiskImageOptions,
  diskImageOptions,
  type VerifiedDiskImage,
  verifyBothSlices,
  verifyDiskImage,
} from '../artifacts/disk-image.ts'

export const MAC_RELEASE_FOLDER = join(PACKAGE_ROOT, 'dist', 'mac-release')

export type MacReleaseVerificationOptions = DiskImageOptions

/**
 * A relative folder is resolved against the current directory. An omitted argument arrives as
 * undefined and selects the default folder.
 */
function macReleaseVerificationOptions(distDir = MAC_RELEASE_FOLDER): MacReleaseVerificationOptions {
  return diskImageOptions(resolve(distDir), 'tovu-desktop-dmg-')
}

/** Asks what a user's Mac will ask: the slices, the signature, Gatekeeper and the notarization ticket. */
export function verifyMacRelease(options: MacReleaseVerificationOptions): VerifiedDiskImage {
  const { run } = options
  const names = { verification: 'macOS release verification', image: 'macOS release DMG' }
  return verifyDiskImage(options, names, ({ appPath, executable, unpackedRoot }) => {
    verifyBothSlices(options, executable)
    // Each native file is checked for its own listed architecture, since it need not hold both
    // slices as the main executable does.
    for (const { path, arch } of options.nativeEntries) {
      run('lipo', [join(unpackedRoot, path), '-verify_arch', arch])
    }
    run('codesign', ['--verify', '--deep', '--strict', '--verbose=2', appPath])
    run('spctl', ['--assess', '--type', 'execute', '--verbose=4', appPath])
    // Looks for a ticket attached to the application itself, which lets a Mac confirm the
    // notarization while offline.
    run('xcrun', ['stapler', 'validate', appPath])
  })
}

if (import.meta.main) {
  await runCommand(() => {
    const { dmgPath } = verifyMacRelease(macReleaseVerificationOptions(process.argv[2]))
    console.log(`macOS release verification passed: ${dmgPath}`)
  })
}
