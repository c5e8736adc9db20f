// The packager's after-pack hook: refuses a faulty application directory before anything is signed. It only
// reads; the package is run later, once its fuses are set.
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { desktopError } from '../../../src/contracts/errors.ts'
import { PACKAGE_ROOT } from '../../package-root.ts'
import { distributionAbi } from '../distribution.ts'
import { FORBIDDEN_MACOS_UNIVERSAL_ENTRIES } from '../native/inventory.ts'
import { type ArchiveHeaderReader, verifyPackagedArchive } from './archive-index.ts'
import {
  ARCH,
  type PackagedRuntimeContext,
  resolvePackagedArchivePath,
  resolvePackagedUnpackedRoot,
} from './layout.ts'
import { refuseAny } from './refuse-any.ts'
import {
  listDesktopRuntimeEntries,
  REQUIRED_DEPLOYMENT_PRESET_ENTRIES,
  REQUIRED_PACKAGED_RUNTIME_ENTRIES,
  requiredIcons,
  requiredNativeEntries,
} from './required-entries.ts'
import { verifySelectiveUnpackedRuntime } from './selective-unpack.ts'
import {
  listUnpackedRuntimeFiles,
  reportUnpackedRuntime,
  type UnpackedRuntimeFile,
  type UnpackedRuntimeSummary,
} from './unpacked-inventory.ts'

export type FileProbe = (path: string) => boolean
export type UnpackedFileLister = (unpackedRoot: string) => readonly UnpackedRuntimeFile[]
export type DesktopRuntimeLister = (outputFolder: string) => readonly string[]

/** What is read of the context that electron-builder hands over. */
interface AfterPackContext {
  readonly appOutDir: string
  readonly arch: number
  readonly electronPlatformName: string
  readonly packager: {
    readonly projectDir: string
    readonly executableName?: string
    readonly appInfo: { readonly productFilename: string }
  }
}

/**
 * Flattens the hook's context into the shape that the gates share, lifting `productFilename` out
 * of `appInfo`. A refusal rejects the promise, so the inventory line is written only for a
 * directory that has passed.
 */
export async function afterPack(context: AfterPackContext): Promise<void> {
  const { appOutDir, arch, electronPlatformName: targetPlatform } = context
  const { projectDir, executableName, appInfo } = context.packager
  const packager = { projectDir, executableName, productFilename: appInfo.productFilename }
  reportUnpackedRuntime(verifyPackagedRuntime({ appOutDir, arch, targetPlatform, packager }))
}

export default afterPack

/**
 * Runs the gates in a fixed order and stops at the first that throws: archive entries, physical
 * presets, Windows architecture, icons and native files, universal leftovers, and last the exact
 * comparison of the unpacked tree. The optional parameters replace access to the disk. An
 * undefined `readHeader` falls through to the default of `verifyPackagedArchive`.
 */
export function verifyPackagedRuntime(
  context: PackagedRuntimeContext,
  readHeader?: ArchiveHeaderReader,
  exists: FileProbe = existsSync,
  listUnpacked: UnpackedFileLister = listUnpackedRuntimeFiles,
  listOutputs: DesktopRuntimeLister = listDesktopRuntimeEntries,
): UnpackedRuntimeSummary {
  const { targetPlatform, arch } = context
  // Lists the build folder that was the source of the package, not the package itself, so an
  // output that the packager dropped turns up as a missing archive entry.
  const outputs = inventoryOutputs(join(context.packager.projectDir ?? PACKAGE_ROOT, 'lib'), listOutputs)
  const archive = resolvePackagedArchivePath(context)
  const index = verifyPackagedArchive(archive, [...REQUIRED_PACKAGED_RUNTIME_ENTRIES, ...outputs], readHeader)

  // A new preset is a recursive copy of a shipped one, and that copy cannot read inside the archive.
  const resources = dirname(archive)
  // These lie directly in the resources folder, beside the archive. The unpacked root is another
  // place, and the same paths are forbidden there.
  refuseAny(
    REQUIRED_DEPLOYMENT_PRESET_ENTRIES.filter((entry) => !exists(join(resources, entry))),
    `packaged resources at ${resources} are missing the physical deployment presets`,
  )

  // The native entries for Windows are chosen without a look at the architecture, so any other
  // package would be measured against x64 files. An undefined `arch` passes.
  if (targetPlatform === 'win32' && arch !== undefined && arch !== ARCH.x64) {
    throw desktopError(`unsupported Windows package architecture ${arch}; only x64 is configured`)
  }
  const unpacked = resolvePackagedUnpackedRoot(context)
  const isUnpacked = (entry: string) => exists(join(unpacked, entry))
  // Used twice: these icons must exist under the unpacked root, and in the last check they are the
  // only desktop files allowed there.
  const icons = requiredIcons(targetPlatform)
  const physical = [...icons, ...requiredNativeEntries(context, distributionAbi(process.env))]
  refuseAny(
    physical.filter((entry) => !isUnpacked(entry)),
    `packaged runtime at ${unpacked} is missing required physical entries`,
  )
  // The test is turned round here: the filter keeps entries that do exist, where the checks above
  // keep those that do not.
  if (targetPlatform === 'darwin' && arch === ARCH.universal) {
    refuseAny(
      FORBIDDEN_MACOS_UNIVERSAL_ENTRIES.filter(isUnpacked),
      `universal macOS runtime at ${unpacked} contains host-architecture build output`,
    )
  }
  return verifySelectiveUnpackedRuntime(index, unpacked, listUnpacked(unpacked), icons)
}

function inventoryOutputs(folder: string, list: DesktopRuntimeLister): readonly string[] {
  try {
    return list(folder)
  } catch (cause) {
    // The lister's own error stays reachable as `cause`, while the message adds the folder.
    throw desktopError(`failed to inventory desktop build output at ${folder}`, { cause })
  }
}
