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

/** Has the next pnpm of this environment lay packages out as the profile's are. Edits the environment in place. */
export function keepInstalledLayout(profileDir: string, environment: NodeJS.ProcessEnv): void {
  removeVariables(environment, [...PROFILE_LAYOUT_VARIABLES, STORE_LIMIT_VARIABLE])
  Object.assign(environment, PACKAGED_PNPM_ONLY)
  const limit = readRecord(recordPath(profileDir))?.virtualStoreDirMaxLength
  if (limit) environment[STORE_LIMIT_VARIABLE] = String(limit)
}

/** Corrects where pnpm's record says that the packages are and came from, as after a move of the profile. */
export async function adoptInstalledPackages(
  profileDir: string,
  environment: NodeJS.ProcessEnv,
): Promise<void> {
  const path = recordPath(profileDir)
  const record = readRecord(path)
  const storeDir = record && (await packageStore(profileDir, environment))
  if (!storeDir) return
  // On Windows this is a whole path, which ends like this wherever the profile was.
  const ownStore = join(basename(profileDir), INSTALLED_PACKAGES_FOLDER, '.pnpm')
  const virtualStoreDir = String(record.virtualStoreDir).endsWith(ownStore)
    ? join(profileDir, INSTALLED_PACKAGES_FOLDER, '.pnpm')
    : record.virtualStoreDir
  if (storeDir === record.storeDir && virtualStoreDir === record.virtualStoreDir) return
  const accepted = { ...record, storeDir, virtualStoreDir }
  replaceFile(path, JSON.stringify(accepted, null, 2), { mode: statSync(path).mode & 0o777 })
}

function recordPath(profileDir: string): string {
  return join(profileDir, INSTALLED_PACKAGES_FOLDER, '.modules.yaml')
}

/** pnpm writes JSON, and finds its own way when its record is missing or damaged. */
function readRecord(path: string): Record<string, unknown> | undefined {
  const record = attempt(() => readJsonFile(path))
  return isRecord(record) ? record : undefined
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
