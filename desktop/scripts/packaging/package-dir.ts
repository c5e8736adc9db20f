// Packages the built application, unsigned and unpacked, for the platform that this runs on.
import { type SpawnSyncOptions, spawnSync } from 'node:child_process'
import { PACKAGE_ROOT } from '../package-root.ts'
import { distributionFolder, installDistribution } from './distribution.ts'
import { unsignedDirectoryBuildEnvironment } from './environment.ts'
import { packagerEntry } from './packager.ts'

/**
 * Frozen because the list is exported and spread into each build. Setting forceCodeSigning to
 * false lets electron-builder finish without a signature, and a null mac identity keeps it from
 * looking for one in the keychain.
 */
export const UNSIGNED_DIRECTORY_BUILD_ARGS: readonly string[] = Object.freeze([
  '--dir',
  '--publish',
  'never',
  '--config.forceCodeSigning=false',
  '--config.mac.identity=null',
  '--config.mac.notarize=false',
  '--config.win.signExecutable=false',
])

export interface PackageDirectoryOptions {
  readonly env?: NodeJS.ProcessEnv
  readonly cwd?: string
  readonly packagerEntry?: string
  readonly distribution?: string
  readonly nodeExecutable?: string
  readonly spawn?: (
    command: string,
    args: readonly string[],
    options: SpawnSyncOptions,
  ) => { error?: Error; status: number | null }
}

export function packageDirectory(options: PackageDirectoryOptions = {}): void {
  const {
    env = process.env,
    cwd = PACKAGE_ROOT,
    nodeExecutable = process.execPath,
    spawn = spawnSync,
  } = options
  // An empty string counts as unset here, so the output override is left out and the packager's
  // configured folder applies.
  const output = env.TOVU_PACKAGER_OUTPUT_DIR
  // The entry script must come first, since Node runs its first argument and passes on the rest.
  const args = [
    options.packagerEntry ?? packagerEntry(),
    ...UNSIGNED_DIRECTORY_BUILD_ARGS,
    // Named even when it is the installed one, so that the packager downloads none.
    `--config.electronDist=${options.distribution ?? distributionFolder(env)}`,
    ...(output ? [`--config.directories.output=${output}`] : []),
  ]
  const { error, status } = spawn(nodeExecutable, args, {
    cwd,
    env: unsignedDirectoryBuildEnvironment(env),
    stdio: 'inherit',
  })
  // spawnSync reports a failed start in error instead of throwing. It is checked first because
  // status is then null and would hide the cause.
  if (error) throw error
  // A child ended by a signal has a null status, so it fails here too.
  if (status !== 0) throw new Error(`the electron-builder directory build exited with ${status}`)
}

if (import.meta.main) {
  installDistribution(process.env)
  packageDirectory()
}
