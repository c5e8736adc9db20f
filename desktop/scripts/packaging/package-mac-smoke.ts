// Builds an unsigned universal disk image, which exercises the macOS packaging without signing material.
import { join } from 'node:path'
import { runCommand } from '../command.ts'
import { MAC_SMOKE_FOLDER } from './artifacts/verify-mac-smoke.ts'
import { unsignedDirectoryBuildEnvironment, withoutSigningCredentials } from './environment.ts'
import { type MacImageSteps, macImageArguments, macImageSteps } from './mac-image.ts'
import {
  assertSupportedNode,
  hasPackageGatePassed,
  type PackagingHost,
  packageGateArguments,
  runningHost,
} from './packager.ts'

/**
 * Joins what comes from the process with the steps for one output folder, so that a caller can
 * replace any of them.
 */
export interface MacSmokePackageOptions extends PackagingHost, MacImageSteps {
  readonly verifier: string
}

function createMacSmokePackageOptions(): MacSmokePackageOptions {
  return {
    ...runningHost(),
    ...macImageSteps(MAC_SMOKE_FOLDER),
    verifier: join(import.meta.dirname, 'artifacts', 'verify-mac-smoke.ts'),
  }
}

export function packageMacSmoke(options = createMacSmokePackageOptions()): void {
  const { env, arch, desktopRoot, nodeExecutable, outputDir, run, log } = options
  // The host checks come before the gate and the output reset, so a wrong machine or Node leaves
  // earlier output in place.
  if (options.platform !== 'darwin') throw new Error('macOS DMG smoke must be built on a native macOS host')
  if (arch !== 'x64' && arch !== 'arm64') {
    throw new Error(`macOS DMG smoke requires an x64 or arm64 Node; found ${arch}`)
  }
  assertSupportedNode(options.nodeVersion)

  // Serves both the gate and the verifier. The packager gets its own environment, derived from the
  // full env.
  const gateEnv = withoutSigningCredentials(env)
  log('Building an unsigned macOS DMG smoke; signing and notarization are release-only steps.')
  // The flag is read from the original env, not from gateEnv, so it does not depend on what the
  // credential filter keeps.
  if (hasPackageGatePassed(env)) log('Skipping the macOS package preflight; the package gate already passed.')
  else run('npm', packageGateArguments('mac'), options.workspaceRoot, gateEnv)

  // Comes after the gate: if run throws there, the earlier image has not been cleared. It must
  // also precede the build, whose result goes to the same outputDir.
  options.resetOutput()
  options.prepareRuntime()
  const request = macImageArguments(outputDir, ['--config.mac.notarize=false'])
  run(
    nodeExecutable,
    [options.packagerEntry, ...request],
    desktopRoot,
    unsignedDirectoryBuildEnvironment(env),
  )
  // Gets the same outputDir as the build, so it judges the image just made and not one in a
  // default folder.
  run(nodeExecutable, [options.verifier, outputDir], desktopRoot, gateEnv)
}

if (import.meta.main) await runCommand(() => packageMacSmoke())
