// The framework lets profiles reach the installation through links in `profiles/node_modules`. A packaged
// build does that with the resolve hook instead, and clears away what earlier releases linked there.
import { type Dirent, readdirSync, readlinkSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { healProfilesModuleFallback, type Profile } from '@tarnel-ai/tovu-app-boot'
import { INSTALLED_PACKAGES_FOLDER, isArchivePath, isInsideArchive } from '../../base/application-archive.ts'
import { readJsonFile } from '../../base/json-file.ts'
import { rmdirSync, unlinkSync } from '../../base/patient-files.ts'
import { removeTree } from '../../base/remove-tree.ts'
import { attempt } from '../../contracts/attempt.ts'
import { isRecord } from '../../contracts/records.ts'
import { manifestSection } from '../catalog/bundles.ts'
import { withArchiveModuleResolver } from '../resolution/archive-module-resolver-state.ts'
import { desktopInstallAnchor } from '../resolution/installation.ts'
import { filePathOf } from '../resolution/module-paths.ts'
import { MAX_MANIFEST_BYTES } from '../resolution/package-overlay.ts'

/**
 * An unpackaged build hands over to the framework at once. In a packaged one the old links go
 * first, and the framework's healing then runs within the archive resolver, so the order of the
 * last two calls matters.
 */
export async function healDesktopProfileModuleFallback(home: string, profile?: Profile): Promise<void> {
  const installAnchor = desktopInstallAnchor()
  const heal = () => healProfilesModuleFallback({ installAnchor, home, ...(profile && { profile }) })
  if (!isInsideArchive(installAnchor)) return heal()
  removeObsoleteDesktopSharedModuleFallback(home)
  await withArchiveModuleResolver(heal)
}

/** Removes only what points into an application archive, and returns how much. Never throws. */
export function removeObsoleteDesktopSharedModuleFallback(home: string): number {
  let removed = 0
  for (const entry of entriesOf(join(home, 'profiles', INSTALLED_PACKAGES_FOLDER))) {
    const isScope = entry.isDirectory() && entry.name.startsWith('@')
    const packages = isScope ? entriesOf(pathOf(entry)) : [entry]
    // An entry that throws, such as a folder without a `package.json`, counts as not removed and
    // does not keep the others from being looked at.
    const count = packages.filter((candidate) => attempt(() => removeIfObsolete(candidate))).length
    // Fails, as it should, while the scope holds anything else.
    if (isScope && count > 0) attempt(() => rmdirSync(pathOf(entry)))
    removed += count
  }
  return removed
}

function removeIfObsolete(entry: Dirent): boolean {
  const path = pathOf(entry)
  // A link's target may be relative, so it is resolved from the link's own folder. A link is not a
  // directory to `Dirent`, so `removeTree` is not reached through one.
  if (entry.isSymbolicLink() && isArchivePath(resolve(entry.parentPath, readlinkSync(path)))) unlinkSync(path)
  else if (entry.isDirectory() && isGeneratedProxy(path)) removeTree(path)
  else return false
  return true
}

/**
 * A single target outside the archive is enough to keep the folder. The size is checked before the
 * manifest is read, so an oversized one is not loaded.
 */
function isGeneratedProxy(folder: string): boolean {
  const manifestPath = join(folder, 'package.json')
  if (statSync(manifestPath).size > MAX_MANIFEST_BYTES) return false
  const { targets } = manifestSection(readJsonFile(manifestPath), 'moduleFallback')
  const urls = isRecord(targets) ? Object.values(targets) : []
  // `every` is true of an empty list, so without the length check a package that names no targets
  // would be deleted.
  return (
    urls.length > 0 && urls.every((url) => typeof url === 'string' && isArchivePath(filePathOf(url) ?? ''))
  )
}

/**
 * A folder that is missing or cannot be read counts as empty, which covers a home without
 * profiles.
 */
function entriesOf(folder: string): Dirent[] {
  return attempt(() => readdirSync(folder, { withFileTypes: true })) ?? []
}

function pathOf(entry: Dirent): string {
  return join(entry.parentPath, entry.name)
}
