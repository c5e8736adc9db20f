// Builds the unsigned Windows installer. The portable archive takes the same steps.
import { join } from 'node:path'
import { runCommand } from '../command.ts'
import { unsignedDirectoryBuildEnvironment, withoutSigningCredentials } from './environment.ts'
import { prepareFileLockBinding } from './native/file-lock-binding.ts'
import {
  assertSupportedNode,
  hasPackageGatePassed,
  type PackagingHost,
  packageGateArguments,
  runningHost,
  windowsCommandInterpreter,
} from './packager.ts'

/**
 * With npmRebuild off, the packager does not rebuild native dependencies itself, so whatever
 * native files the package needs must be in place before it starts.
 */
export const UNSIGNED_X64_ARGUMENTS: readonly string[] = [
  ...['--x64', '--publish', 'never'],
  '--config.win.signExecutable=false',
  '--config.npmRebuild=false',
]

export interface WindowsPackageOptions extends PackagingHost {
  readonly commandShell: string
  readonly prepareRuntime: () => void
  readonly verifier: string
}

/**
 * The verifier is the only part that differs between callers: the default checks the installer,
 * and the portable command passes its own script.
 */
export function createWindowsPackageOptions(
  verifier = join(import.meta.dirname, 'artifacts', 'verify-win-installer.ts'),
): WindowsPackageOptions {
  const host = runningHost()
  return {
    ...host,
    commandShell: windowsCommandInterpreter(host.env),
    // Fixed to x64 to agree with the --x64 build argument and with the architecture check in
    // packageWindowsArtifact.
    prepareRuntime: () => prepareFileLockBinding({ platform: 'win32', arch: 'x64' }),
    verifier,
  }
}

/** Through the command interpreter, since npm is a batch file on Windows. */
export function runWindowsPackageGate(
  { run, commandShell, workspaceRoot }: Pick<WindowsPackageOptions, 'run' | 'commandShell' | 'workspaceRoot'>,
  env: NodeJS.ProcessEnv,
): void {
  // The interpreter takes the command after /c as one string, here npm run check:win-package
  // --workspace and the package name. Nothing is quoted, so an argument with a blank in it would
  // be split. /d skips any AutoRun commands set in the registry.
  run(commandShell, ['/d', '/s', '/c', ['npm', ...packageGateArguments('win')].join(' ')], workspaceRoot, env)
}

/**
 * Both Windows commands end up here. The target goes to the packager, while artifact only words
 * the messages; the caller must keep the two in step and supply the matching verifier.
 */
export function packageWindowsArtifact(
  options: WindowsPackageOptions,
  target: 'nsis' | 'zip',
  artifact: 'installer' | 'portable archive',
): void {
  const { env, arch, desktopRoot, nodeExecutable, run, log } = options
  if (options.platform !== 'win32')
    throw new Error(`Windows ${artifact} must be built on a native Windows host`)
  if (arch !== 'x64') throw new Error(`Windows ${artifact} requires an x64 Node; found ${arch}`)
  assertSupportedNode(options.nodeVersion)

  const gateEnv = withoutSigningCredentials(env)
  log(`Building an unsigned Windows x64 ${artifact}; Authenticode is a separate release step.`)
  if (hasPackageGatePassed(env))
    log('Skipping the Windows package preflight; the package gate already passed.')
  else runWindowsPackageGate(options, gateEnv)

  // Runs after the gate and before the packager, which collects the files that this step prepares.
  options.prepareRuntime()
  const request = ['--win', target, ...UNSIGNED_X64_ARGUMENTS]
  run(
    nodeExecutable,
    [options.packagerEntry, ...request],
    desktopRoot,
    unsignedDirectoryBuildEnvironment(env),
  )
  run(nodeExecutable, [options.verifier], desktopRoot, gateEnv)
}

export function packageWindowsInstaller(options = createWindowsPackageOptions()): void {
  packageWindowsArtifact(options, 'nsis', 'installer')
}

// The portable command imports this module, and without this guard that import would build the
// installer as well.
if (import.meta.main) await runCommand(() => packageWindowsInstaller())
