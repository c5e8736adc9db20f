import { basename, dirname, join } from 'node:path'
import { desktopError } from '../contracts/errors.ts'
import { isRecord } from '../contracts/records.ts'
import { readJsonFile } from './json-file.ts'

// Built, this module lies directly in `lib`; under test it runs from `src/base`.
const here = import.meta.dirname
const packageRoot = basename(here) === 'lib' ? dirname(here) : dirname(dirname(here))

/** A file shipped with the package, such as its manifest, its patch layer or an icon. */
export function packagePath(...segments: string[]): string {
  return join(packageRoot, ...segments)
}

/** A build output, such as the Host's entry or a page document. */
export function outputPath(...segments: string[]): string {
  return packagePath('lib', ...segments)
}

/** The version of this package, which is the product's version. */
export function desktopProductVersion(
  refuse = () => desktopError('package.json has no product version'),
): string {
  const manifest = readJsonFile(packagePath('package.json'))
  if (isRecord(manifest) && typeof manifest.version === 'string') return manifest.version
  throw refuse()
}
