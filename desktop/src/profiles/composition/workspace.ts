// Plugin installs and the resolve hook rely on one layout of a profile's packages: hoisted, and without
// peers installed automatically, which would put a second copy of the framework into the profile.
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { readProfileManifest } from '@tarnel-ai/tovu-app-boot'
import { type Document, isMap } from 'yaml'
import { INSTALLED_PACKAGES_FOLDER } from '../../base/application-archive.ts'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { readFileSync } from '../../base/patient-files.ts'
import { replaceFile } from '../../base/state-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import { parseYamlDocument } from './yaml-document.ts'

const WORKSPACE_FILE = 'pnpm-workspace.yaml'
const FRESH_WORKSPACE = 'packages:\n  - .\n\nnodeLinker: hoisted\nautoInstallPeers: false\n'
/** As the package manager makes it. Checkpoints compare the mode too. */
const FRESH_WORKSPACE_MODE = 0o644
const OLDEST_COMPATIBLE_PNPM = 10

/** Brings the workspace document to that layout, keeping all else in it. Returns whether it had to write. */
export function reconcileProfileWorkspace(profileDir: string): boolean {
  const path = join(profileDir, WORKSPACE_FILE)
  if (!existsSync(path)) {
    statSync(profileDir) // fails for a missing profile, which is not created here
    replaceFile(path, FRESH_WORKSPACE, { mode: FRESH_WORKSPACE_MODE })
    return true
  }
  const document = readPnpmDocument(path)
  const corrections = Object.entries({
    ...(!document.has('packages') && { packages: ['.'] }),
    ...(document.get('nodeLinker') !== 'hoisted' && { nodeLinker: 'hoisted' }),
    ...(document.get('autoInstallPeers') !== false && { autoInstallPeers: false }),
  })
  if (corrections.length === 0) return false
  for (const [key, value] of corrections) document.set(key, value)
  replaceFile(path, document.toString(), { mode: statSync(path).mode & 0o777 })
  return true
}

/** Whether the installed packages were laid out under other rules, and must be installed again. */
export function profileRequiresDependencyMigration(
  profileDir: string,
  workspaceWritten: boolean,
  platform: NodeJS.Platform,
): boolean {
  const { dependencies } = readProfileManifest(DESKTOP_PACKAGE_NAME, profileDir)
  const storeLimit = virtualStoreLimit(profileDir, platform)
  const hasDependencies = isRecord(dependencies) && Object.keys(dependencies).length > 0
  const packagesFolder = join(profileDir, INSTALLED_PACKAGES_FOLDER)
  if (!hasDependencies && !existsSync(packagesFolder)) return false

  const lockfile = join(profileDir, 'pnpm-lock.yaml')
  const lockfileCompatible = existsSync(lockfile)
    ? readPnpmState(lockfile)?.getIn(['settings', 'autoInstallPeers']) === false
    : !hasDependencies
  return workspaceWritten || !lockfileCompatible || !isCompatibleInstall(packagesFolder, storeLimit)
}

function isCompatibleInstall(packagesFolder: string, storeLimit: number): boolean {
  const modules = readPnpmState(join(packagesFolder, '.modules.yaml'))
  const major = /^pnpm@(\d+)(?:\.|$)/.exec(String(modules?.get('packageManager')))?.[1]
  return (
    modules?.get('nodeLinker') === 'hoisted' &&
    modules.get('virtualStoreDirMaxLength') === storeLimit &&
    Number(major) >= OLDEST_COMPATIBLE_PNPM
  )
}

function virtualStoreLimit(profileDir: string, platform: NodeJS.Platform): number {
  const workspace: Record<string, unknown> = readPnpmDocument(join(profileDir, WORKSPACE_FILE)).toJS()
  const { virtualStoreDirMaxLength: limit = platform === 'win32' ? 60 : 120 } = workspace
  if (typeof limit === 'number' && Number.isInteger(limit) && limit >= 0) return limit
  throw desktopError(`${WORKSPACE_FILE} virtualStoreDirMaxLength must be a non-negative integer`)
}

/** The package manager's own files never fail a start: whatever is wrong with them, an install mends. */
function readPnpmState(path: string): Document | undefined {
  return attempt(() => readPnpmDocument(path))
}

function readPnpmDocument(path: string): Document {
  const document = parseYamlDocument(readFileSync(path, 'utf8'), `Profile pnpm document at ${path}`)
  if (!isMap(document.contents)) throw desktopError(`Profile pnpm document ${path} must hold a YAML map`)
  return document
}
