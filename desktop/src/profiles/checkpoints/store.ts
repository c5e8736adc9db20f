// Three rotating copies of the configuration with which a profile last started healthily. A damaged slot
// fails every operation and is never rotated past: clearing the profile's checkpoints is the way out.
import { randomUUID } from 'node:crypto'
import { dirname, join } from 'node:path'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { DESKTOP_PACKAGE_NAME, DESKTOP_RELEASE_CHANNEL } from '../../base/identity.ts'
import { unlinkSync } from '../../base/patient-files.ts'
import { removeTree } from '../../base/remove-tree.ts'
import { examine } from '../../base/state-file.ts'
import { desktopError } from '../../contracts/errors.ts'
import { isWholeNumber } from '../../contracts/records.ts'
import type { DesktopReleaseChannel } from '../../contracts/updates.ts'
import { profileKey } from '../state/profile-key.ts'
import { isTimestamp } from '../state/timestamp.ts'
import {
  type CheckpointFileCaps,
  checkIdentifier,
  checkProfileName,
  checkReleaseChannel,
  checkSlotId,
  checkVersionText,
  DEFAULT_FILE_CAPS,
  DESKTOP_PROFILE_CHECKPOINT_FILES,
  DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS,
  isSameFile,
  type ProfileCheckpointFileName,
  type ProfileCheckpointManifest,
  type ProfileCheckpointSlotId,
  parseSkipMarker,
  type SkipMarker,
} from './format.ts'
import { livePath, readLiveFile, removeLiveFile } from './live-files.ts'
import {
  countPlugins,
  publishSlot,
  readCopy,
  readManifest,
  recoverInterruptedSwap,
  verifyCopy,
} from './slot.ts'
import {
  checkpointFolder,
  ensureFolder,
  readJson,
  realDirectory,
  userDataDirectory,
  writeDurably,
  writeJson,
} from './storage.ts'

/**
 * A restore that changes one of these may leave the installed packages out of step with the
 * profile, so it owes a rebuild.
 */
const DEPENDENCY_FILES: readonly string[] = ['package.json', 'pnpm-lock.yaml', 'pnpm-workspace.yaml']

export interface ProfileCheckpointOptions {
  readonly userDataDir?: string
  /** Another name for `userDataDir`. */
  readonly userData?: string
  readonly profileDir?: string
  /** Another name for `profileDir`. */
  readonly profilePath?: string
  /** By default two levels above the profile. */
  readonly homeDir?: string
  /**
   * Decides the checkpoint folder. By default it is the key of the profile path, which is also the
   * only one that the usage probe and clearDesktopProfileCheckpoint look under.
   */
  readonly profileIdentity?: string
  readonly profileName?: string
  readonly provider?: string
  readonly appVersion?: string
  readonly desktopPackageName?: string
  readonly releaseChannel?: DesktopReleaseChannel
  readonly tovuVersion?: string
  /**
   * Replaces single default caps. The same caps apply to the live files and to the manifests of
   * stored slots, whereas the usage probe reads with the defaults.
   */
  readonly maxFileBytes?: Partial<CheckpointFileCaps>
  /**
   * Milliseconds since the epoch, for the times of captures and restores.
   */
  readonly now?: () => number
}

interface SlotLocation {
  readonly slotId: ProfileCheckpointSlotId
  readonly snapshotDirectory: string
}

/**
 * An empty slot has only its location and `snapshotExists: false`.
 */
export interface ProfileCheckpointSlot extends SlotLocation {
  readonly snapshotExists: boolean
  readonly manifest?: ProfileCheckpointManifest
  readonly totalBytes?: number
  /**
   * Can be missing from a filled slot too, when the plugins cannot be counted.
   */
  readonly pluginCount?: number
}

/**
 * The skipped case means that the call used up the marker of a restore and wrote no slot.
 */
export type CaptureHealthyResult =
  | (SlotLocation & { readonly status: 'captured'; readonly manifest: ProfileCheckpointManifest })
  | { readonly status: 'skipped-after-restore'; readonly restoredSlotId: ProfileCheckpointSlotId }

export interface RestoreResult extends SlotLocation {
  readonly status: 'restored'
  /**
   * What differed before the restore. Files that were already the same are written again but not
   * listed.
   */
  readonly changedFiles: readonly ProfileCheckpointFileName[]
  /** Stays true across restores until `completeDependencyMaterialization`. */
  readonly dependencyMaterializationRequired: boolean
}

export interface RestoreInspection {
  readonly slotId: ProfileCheckpointSlotId
  readonly snapshotExists: boolean
  /**
   * Also false for an empty slot, so `snapshotExists` has to be looked at first.
   */
  readonly currentDiffers: boolean
  readonly changedFiles: readonly ProfileCheckpointFileName[]
  readonly manifest?: ProfileCheckpointManifest
}

/**
 * Keeps its state on disk, not in memory: the slots, a marker that a restore leaves for the next
 * healthy start, and a file for packages still owed. A capture first reads the whole profile, then
 * either uses up the marker or replaces one slot. A restore writes the marker before it touches a
 * live file. Slots are read only after an interrupted swap has been recovered.
 */
export class DesktopProfileCheckpoint {
  readonly userDataDir: string
  readonly profileDir: string
  readonly homeDir: string
  readonly profileIdentity: string
  readonly profileName: string
  readonly provider: string
  readonly appVersion: string
  readonly desktopPackageName: string
  readonly releaseChannel: DesktopReleaseChannel
  readonly tovuVersion: string
  readonly profileRoot: string
  /**
   * Written by a restore and deleted by the next healthy capture, which then skips its turn.
   * Otherwise the start right after a restore would already replace a slot that the user may still
   * want.
   */
  readonly #markerPath: string
  /** An empty file, there while packages are owed that no marker speaks of any more. */
  readonly #debtPath: string
  readonly #caps: CheckpointFileCaps
  readonly #now: () => number

  constructor(options: ProfileCheckpointOptions) {
    // The alias counts only where the main name is undefined.
    const { userDataDir = options.userData, profileDir = options.profilePath } = options
    if (userDataDir === undefined || profileDir === undefined)
      throw desktopError('userDataDir and profileDir are required')
    this.userDataDir = userDataDirectory(userDataDir)
    this.profileDir = realDirectory(profileDir, 'profileDir')
    // For a profile in `home/profiles/desktop` this gives `home`.
    this.homeDir = realDirectory(options.homeDir ?? dirname(dirname(this.profileDir)), 'homeDir')
    // The key is made from the path as the caller gave it, just as in
    // clearDesktopProfileCheckpoint and the usage probe, so that the same path leads all three to
    // the same folder.
    const { profileIdentity = profileKey(profileDir), desktopPackageName = DESKTOP_PACKAGE_NAME } = options
    this.profileIdentity = checkIdentifier(profileIdentity, 'profile identity')
    this.provider = checkIdentifier(options.provider ?? 'unknown', 'provider')
    this.desktopPackageName = checkIdentifier(desktopPackageName, 'Desktop package name')
    this.profileName = checkProfileName(options.profileName ?? 'desktop')
    this.appVersion = checkVersionText(options.appVersion ?? 'unknown')
    this.tovuVersion = checkVersionText(options.tovuVersion ?? 'unknown')
    this.releaseChannel = checkReleaseChannel(options.releaseChannel ?? DESKTOP_RELEASE_CHANNEL)
    this.#caps = { ...DEFAULT_FILE_CAPS, ...options.maxFileBytes }
    // Runs over the merged caps, so that a bad override fails here and not halfway through a
    // capture.
    for (const name of DESKTOP_PROFILE_CHECKPOINT_FILES) {
      if (!isWholeNumber(this.#caps[name])) throw desktopError(`invalid size limit for ${name}`)
    }
    this.#now = options.now ?? Date.now
    this.profileRoot = checkpointFolder(this.userDataDir, this.profileIdentity)
    this.#markerPath = join(this.profileRoot, 'skip-next-healthy.json')
    this.#debtPath = join(this.profileRoot, 'packages-owed')
    // The parent comes first, as a folder of its own; the usage probe checks the same two levels.
    ensureFolder(dirname(this.profileRoot))
    ensureFolder(this.profileRoot)
  }

  listSlots(): ProfileCheckpointSlot[] {
    // A process killed in mid-swap can leave a slot without its folder. Read like that, the slot
    // would pass for empty.
    this.#recoverSlots()
    return DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS.map((slotId) => {
      const location = this.#locate(slotId)
      // Throws for a damaged slot, so the caller gets either all slots or none.
      const manifest = this.#readSlot(slotId)
      if (!manifest) return { ...location, snapshotExists: false }
      const totalBytes = manifest.files.reduce((sum, file) => sum + (file.present ? file.size : 0), 0)
      const pluginCount = countPlugins(location.snapshotDirectory)
      const counted = pluginCount === undefined ? {} : { pluginCount }
      return { ...location, snapshotExists: true, manifest, totalBytes, ...counted }
    })
  }

  /**
   * Call this only after a start that proved healthy, since what it stores is what a restore
   * brings back. It reads every file before it decides between skipping and capturing, and the
   * bytes it read are the ones that are published.
   */
  captureHealthy(): CaptureHealthyResult {
    this.#recoverSlots()
    // Before the marker is consumed, so that a capture that cannot read the profile leaves it in place.
    const files = DESKTOP_PROFILE_CHECKPOINT_FILES.map((name) => {
      const file = readLiveFile(this, name, this.#caps)
      // Any other file may be missing. It is then recorded as absent, and a restore removes it
      // again.
      if (name === 'package.json' && !file.content)
        throw desktopError('healthy profile package.json is unavailable')
      return file
    })
    const marker = this.#readMarker()
    if (marker) {
      // A start can be healthy with the packages from before the restore.
      if (marker.dependencyMaterializationPending) writeDurably(this.#debtPath, '')
      // Comes after the debt file is written. A crash between the two leaves both, which still
      // reads as owed; the other way round the debt could be lost.
      unlinkSync(this.#markerPath)
      return { status: 'skipped-after-restore', restoredSlotId: marker.restoredSlotId }
    }

    // One reading serves both the choice of the slot and the manifest, so the new capture cannot
    // count as lying in its own future.
    const capturedAt = this.#timestamp()
    // Listing verifies all slots again, so a damaged one stops the capture before anything is
    // replaced.
    const { slotId } = nextSlot(this.listSlots(), capturedAt)
    const manifest: ProfileCheckpointManifest = {
      version: 4,
      snapshotId: randomUUID(),
      capturedAt,
      profileIdentity: this.profileIdentity,
      profileName: this.profileName,
      provider: this.provider,
      slotId,
      reason: 'healthy-startup',
      appVersion: this.appVersion,
      desktopPackageName: this.desktopPackageName,
      releaseChannel: this.releaseChannel,
      tovuVersion: this.tovuVersion,
      files: files.map((file) => file.record),
    }
    // The contents come from memory. Reading the live files again could store bytes that do not
    // fit the records in the manifest.
    publishSlot(this.profileRoot, manifest, files)
    return { status: 'captured', ...this.#locate(slotId), manifest }
  }

  /** What a restore would change. */
  inspectSlot(slotId: ProfileCheckpointSlotId): RestoreInspection {
    // Only the slot asked for is recovered and read.
    recoverInterruptedSwap(this.profileRoot, checkSlotId(slotId))
    const manifest = this.#readSlot(slotId)
    if (!manifest) return { slotId, snapshotExists: false, currentDiffers: false, changedFiles: [] }
    // Goes by the records of the manifest, so files that an older version did not record are
    // neither compared nor restored. A different mode alone counts as a change.
    const changedFiles = manifest.files
      .filter((record) => !isSameFile(record, readLiveFile(this, record.name, this.#caps).record))
      .map((record) => record.name)
    return { slotId, snapshotExists: true, currentDiffers: changedFiles.length > 0, changedFiles, manifest }
  }

  /** There is no rollback: after a failure halfway the user restores again. */
  restoreSlot(slotId: ProfileCheckpointSlotId): RestoreResult {
    // Verifies every copy before the first write, so a damaged slot fails while the profile is
    // still untouched.
    const { manifest, changedFiles } = this.inspectSlot(slotId)
    if (!manifest) throw desktopError(`checkpoint ${slotId} is empty`)
    // With nothing but absent records, a restore would only delete files.
    if (!manifest.files.some((record) => record.present))
      throw desktopError('checkpoint contains no restorable files')
    // An earlier debt has to be carried over, and read before the marker is replaced. When the
    // same slot is restored twice, the second run finds no changed files, though the packages were
    // never installed.
    const pending =
      this.dependencyMaterializationPending || changedFiles.some((name) => DEPENDENCY_FILES.includes(name))
    // First, so that a restore that fails halfway still protects the slots and still owes the rebuild.
    this.#writeMarker({
      version: 1,
      restoredSlotId: slotId,
      restoredAt: this.#timestamp(),
      dependencyMaterializationPending: pending,
    })

    const location = this.#locate(slotId)
    // All paths are worked out before the first write, so if one of them is refused, no live file
    // has changed yet.
    const targets = manifest.files.map((record) => ({ record, path: livePath(this, record.name) }))
    // Writes every recorded file, changed or not, so that running it again also completes a
    // restore that stopped halfway.
    for (const { record, path } of targets) {
      // The file did not exist at the capture, so one that has appeared since has to go.
      if (!record.present) {
        removeLiveFile(path, record.name)
        continue
      }
      const content = readCopy(location.snapshotDirectory, record)
      // inspectSlot has just verified this copy, so it must have changed or vanished in the
      // meantime.
      if (!content) throw desktopError(`checkpoint changed during restore: ${record.name}`)
      writeDurably(path, content, record.mode)
    }
    return { status: 'restored', ...location, changedFiles, dependencyMaterializationRequired: pending }
  }

  /** Whether the packages that a restored checkpoint asks for are still to be installed. */
  get dependencyMaterializationPending(): boolean {
    // The debt is in the marker until a healthy start uses that up, and in the debt file
    // afterwards. After another restore it can be in both.
    return this.#readMarker()?.dependencyMaterializationPending || examine(this.#debtPath) !== undefined
  }

  /** Without a slot, for whichever was restored last. */
  completeDependencyMaterialization(slotId?: ProfileCheckpointSlotId): void {
    const marker = this.#readMarker()
    // A slot can be named only while its marker exists. Once a healthy start has used the marker
    // up, only the call without a slot gets through.
    if (slotId && marker?.restoredSlotId !== checkSlotId(slotId))
      throw desktopError('checkpoint materialization completion does not match the active restore')
    // Clears the flag but keeps the marker, so the next healthy start is still skipped.
    if (marker?.dependencyMaterializationPending)
      this.#writeMarker({ ...marker, dependencyMaterializationPending: false })
    if (examine(this.#debtPath)) unlinkSync(this.#debtPath)
  }

  #locate(slotId: ProfileCheckpointSlotId): SlotLocation {
    return { slotId, snapshotDirectory: join(this.profileRoot, slotId) }
  }

  #recoverSlots(): void {
    for (const slotId of DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS) recoverInterruptedSwap(this.profileRoot, slotId)
  }

  /**
   * Gives undefined for an empty slot and throws for a damaged one. Every copy is compared with
   * its record, so a manifest that reads well is not enough.
   */
  #readSlot(slotId: ProfileCheckpointSlotId): ProfileCheckpointManifest | undefined {
    const manifest = readManifest(this.profileRoot, slotId, {
      profileIdentity: this.profileIdentity,
      profileName: this.profileName,
      caps: this.#caps,
      isCaptureTime: isTimestamp,
      headerProblem: 'checkpoint manifest is invalid',
    })
    for (const record of manifest?.files ?? []) verifyCopy(join(this.profileRoot, slotId), record)
    return manifest
  }

  #readMarker(): SkipMarker | undefined {
    return examine(this.#markerPath) && parseSkipMarker(readJson(this.#markerPath))
  }

  #writeMarker(marker: SkipMarker): void {
    writeJson(this.#markerPath, marker)
  }

  /**
   * The fixed ISO form with milliseconds is the one that the usage probe accepts. A clock value
   * that is no valid date throws a RangeError.
   */
  #timestamp(): string {
    return new Date(this.#now()).toISOString()
  }
}

/**
 * Both names are the same class, so `instanceof` holds across them.
 */
export {
  DesktopProfileCheckpoint as HealthProfileCheckpoint,
  DesktopProfileCheckpoint as ProfileHealthCheckpoint,
}

export function createDesktopProfileCheckpoint(options: ProfileCheckpointOptions): DesktopProfileCheckpoint {
  return new DesktopProfileCheckpoint(options)
}

/**
 * Works without a store and without reading a slot, so damaged slots cannot stop it. The marker
 * and the debt file go as well, and with them any rebuild still owed.
 */
export function clearDesktopProfileCheckpoint(userDataDir: string, profileDir: string): void {
  assertAbsolutePath(userDataDir, 'userDataDir', desktopError)
  // No data folder means nothing to clear, which is no error.
  if (!examine(userDataDir)) return
  userDataDirectory(userDataDir)
  assertAbsolutePath(profileDir, 'profileDir', desktopError)
  const folder = checkpointFolder(userDataDir, profileKey(profileDir))
  const stats = examine(folder)
  if (!stats) return
  // Anything other than a folder in this place is refused and not removed.
  if (!stats.isDirectory()) throw desktopError('profile checkpoint directory has unsafe type')
  removeTree(folder)
}

/**
 * The first empty slot, else the oldest; a tie goes to the lower slot. A capture from the future, left by a
 * wrong clock, counts as the oldest: it would otherwise hold its slot for years.
 */
function nextSlot(slots: readonly ProfileCheckpointSlot[], now: string): ProfileCheckpointSlot {
  const time = ({ manifest }: ProfileCheckpointSlot) => {
    const capturedAt = Date.parse(manifest?.capturedAt ?? '')
    // A time that cannot be parsed is NaN, fails the comparison and so counts as the oldest too.
    return capturedAt <= Date.parse(now) ? capturedAt : -Infinity
  }
  const empty = slots.find((slot) => !slot.snapshotExists)
  // The strict comparison keeps the earlier slot on a tie. With 4000, 5000 and 3000, slot-3 is
  // next.
  return empty ?? slots.reduce((oldest, slot) => (time(slot) < time(oldest) ? slot : oldest))
}
