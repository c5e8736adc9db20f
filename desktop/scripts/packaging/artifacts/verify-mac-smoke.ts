/*
 * Checks the bundle in a macOS disk image for missing or empty files, execute permission and
 * processor architectures. `verifyMacSmoke` passes these checks to `verifyDiskImage` as a
 * callback, the application first and then the native files; the first that fails throws and ends
 * the callback, and the image is still detached. File facts come through the options, as the
 * commands do.
 */
import { existsSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { errorMessage } from '../../../src/contracts/errors.ts'
import { runCommand } from '../../command.ts'
import { PACKAGE_ROOT } from '../../package-root.ts'
import { isSpawnHelper } from '../native/inventory.ts'
import {
  type BundleLayout,
  type DiskImageOptions,
  diskImageOptions,
  type VerifiedDiskImage,
  verifyBothSlices,
  verifyDiskImage,
} from './disk-image.ts'

export const MAC_SMOKE_FOLDER = join(PACKAGE_ROOT, 'dist', 'mac-smoke')

interface FileFacts {
  readonly size: number
  readonly isFile: boolean
  readonly mode: number
}

export interface MacSmokeVerificationOptions extends DiskImageOptions {
  readonly exists: (path: string) => boolean
  readonly stat: (path: string) => FileFacts
}

/**
 * The default also covers an undefined argument, so the script uses the standard folder when none
 * is given.
 */
export function macSmokeVerificationOptions(distDir = MAC_SMOKE_FOLDER): MacSmokeVerificationOptions {
  return {
    ...diskImageOptions(resolve(distDir), 'tovu-desktop-dmg-smoke-'),
    exists: existsSync,
    stat: (path) => {
      // Follows links, so a link is judged by the file it points to.
      const stats = statSync(path)
      return { size: stats.size, isFile: stats.isFile(), mode: stats.mode }
    },
  }
}

/** Checks the structure of the unsigned universal application, without starting it. */
export function verifyMacSmoke(options = macSmokeVerificationOptions(process.argv[2])): VerifiedDiskImage {
  // The first name begins the message about the number of images, the second ends "failed to
  // verify".
  const names = { verification: 'macOS DMG smoke verification', image: 'macOS smoke DMG' }
  return verifyDiskImage(options, names, (bundle) => {
    verifyApplication(options, bundle)
    verifyNativeFiles(options, bundle)
  })
}

function verifyApplication(options: MacSmokeVerificationOptions, bundle: BundleLayout): void {
  const { exists, stat, run } = options
  const { infoPlist, executable, archive } = bundle
  const executableFolder = dirname(executable)
  check(exists(infoPlist), `packaged application is missing ${infoPlist}`)
  run('plutil', ['-lint', infoPlist])

  check(exists(executableFolder), `packaged application is missing ${executableFolder}`)
  // Asked before `stat`, which would throw its own error for a missing file.
  check(exists(executable), `packaged application is missing its main executable: ${executable}`)
  const facts = stat(executable)
  check(
    hasContent(facts) && isExecutable(facts),
    `packaged application has an invalid main executable: ${executable}`,
  )
  verifyBothSlices(options, executable)

  check(exists(archive), `packaged application is missing ${archive}`)
  check(hasContent(stat(archive)), `packaged application archive is empty: ${archive}`)
}

function verifyNativeFiles(options: MacSmokeVerificationOptions, bundle: BundleLayout): void {
  const { exists, stat, run } = options
  for (const entry of options.nativeEntries) {
    const path = join(bundle.unpackedRoot, entry.path)
    check(exists(path), `universal application is missing ${path}`)
    const facts = stat(path)
    check(hasContent(facts), `universal application has an invalid native file: ${path}`)
    // Only the spawn-helper needs execute bits; another native file passes with mode 644.
    check(
      !isSpawnHelper(entry) || isExecutable(facts),
      `universal application has a non-executable spawn-helper of the pseudo-terminal addon: ${path}`,
    )
    // A native file is checked for its one listed architecture, while the main executable must
    // hold both.
    run('lipo', [path, '-verify_arch', entry.arch])
  }
}

function hasContent({ isFile, size }: FileFacts): boolean {
  return isFile && size > 0
}

function isExecutable({ mode }: FileFacts): boolean {
  // One execute bit is enough, whether for owner, group or others: 0o755 leaves 0o111, while 0o644
  // leaves 0.
  return (mode & 0o111) !== 0
}

function check(holds: boolean, failure: string): void {
  if (!holds) throw new Error(failure)
}

// True only when the script is started directly, so importing it verifies nothing.
if (import.meta.main) {
  await runCommand(() => {
    try {
      console.log(`macOS DMG smoke verification passed: ${verifyMacSmoke().dmgPath}`)
    } catch (cause) {
      if (!(cause instanceof AggregateError)) throw cause
      // The aggregate's own message names only the image, so the reasons are added below it, each
      // on an indented line.
      throw new Error([cause.message, ...cause.errors.map(errorMessage)].join('\n  '))
    }
  })
}
