import { dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { outputPath } from '../../base/package-paths.ts'

export interface DeploymentPresetRootOptions {
  readonly packagedRoot?: string
  /** A module in the package's `lib`. */
  readonly moduleUrl?: string
}

/** The shipped presets, as real files: a new preset is a recursive copy of one, which cannot read the archive. */
export function deploymentPresetRoot({
  packagedRoot,
  moduleUrl = pathToFileURL(outputPath('profile.js')).href,
}: DeploymentPresetRootOptions = {}): string {
  if (packagedRoot !== undefined) return packagedRoot
  const builtCode = dirname(fileURLToPath(moduleUrl))
  return join(dirname(enclosingArchive(builtCode) ?? builtCode), 'presets')
}

function enclosingArchive(folder: string): string | undefined {
  if (folder.endsWith('.asar')) return folder
  return dirname(folder) === folder ? undefined : enclosingArchive(dirname(folder))
}
