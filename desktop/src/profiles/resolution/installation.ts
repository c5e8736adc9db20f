import { pathToFileURL } from 'node:url'
import { outputPath, packagePath } from '../../base/package-paths.ts'

/** This package's manifest, from which the packages of the installation are looked up. */
export function desktopInstallAnchor(): string {
  return packagePath('package.json')
}

export const DESKTOP_PACKAGE_URL = pathToFileURL(desktopInstallAnchor()).href

/** The module on whose behalf a request is resolved when the installation is to answer it. */
export const DESKTOP_ENTRY_URL = pathToFileURL(outputPath('index.js')).href
