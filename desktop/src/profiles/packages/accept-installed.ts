// pnpm adds and removes no package beside others that it would install differently today: those of an older pnpm,
// of another computer or user name, or from before a setting changed. Its advice is to install them all again,
// which would first empty a working profile.
import { statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { INSTALLED_PACKAGES_FOLDER } from '../../base/application-archive.ts'
import { runBoundedChild } from '../../base/bounded-child.ts'
import { readJsonFile } from '../../base/json-file.ts'
import { removeVariables, withScriptMode } from '../../base/script-mode.ts'
import { replaceFile } from '../../base/state-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { isRecord } from '../../contracts/records.ts'
import { packagedDependencyPath } from '../resolution/packaged-runtime-path.ts'
import { PACKAGED_PNPM_ONLY, PROFILE_LAYOUT_VARIABLES } from './policy.ts'

const STORE_LIMIT_VARIABLE = 'PNPM_CONFIG_VIRTUAL_STORE_DIR_MAX_LENGTH'

/** Lets the next pnpm of this environment take the profile's packages as they are. Edits the environment in place. */
export async function acceptInstalledPackages(
  profileDir: string,
  environment: NodeJS.ProcessEnv,
): Promise<void> {
  removeVariables(environment, [...PROFILE_LAYOUT_VARIABLES, STORE_LIMIT_VARIABLE])
  Object.assign(environment, PACKAGED_PNPM_ONLY)
  const packagesFolder = join(profileDir, INSTALLED_PACKAGES_FOLDER)
  const path = join(packagesFolder, '.modules.yaml')
  // pnpm writes JSON, and finds its own way when its record is missing or damaged.
  const record = attempt(() => readJsonFile(path))
  if (!isRecord(record)) return
  if (record.virtualStoreDirMaxLength) {
    environment[STORE_LIMIT_VARIABLE] = String(record.virtualStoreDirMaxLength)
  }
  const storeDir = await packageStore(profileDir, environment)
  if (!storeDir) return
  // On Windows this is a whole path, which ends like this wherever the profile was.
  const ownStore = join(basename(profileDir), INSTALLED_PACKAGES_FOLDER, '.pnpm')
  const virtualStoreDir = String(record.virtualStoreDir).endsWith(ownStore)
    ? join(packagesFolder, '.pnpm')
    : record.virtualStoreDir
  if (storeDir === record.storeDir && virtualStoreDir === record.virtualStoreDir) return
  const accepted = { ...record, storeDir, virtualStoreDir }
  replaceFile(path, JSON.stringify(accepted, null, 2), { mode: statSync(path).mode & 0o777 })
}

async function packageStore(cwd: string, environment: NodeJS.ProcessEnv): Promise<string | undefined> {
  const pnpm = packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs')
  const { exitCode, stdout } = await runBoundedChild(process.execPath, [pnpm, 'store', 'path'], {
    cwd,
    env: withScriptMode(environment),
    timeoutMs: 30_000,
    maxOutputBytes: 64 * 1024,
    graceMs: 0,
  })
  return exitCode === 0 ? stdout.toString().trim() : undefined
}
