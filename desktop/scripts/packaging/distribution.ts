// The copy of Electron that is packaged.
import { existsSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { desktopError } from '../../src/contracts/errors.ts'
import { runChildSync, toolEntry } from '../command.ts'
import { PACKAGE_ROOT } from '../package-root.ts'
import { resolveRuntimePackageRoot } from './closure/installed-packages.ts'
import { withoutSigningCredentials } from './environment.ts'

/** The native-module ABI of the pinned Electron release. */
export const ELECTRON_ABI = '148'

/** Electron's own setting for a distribution other than the installed one. */
export function distributionFolder(env: NodeJS.ProcessEnv): string {
  return resolve(env.ELECTRON_OVERRIDE_DIST_PATH || join(resolveRuntimePackageRoot('electron'), 'dist'))
}

/** Electron's package comes without its distribution. Its installer does nothing once that is there. */
export function installDistribution(env: NodeJS.ProcessEnv, run = runChildSync): void {
  if (env.ELECTRON_OVERRIDE_DIST_PATH) return
  const installer = toolEntry('electron', 'install-electron')
  run(process.execPath, [installer], PACKAGE_ROOT, withoutSigningCredentials(env))
}

/** A custom distribution may bring headers, in `include/node`. Addons are then built against those. */
export function distributionWithHeaders(env: NodeJS.ProcessEnv): string | undefined {
  const folder = env.ELECTRON_OVERRIDE_DIST_PATH
  return folder && existsSync(versionHeader(folder)) ? resolve(folder) : undefined
}

export function distributionAbi(env: NodeJS.ProcessEnv): string {
  const folder = distributionWithHeaders(env)
  if (!folder) return ELECTRON_ABI
  const header = versionHeader(folder)
  const abi = /^#define NODE_MODULE_VERSION (\d+)/m.exec(readFileSync(header, 'utf8'))?.[1]
  if (!abi) throw desktopError(`${header} names no module ABI`)
  return abi
}

function versionHeader(folder: string): string {
  return join(folder, 'include', 'node', 'node_version.h')
}
