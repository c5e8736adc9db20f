import { realpathSync } from 'node:fs'
import { findPackageJSON } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { readJsonFile } from '../../../src/base/json-file.ts'
import { desktopError, errorCode } from '../../../src/contracts/errors.ts'
import { isRecord } from '../../../src/contracts/records.ts'
import { packagedDependencyPath } from '../../../src/profiles/resolution/packaged-runtime-path.ts'
import { PACKAGE_ROOT } from '../../package-root.ts'

export type Manifest = Readonly<Record<string, unknown>>

export interface InstalledPackage {
  readonly manifest: Manifest
  /** The path of the manifest. */
  readonly path: string
}

export const DESKTOP_MANIFEST_PATH = join(PACKAGE_ROOT, 'package.json')

export function readManifest(path: string): Manifest {
  const manifest = readJsonFile(path)
  if (!isRecord(manifest)) throw new Error(`${path} is not a package manifest`)
  return manifest
}

/** `failure` replaces the message for a manifest without one. */
export function packageVersion(packageRoot: string, failure?: string): string {
  const path = join(packageRoot, 'package.json')
  const { version } = readManifest(path)
  if (typeof version !== 'string' || version === '') throw new Error(failure ?? `${path} has no version`)
  return version
}

/** The names in one dependency block, sorted. */
export function namesIn(block: unknown): string[] {
  return isRecord(block) ? Object.keys(block).sort() : []
}

/** The nearest copy that the owner's manifest can see, whether or not it exports its own. */
export function loadInstalledPackage(name: string, ownerManifestPath: string): InstalledPackage {
  const found = findPackageJSON(name, ownerManifestPath)
  if (!found) throw new Error(`${name} has no manifest`)
  // A linked package finds its dependencies from where it really lies.
  const path = realpathSync(found)
  return { manifest: readManifest(path), path }
}

export function isNotInstalled(cause: unknown): boolean {
  return errorCode(cause)?.endsWith('MODULE_NOT_FOUND') === true
}

/** The folder in which the file at `importer` finds the package. */
export function resolveRuntimePackageRoot(name: string, importer = DESKTOP_MANIFEST_PATH): string {
  try {
    return packagedDependencyPath(pathToFileURL(importer).href, name)
  } catch (cause) {
    throw desktopError(`cannot locate package root for ${name}`, { cause })
  }
}

/** Every package that the runtime's dependencies name, those of other platforms included. */
export function dependencyClosure(rootManifestPath = DESKTOP_MANIFEST_PATH): ReadonlySet<string> {
  const names = new Set<string>()
  const owners = new Map([[rootManifestPath, readManifest(rootManifestPath)]])
  for (const [owner, { dependencies, optionalDependencies }] of owners) {
    for (const name of [...namesIn(dependencies), ...namesIn(optionalDependencies)]) {
      names.add(name)
      try {
        const { path, manifest } = loadInstalledPackage(name, owner)
        owners.set(path, manifest)
      } catch (cause) {
        if (!isNotInstalled(cause)) throw cause
      }
    }
  }
  return names
}
