// What the unsigned and the signed universal disk image have in common.
import { rmSync } from 'node:fs'
import { PACKAGE_ROOT } from '../package-root.ts'
import { prepareMacPackageRuntime } from './native/mac-universal.ts'

export interface MacImageSteps {
  readonly outputDir: string
  readonly resetOutput: () => void
  readonly prepareRuntime: () => void
}

export function macImageSteps(outputDir: string): MacImageSteps {
  return {
    outputDir,
    resetOutput: () => rmSync(outputDir, { recursive: true, force: true }),
    prepareRuntime: () => prepareMacPackageRuntime(PACKAGE_ROOT),
  }
}

/** The packager's arguments. `signing` holds the settings in which the two images differ. */
export function macImageArguments(outputDir: string, signing: readonly string[]): string[] {
  return [
    ...['--mac', 'dmg', '--universal', '--publish', 'never'],
    ...signing,
    '--config.npmRebuild=false',
    `--config.directories.output=${outputDir}`,
  ]
}
