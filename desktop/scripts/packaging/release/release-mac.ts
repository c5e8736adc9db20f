import { rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type ChildRunner, runChildSync, runCommand } from '../../command.ts'
import { PACKAGE_ROOT } from '../../package-root.ts'
import { packagerEnvironment, withoutSigningCredentials } from '../environment.ts'
import { prepareMacPackageRuntime } from '../native/mac-universal.ts'
import { adaptMacReleaseEnvironment } from './credentials.ts'
import { assertMacReleaseReady, describePreflight, listCodeSigningIdentities } from './preflight.ts'
import { MAC_RELEASE_FOLDER } from './verify-mac-release.ts'

export interface MacReleaseOptions {
  readonly env: NodeJS.ProcessEnv
  readonly platform: NodeJS.Platform
  readonly desktopRoot: string
  readonly outputDir: string
  readonly resetOutput: () => void
  readonly listCodeSigningIdentities: (env: NodeJS.ProcessEnv) => string
  readonly run: ChildRunner
  readonly log: (line: string) => void
  readonly prepareRuntime: () => void
}

const VERIFIER = join(import.meta.dirname, 'verify-mac-release.ts')

/** Builds the signed and notarized universal disk image. Only the packager ever sees a credential. */
export function releaseMac(options: MacReleaseOptions = runningReleaseOptions()): void {
  const { platform, desktopRoot, outputDir, run } = options
  const releaseEnv = adaptMacReleaseEnvironment(options.env)
  const buildEnv = withoutSigningCredentials(releaseEnv)
  const ready = assertMacReleaseReady({
    env: releaseEnv,
    platform,
    listCodeSigningIdentities: () => options.listCodeSigningIdentities(buildEnv),
  })
  options.log(describePreflight(ready))

  run('npm', ['run', 'check'], dirname(desktopRoot), buildEnv)
  options.resetOutput()
  options.prepareRuntime()
  run('npm', packagerArguments(outputDir), desktopRoot, packagerEnvironment(releaseEnv))
  run(process.execPath, [VERIFIER, outputDir], desktopRoot, buildEnv)
}

function packagerArguments(outputDir: string): string[] {
  return [
    // With the credentials at hand, npm must run the installed packager and never fetch another.
    ...['exec', '--no', '--', 'electron-builder'],
    ...['--mac', 'dmg', '--universal', '--publish', 'never'],
    '--config.forceCodeSigning=true',
    '--config.mac.notarize=true',
    '--config.npmRebuild=false',
    `--config.directories.output=${outputDir}`,
  ]
}

function runningReleaseOptions(): MacReleaseOptions {
  return {
    env: process.env,
    platform: process.platform,
    desktopRoot: PACKAGE_ROOT,
    outputDir: MAC_RELEASE_FOLDER,
    resetOutput: () => rmSync(MAC_RELEASE_FOLDER, { recursive: true, force: true }),
    listCodeSigningIdentities,
    run: runChildSync,
    log: console.log,
    prepareRuntime: () => prepareMacPackageRuntime(PACKAGE_ROOT),
  }
}

if (import.meta.main) await runCommand(() => releaseMac())
