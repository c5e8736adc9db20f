/*
 * Mounts the single disk image of a folder, hands the paths of its bundle to the caller's check,
 * and unmounts it again. Work on the system goes through functions in the options, which a caller
 * can replace; `diskImageOptions` supplies the real ones. After the image is chosen, failures are
 * gathered in the order they happen and thrown together at the end.
 */
import { mkdtempSync, readdirSync, rmdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { DESKTOP_PRODUCT_NAME } from '../../../src/base/identity.ts'
import { runChildSync } from '../../command.ts'
import {
  resolvePackagedArchivePath,
  resolvePackagedExecutablePath,
  resolvePackagedUnpackedRoot,
} from '../gates/layout.ts'
import { type MacUniversalNativeEntry, macUniversalNativeEntries } from '../native/inventory.ts'

export interface DiskImageOptions {
  readonly distDir: string
  readonly productName: string
  readonly nativeEntries: readonly MacUniversalNativeEntry[]
  readonly listDmgs: (folder: string) => readonly string[]
  readonly makeMountPoint: () => string
  /**
   * Must throw when the command fails, because the callers here read no result.
   */
  readonly run: (command: string, args: readonly string[]) => void
  readonly removeMountPoint: (path: string) => void
}

export interface VerifiedDiskImage {
  readonly appPath: string
  readonly dmgPath: string
}

export function diskImageOptions(distDir: string, mountPrefix: string): DiskImageOptions {
  return {
    distDir,
    productName: DESKTOP_PRODUCT_NAME,
    nativeEntries: macUniversalNativeEntries(),
    // Looks at regular files directly in the folder. Links, subfolders and names such as
    // `a.dmg.blockmap` are passed over.
    listDmgs: (folder) =>
      readdirSync(folder, { withFileTypes: true })
        .filter((entry) => entry.isFile() && entry.name.endsWith('.dmg'))
        .map((entry) => join(folder, entry.name)),
    // The random suffix keeps two runs from sharing a mount point.
    makeMountPoint: () => mkdtempSync(join(tmpdir(), mountPrefix)),
    run: (command, args) => runChildSync(command, args, process.cwd(), process.env),
    // Never recursive: after a failed detach the image is still mounted here.
    removeMountPoint: (path) => rmdirSync(path),
  }
}

function bundleLayout(mountPoint: string, productFilename: string) {
  // The mount point takes the place of the packager's output folder, so the shared path functions
  // also work for a mounted image.
  const context = { appOutDir: mountPoint, targetPlatform: 'darwin', packager: { productFilename } }
  const appPath = join(mountPoint, `${productFilename}.app`)
  return {
    appPath,
    infoPlist: join(appPath, 'Contents', 'Info.plist'),
    executable: resolvePackagedExecutablePath(context),
    archive: resolvePackagedArchivePath(context),
    unpackedRoot: resolvePackagedUnpackedRoot(context),
  }
}

export type BundleLayout = ReturnType<typeof bundleLayout>

export function verifyBothSlices({ run }: DiskImageOptions, executable: string): void {
  for (const arch of ['x86_64', 'arm64']) run('lipo', [executable, '-verify_arch', arch])
}

/** Mounts the folder's one image for `verify`. No failure, of a check or of the clean-up, hides another. */
export function verifyDiskImage(
  options: DiskImageOptions,
  names: { readonly verification: string; readonly image: string },
  verify: (bundle: BundleLayout) => void,
): VerifiedDiskImage {
  const { distDir, productName, run } = options
  const images = options.listDmgs(distDir)
  const [dmgPath] = images
  // Checked before the mount point exists, so this error leaves nothing to clean up.
  if (dmgPath === undefined || images.length > 1) {
    throw new Error(`${names.verification} requires exactly one DMG in ${distDir}; found ${images.length}`)
  }

  const failures: unknown[] = []
  // Keeps the error and answers false in place of throwing, so that the later steps still run.
  const succeeds = (step: () => void): boolean => {
    try {
      step()
      return true
    } catch (cause) {
      failures.push(cause)
      return false
    }
  }

  const mountPoint = options.makeMountPoint()
  const bundle = bundleLayout(mountPoint, productName)
  const attach = ['attach', dmgPath, '-mountpoint', mountPoint, '-nobrowse', '-readonly']
  // Without a mounted image there is nothing to verify or detach. Once it is mounted, detach runs
  // even if the verification failed.
  if (succeeds(() => run('hdiutil', attach))) {
    succeeds(() => verify(bundle))
    succeeds(() => run('hdiutil', ['detach', mountPoint]))
  }
  // Must come after detach, since the folder can only be removed when it is empty.
  succeeds(() => options.removeMountPoint(mountPoint))

  if (failures.length > 0) {
    throw new AggregateError(failures, `failed to verify ${names.image} ${basename(dmgPath)}`)
  }
  return { appPath: bundle.appPath, dmgPath }
}
