import { rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type ChildRunner, runChildSync, runCommand } from '../../command.ts'
import { OUTPUT_ROOT, PACKAGE_ROOT } from '../../package-root.ts'
import { packagerEnvironment, withoutSigningCredentials } from '../environment.ts'
import { type MacImageSteps, macImageArguments, macImageSteps } from '../mac-image.ts'
import { adaptMacReleaseEnvironment } from './credentials.ts'
import { assertMacReleaseReady, describePreflight, listCodeSigningIdentities } from './preflight.ts'
import { MAC_RELEASE_FOLDER } from './verify-mac-release.ts'

export interface MacReleaseOptions extends MacImageSteps {
  readonly env: NodeJS.ProcessEnv
  readonly platform: NodeJS.Platform
  readonly desktopRoot: string
  readonly cleanBuild: () => void
  readonly listCodeSigningIdentities: (env: NodeJS.ProcessEnv) => string
  readonly run: ChildRunner
  readonly log: (line: string) => void
}

const VERIFIER = join(import.meta.dirname, 'verify-mac-release.ts')
// With the credentials at hand, npm must run the installed packager and never fetch another.
const INSTALLED_PACKAGER = ['exec', '--no', '--', 'electron-builder']
const SIGNED = ['--config.forceCodeSigning=true', '--config.mac.notarize=true']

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

  // A build leaves the chunks of earlier ones in `lib`, and they would be shipped. The check builds afresh.
  options.cleanBuild()
  run('npm', ['run', 'check'], dirname(desktopRoot), buildEnv)
  options.resetOutput()
  options.prepareRuntime()
  const request = macImageArguments(outputDir, SIGNED)
  run('npm', [...INSTALLED_PACKAGER, ...request], desktopRoot, packagerEnvironment(releaseEnv))
  run(process.execPath, [VERIFIER, outputDir], desktopRoot, buildEnv)
}

function runningReleaseOptions(): MacReleaseOptions {
  return {
    env: process.env,
    platform: process.platform,
    desktopRoot: PACKAGE_ROOT,
    cleanBuild: () => rmSync(OUTPUT_ROOT, { recursive: true, force: true }),
    listCodeSigningIdentities,
    run: runChildSync,
    log: console.log,
    ...macImageSteps(MAC_RELEASE_FOLDER),
  }
}

if (import.meta.main) await runCommand(() => releaseMac())
