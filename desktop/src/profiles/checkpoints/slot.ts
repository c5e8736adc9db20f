// One slot folder. It is always the old capture or the new one, whole, wherever the process dies.
import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readFileSync, renameSync } from '../../base/patient-files.ts'
import { removeTree } from '../../base/remove-tree.ts'
import { sha256 } from '../../base/sha256.ts'
import { examine } from '../../base/state-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { isRecord, isStringList } from '../../contracts/records.ts'
import {
  type ManifestRules,
  type PresentFileRecord,
  type ProfileCheckpointFileRecord,
  type ProfileCheckpointManifest,
  type ProfileCheckpointSlotId,
  parseManifest,
} from './format.ts'
import type { CapturedFile } from './live-files.ts'
import {
  ensureFolder,
  flushFolder,
  hasPrivateFolder,
  isPrivateFile,
  isPrivateFolder,
  readJson,
  writeDurably,
  writeJson,
} from './storage.ts'

const MANIFEST = 'manifest.json'

/** Nothing for an empty slot. Reads no copy and repairs nothing. */
export function readManifest(
  profileRoot: string,
  slotId: ProfileCheckpointSlotId,
  rules: ManifestRules,
): ProfileCheckpointManifest | undefined {
  const folder = join(profileRoot, slotId)
  return hasPrivateFolder(folder) ? parseManifest(readJson(join(folder, MANIFEST)), slotId, rules) : undefined
}

export function verifyCopy(folder: string, record: ProfileCheckpointFileRecord): void {
  const stats = examine(join(folder, record.name))
  if (!record.present) {
    if (stats) throw desktopError(`checkpoint contains an unexpected backup: ${record.name}`)
    return
  }
  if (!stats || !isPrivateFile(stats)) throw desktopError(`checkpoint backup is unsafe: ${record.name}`)
  if (stats.size !== record.size || !readCopy(folder, record))
    throw desktopError(`checkpoint backup is incomplete: ${record.name}`)
}

/** The copy's bytes, or nothing when they are not the recorded ones. */
export function readCopy(folder: string, record: PresentFileRecord): Buffer | undefined {
  const content = readFileSync(join(folder, record.name))
  return content.length === record.size && sha256(content) === record.sha256 ? content : undefined
}

/** For display only, so a manifest that does not say is no reason to hide the slot. */
export function countPlugins(folder: string): number | undefined {
  const manifest = attempt(() => readJson(join(folder, 'package.json')))
  const bundles = ['tovu', 'profile', 'bundles'].reduce(
    (value, key) => (isRecord(value) ? value[key] : undefined),
    manifest,
  )
  return isStringList(bundles) ? bundles.length : undefined
}

export function publishSlot(
  profileRoot: string,
  manifest: ProfileCheckpointManifest,
  files: readonly CapturedFile[],
): void {
  const staging = join(profileRoot, `.staging-${manifest.slotId}-${process.pid}-${manifest.snapshotId}`)
  try {
    ensureFolder(staging)
    for (const { record, content } of files) {
      if (content) writeDurably(join(staging, record.name), content)
    }
    writeJson(join(staging, MANIFEST), manifest)
    swapIn(staging, join(profileRoot, manifest.slotId))
  } catch (cause) {
    removeTree(staging)
    throw cause
  }
}

function swapIn(staging: string, folder: string): void {
  const old = examine(folder) && `${folder}.old-${randomUUID()}`
  if (old) renameSync(folder, old)
  try {
    renameSync(staging, folder)
  } catch (cause) {
    if (old) renameSync(old, folder)
    throw cause
  }
  flushFolder(dirname(folder))
  if (!old) return
  // Removed under the staging name, now free: half of an `.old-` folder could one day be taken for the slot.
  renameSync(old, staging)
  removeTree(staging)
}

/** A crash between the two renames of a swap leaves the slot only under its `.old-` name. */
export function recoverInterruptedSwap(profileRoot: string, slotId: ProfileCheckpointSlotId): void {
  const folder = join(profileRoot, slotId)
  if (examine(folder) || !examine(profileRoot)) return
  const old = readdirSync(profileRoot)
    .filter((name) => name.startsWith(`${slotId}.old-`))
    .sort()
    .map((name) => join(profileRoot, name))
    .findLast((path) => {
      const stats = examine(path)
      return stats && isPrivateFolder(stats)
    })
  if (old) renameSync(old, folder)
}
