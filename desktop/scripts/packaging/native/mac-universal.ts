import { chmodSync, existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { dependencyClosure } from '../closure/installed-packages.ts'
import { prepareFileLockBinding } from './file-lock-binding.ts'
import {
  isSpawnHelper,
  type MacUniversalNativeEntry,
  macUniversalNativeEntries,
  owningPackage,
} from './inventory.ts'
import { fetchLockedPackages } from './locked-packages.ts'

export interface MacUniversalPreparationOptions {
  readonly desktopRoot: string
  readonly entries: readonly MacUniversalNativeEntry[]
  readonly exists: (path: string) => boolean
  readonly chmod: (path: string, mode: number) => void
}

/** Checks that both slices of every native file are installed, and only then makes the helpers executable. */
export function prepareMacUniversalRuntime(options: MacUniversalPreparationOptions): void {
  const { entries, exists, chmod } = options
  const root = resolve(options.desktopRoot)
  // npm hoists a package to the workspace unless another version is in the way.
  const locate = ({ path }: MacUniversalNativeEntry) =>
    exists(join(root, path)) ? join(root, path) : join(dirname(root), path)

  const missing = entries.map(locate).filter((path) => !exists(path))
  if (missing.length > 0) {
    throw new Error(
      `universal macOS runtime is missing ${missing.length} native file(s): ${missing.join(', ')}`,
    )
  }
  // The install script that would set these bits never runs.
  for (const helper of entries.filter(isSpawnHelper)) chmod(locate(helper), 0o755)
}

function requiredEntries(desktopRoot: string): MacUniversalNativeEntry[] {
  return macUniversalNativeEntries(dependencyClosure(resolve(desktopRoot, 'package.json')))
}

export function prepareInstalledMacUniversalRuntime(desktopRoot: string): void {
  const entries = requiredEntries(desktopRoot)
  prepareMacUniversalRuntime({ desktopRoot, entries, exists: existsSync, chmod: chmodSync })
}

/** All the native preparation that a universal disk image needs. */
export function prepareMacPackageRuntime(desktopRoot: string): void {
  const packages = requiredEntries(desktopRoot).flatMap(({ path }) => owningPackage(path) ?? [])
  fetchLockedPackages(packages, desktopRoot)
  for (const arch of ['arm64', 'x64']) prepareFileLockBinding({ platform: 'darwin', arch, desktopRoot })
  prepareInstalledMacUniversalRuntime(desktopRoot)
}
