import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { readJsonFile } from '../../base/json-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'

/**
 * Where a module of this package finds a file of one of its dependencies, such as `pnpm/bin/pnpm.mjs`.
 * When packaged, that is inside the archive, from which the executable runs scripts as they are.
 */
export function packagedDependencyPath(moduleUrl: string, dependencyEntry: string): string {
  const segments = dependencyEntry.split('/')
  const nameLength = dependencyEntry.startsWith('@') ? 2 : 1
  const malformed = (segment: string) => ['', '.', '..'].includes(segment) || segment.includes('\\')
  if (segments.length < nameLength || segments.some(malformed)) {
    throw desktopError('packaged dependency entry must be a relative POSIX path')
  }
  const root = resolvePackageRoot(moduleUrl, segments.slice(0, nameLength).join('/'))
  return join(root, ...segments.slice(nameLength))
}

function resolvePackageRoot(moduleUrl: string, packageName: string): string {
  const { resolve } = createRequire(moduleUrl)
  try {
    return dirname(resolve(`${packageName}/package.json`))
  } catch (cause) {
    // A package need not export its manifest, but its main entry lies somewhere below it.
    const mainEntry = attempt(() => resolve(packageName))
    const root = mainEntry && enclosingPackage(dirname(mainEntry), packageName)
    if (!root) throw cause
    return root
  }
}

function enclosingPackage(folder: string, packageName: string): string | undefined {
  const manifest = attempt(() => readJsonFile(join(folder, 'package.json')))
  if (isRecord(manifest) && manifest.name === packageName) return folder
  return dirname(folder) === folder ? undefined : enclosingPackage(dirname(folder), packageName)
}
