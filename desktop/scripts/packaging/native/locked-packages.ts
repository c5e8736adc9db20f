// npm installs only the native packages of the machine's own CPU, and a universal application needs both.
import { hash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { INSTALLED_PACKAGES_FOLDER } from '../../../src/base/application-archive.ts'
import { isRecord } from '../../../src/contracts/records.ts'
import { runChildSync } from '../../command.ts'
import { readManifest } from '../closure/installed-packages.ts'
import { withoutSigningCredentials } from '../environment.ts'
import { installedPath } from './inventory.ts'

interface LockedPackage {
  /** The name and version, as npm takes them. */
  readonly request: string
  readonly integrity: string
  readonly folder: string
}

/** Adds those of the packages that npm has left out, where and as the lock file has them. No script runs. */
export function fetchLockedPackages(names: readonly string[], desktopRoot: string, env = process.env): void {
  const workspaceRoot = dirname(desktopRoot)
  const run = (command: string, ...args: string[]) =>
    runChildSync(command, args, workspaceRoot, withoutSigningCredentials(env))

  for (const { request, integrity, folder } of lockedPackages(names, desktopRoot)) {
    if (existsSync(folder)) continue
    // On the same disk, so that the package appears whole or not at all.
    const staging = mkdtempSync(join(workspaceRoot, INSTALLED_PACKAGES_FOLDER, '.fetching-'))
    try {
      run('npm', 'pack', request, '--ignore-scripts', '--loglevel=error', '--pack-destination', staging)
      const archive = join(staging, readdirSync(staging)[0] ?? '')
      if (`sha512-${hash('sha512', readFileSync(archive), 'base64')}` !== integrity) {
        throw new Error(`${request} is not the package that the lock file records`)
      }
      run('tar', '-xzf', archive, '-C', staging)
      mkdirSync(dirname(folder), { recursive: true })
      renameSync(join(staging, 'package'), folder)
    } finally {
      rmSync(staging, { recursive: true, force: true })
    }
  }
}

/** A package of the workspace is locked as a link, without a version, and is never among them. */
function lockedPackages(names: readonly string[], desktopRoot: string): LockedPackage[] {
  const workspaceRoot = dirname(desktopRoot)
  const { packages } = readManifest(join(workspaceRoot, 'package-lock.json'))
  return names.flatMap((name) =>
    [`${basename(desktopRoot)}/${installedPath(name)}`, installedPath(name)].flatMap((path) => {
      const entry = isRecord(packages) && packages[path]
      if (!isRecord(entry) || typeof entry.version !== 'string') return []
      const folder = join(workspaceRoot, path)
      return { request: `${name}@${entry.version}`, integrity: String(entry.integrity), folder }
    }),
  )
}
