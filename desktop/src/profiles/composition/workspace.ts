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
import { attempt, attemptJson } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import { parseYamlDocument, printYamlDocument } from './yaml-document.ts'

const WORKSPACE_FILE = 'pnpm-workspace.yaml'
const FRESH_WORKSPACE = 'packages:\n  - .\n\nnodeLinker: hoisted\nautoInstallPeers: false\n'
/** As the package manager makes it. Checkpoints compare the mode too. */
const FRESH_WORKSPACE_MODE = 0o644
const OLDEST_COMPATIBLE_PNPM = 10

// The YAML parser would be busy for a second with the lockfile of 1,500 packages, so it gets this section alone.
// A document about pnpm's own configuration, which has no settings, may stand before the lockfile's.
const LOCKFILE_SETTINGS = /^settings:.*(?:\r?\n(?:[ \t].*)?)*/m

/** Brings the workspace document to that layout, keeping all else in it. Returns whether it had to write. */
export function reconcileProfileWorkspace(profileDir: string): boolean {
  const path = join(profileDir, WORKSPACE_FILE)
  if (!existsSync(path)) {
    statSync(profileDir) // fails for a missing profile, which is not created here
    replaceFile(path, FRESH_WORKSPACE, { mode: FRESH_WORKSPACE_MODE })
    return true
  }
  const workspace = readWorkspace(profileDir)
  const corrections = {
    ...(!workspace.has('packages') && { packages: ['.'] }),
    ...(workspace.get('nodeLinker') !== 'hoisted' && { nodeLinker: 'hoisted' }),
    ...(workspace.get('autoInstallPeers') !== false && { autoInstallPeers: false }),
  }
  if (Object.keys(corrections).length === 0) return false
  writeWorkspace(profileDir, workspace, corrections)
  return true
}

/** Whether the installed packages were laid out under other rules, and must be installed again. */
export function profileRequiresDependencyMigration(
  profileDir: string,
  workspaceWritten: boolean,
  platform: NodeJS.Platform,
): boolean {
  const { dependencies } = readProfileManifest(DESKTOP_PACKAGE_NAME, profileDir)
  const workspace = readWorkspace(profileDir)
  const storeLimit = virtualStoreLimit(workspace, platform)
  const hasDependencies = isRecord(dependencies) && Object.keys(dependencies).length > 0
  if (!hasDependencies && !existsSync(join(profileDir, INSTALLED_PACKAGES_FOLDER))) return false

  const lockfile = join(profileDir, 'pnpm-lock.yaml')
  const lockfileCompatible =
    workspace.get('lockfile') === false ||
    (existsSync(lockfile) ? isCompatibleLockfile(lockfile) : !hasDependencies)
  return workspaceWritten || !lockfileCompatible || !isCompatibleInstall(profileDir, storeLimit)
}

/**
 * Names the limit of the last install in the workspace when another was expected, as the user's own pnpm
 * configuration may set it. pnpm changes packages only under the limit that they were installed with.
 */
export function adoptInstalledStoreLimit(profileDir: string, platform: NodeJS.Platform): void {
  const workspace = readWorkspace(profileDir)
  const { virtualStoreDirMaxLength } = readInstallRecord(profileDir)
  if (typeof virtualStoreDirMaxLength !== 'number') return
  if (virtualStoreDirMaxLength === virtualStoreLimit(workspace, platform)) return
  writeWorkspace(profileDir, workspace, { virtualStoreDirMaxLength })
}

function isCompatibleLockfile(path: string): boolean {
  const section = attempt(() => readFileSync(path, 'utf8'))?.match(LOCKFILE_SETTINGS)?.[0] ?? ''
  return attempt(() => parseYamlDocument(section, path).getIn(['settings', 'autoInstallPeers'])) === false
}

function isCompatibleInstall(profileDir: string, storeLimit: number): boolean {
  const { nodeLinker, packageManager, virtualStoreDirMaxLength } = readInstallRecord(profileDir)
  const major = /^pnpm@(\d+)(?:\.|$)/.exec(String(packageManager))?.[1]
  return (
    nodeLinker === 'hoisted' &&
    virtualStoreDirMaxLength === storeLimit &&
    Number(major) >= OLDEST_COMPATIBLE_PNPM
  )
}

/** The package manager's own files never fail a start: whatever is wrong with them, an install mends. */
function readInstallRecord(profileDir: string): Record<string, unknown> {
  const path = join(profileDir, INSTALLED_PACKAGES_FOLDER, '.modules.yaml')
  const text = attempt(() => readFileSync(path, 'utf8')) ?? ''
  // It is JSON in all but old or edited files, and the YAML parser is a hundred times slower.
  const record = attemptJson(text) ?? attempt(() => parseYamlDocument(text, path).toJS())
  return isRecord(record) ? record : {}
}

function virtualStoreLimit(workspace: Document, platform: NodeJS.Platform): number {
  const settings: Record<string, unknown> = workspace.toJS()
  const { virtualStoreDirMaxLength: limit = platform === 'win32' ? 60 : 120 } = settings
  if (typeof limit === 'number' && Number.isInteger(limit) && limit >= 0) return limit
  throw desktopError(`${WORKSPACE_FILE} virtualStoreDirMaxLength must be a non-negative integer`)
}

function readWorkspace(profileDir: string): Document {
  const path = join(profileDir, WORKSPACE_FILE)
  const document = parseYamlDocument(readFileSync(path, 'utf8'), `Profile pnpm document at ${path}`)
  if (!isMap(document.contents)) throw desktopError(`Profile pnpm document ${path} must hold a YAML map`)
  return document
}

function writeWorkspace(profileDir: string, workspace: Document, changes: Record<string, unknown>): void {
  const path = join(profileDir, WORKSPACE_FILE)
  for (const [key, value] of Object.entries(changes)) workspace.set(key, value)
  replaceFile(path, printYamlDocument(workspace), { mode: statSync(path).mode & 0o777 })
}
