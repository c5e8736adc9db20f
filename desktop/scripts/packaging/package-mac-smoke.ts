// Builds an unsigned universal disk image, which exercises the macOS packaging without signing material.
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { runCommand } from '../command.ts'
import { unsignedDirectoryBuildEnvironment, withoutSigningCredentials } from './environment.ts'
import { prepareMacPackageRuntime } from './native/mac-universal.ts'
import {
  assertSupportedNode,
  hasPackageGatePassed,
  type PackagingHost,
  packageGateArguments,
  runningHost,
} from './packager.ts'

export interface MacSmokePackageOptions extends PackagingHost {
  readonly outputDir: string
  readonly resetOutput: () => void
  readonly prepareRuntime: () => void
  readonly verifier: string
}

function createMacSmokePackageOptions(): MacSmokePackageOptions {
  const host = runningHost()
  const outputDir = join(host.desktopRoot, 'dist', 'mac-smoke')
  return {
    ...host,
    outputDir,
    resetOutput: () => rmSync(outputDir, { recursive: true, force: true }),
    prepareRuntime: () => prepareMacPackageRuntime(host.desktopRoot),
    verifier: join(import.meta.dirname, 'artifacts', 'verify-mac-smoke.ts'),
  }
}

export function packageMacSmoke(options = createMacSmokePackageOptions()): void {
  const { env, arch, desktopRoot, nodeExecutable, outputDir, run, log } = options
  if (options.platform !== 'darwin') throw new Error('macOS DMG smoke must be built on a native macOS host')
  if (arch !== 'x64' && arch !== 'arm64') {
    throw new Error(`macOS DMG smoke requires an x64 or arm64 Node; found ${arch}`)
  }
  assertSupportedNode(options.nodeVersion)

  const gateEnv = withoutSigningCredentials(env)
  log('Building an unsigned macOS DMG smoke; signing and notarization are release-only steps.')
  if (hasPackageGatePassed(env)) log('Skipping the macOS package preflight; the package gate already passed.')
  else run('npm', packageGateArguments('mac'), options.workspaceRoot, gateEnv)

  options.resetOutput()
  options.prepareRuntime()
  const target = ['--mac', 'dmg', '--universal', '--publish', 'never']
  const settings = [
    '--config.mac.notarize=false',
    '--config.npmRebuild=false',
    `--config.directories.output=${outputDir}`,
  ]
  const packagerEnv = unsignedDirectoryBuildEnvironment(env)
  run(nodeExecutable, [options.packagerEntry, ...target, ...settings], desktopRoot, packagerEnv)
  run(nodeExecutable, [options.verifier, outputDir], desktopRoot, gateEnv)
}

if (import.meta.main) await runCommand(() => packageMacSmoke())
