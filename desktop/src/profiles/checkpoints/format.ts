// What a checkpoint is on disk: its files, its manifest and the skip marker. Nothing here touches a file.
import { desktopError } from '../../contracts/errors.ts'
import { isOneOf, isRecord, isWholeNumber } from '../../contracts/records.ts'
import type { DesktopReleaseChannel } from '../../contracts/updates.ts'
import { isTimestamp } from '../state/timestamp.ts'

export const DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS = ['slot-1', 'slot-2', 'slot-3'] as const
export type ProfileCheckpointSlotId = (typeof DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS)[number]

/** In the order of a manifest's records. Names below `home/` live in the Kelmar home, the rest in the profile. */
export const DESKTOP_PROFILE_CHECKPOINT_FILES = [
  'package.json',
  'pnpm-lock.yaml',
  'pnpm-workspace.yaml',
  'korvel.patch.yml',
  '.tovu-market/state.json',
  'home/settings.yaml',
  'home/korvel.patch.yml',
] as const
export type ProfileCheckpointFileName = (typeof DESKTOP_PROFILE_CHECKPOINT_FILES)[number]

export type CheckpointFileCaps = Readonly<Record<ProfileCheckpointFileName, number>>

export const MEBIBYTE = 1024 * 1024

/**
 * The caps bind twice: `readLiveFile` refuses to capture a larger file, and `parseFileRecord`
 * refuses a stored record above them. Lowering one therefore makes slots that hold a larger copy
 * unreadable.
 */
export const DEFAULT_FILE_CAPS: CheckpointFileCaps = {
  'package.json': MEBIBYTE,
  'pnpm-lock.yaml': 32 * MEBIBYTE,
  'pnpm-workspace.yaml': MEBIBYTE,
  'korvel.patch.yml': MEBIBYTE,
  '.tovu-market/state.json': MEBIBYTE,
  'home/settings.yaml': 4 * MEBIBYTE,
  'home/korvel.patch.yml': MEBIBYTE,
}

/**
 * Version 2 manifests hold no `home/` records, so they list five files instead of seven, in the
 * same order.
 */
const VERSION_2_FILES = DESKTOP_PROFILE_CHECKPOINT_FILES.filter((name) => !name.startsWith('home/'))
/**
 * Must stay without the `g` flag, as a shared global pattern would remember its position between
 * `test` calls.
 */
const IDENTIFIER = /^[\w.:@/-]{1,256}$/

export interface PresentFileRecord {
  readonly name: ProfileCheckpointFileName
  readonly present: true
  readonly sha256: string
  readonly size: number
  readonly mode: number
}

/**
 * Absence is recorded too, so a manifest has one record per expected name, and `verifyCopy` can
 * refuse a copy that should not be there.
 */
export type ProfileCheckpointFileRecord =
  | PresentFileRecord
  | { readonly name: ProfileCheckpointFileName; readonly present: false }

export interface CheckpointEdition {
  readonly desktopPackageName: string
  readonly releaseChannel: DesktopReleaseChannel
  readonly tovuVersion: string
}

/** Only version 4 records the edition. */
export interface ProfileCheckpointManifest extends Partial<CheckpointEdition> {
  /**
   * Decides the shape: 2 has five records, 3 has seven, and 4 has seven plus the edition.
   */
  readonly version: 2 | 3 | 4
  readonly snapshotId: string
  readonly capturedAt: string
  readonly profileIdentity: string
  readonly profileName: string
  readonly provider: string
  readonly slotId: ProfileCheckpointSlotId
  readonly reason: 'healthy-startup'
  readonly appVersion: string
  readonly files: readonly ProfileCheckpointFileRecord[]
}

/** Present between a restore and the next healthy start, so that this start overwrites no slot. */
export interface SkipMarker {
  readonly version: 1
  readonly restoredSlotId: ProfileCheckpointSlotId
  readonly restoredAt: string
  readonly dependencyMaterializationPending: boolean
}

export interface ManifestRules {
  readonly profileIdentity: string
  readonly profileName: string
  readonly caps: CheckpointFileCaps
  /** The store lists any time that parses; the usage probe takes only the canonical form. */
  isCaptureTime(value: unknown): value is string
  /** The two readers word a foreign or malformed header differently. */
  readonly headerProblem: string
}

export function checkIdentifier(value: string, label: string): string {
  if (IDENTIFIER.test(value)) return value
  throw desktopError(`invalid ${label}`)
}

export function checkProfileName(value: string): string {
  if (/^[^/\\\0\r\n]{1,255}$/.test(value)) return value
  throw desktopError('invalid profile name')
}

export function checkVersionText(value: string): string {
  if (/^[^\0\r\n]{1,128}$/.test(value)) return value
  throw desktopError('invalid Desktop version')
}

export function checkReleaseChannel(value: string): DesktopReleaseChannel {
  if (value === 'stable' || value === 'beta') return value
  throw desktopError('invalid Desktop release channel')
}

export function checkSlotId(value: unknown): ProfileCheckpointSlotId {
  if (isOneOf(DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS, value)) return value
  throw desktopError('invalid checkpoint slot')
}

/**
 * Builds a new object from checked fields alone, so unknown fields in the stored JSON are dropped.
 * The first failed check throws; no partly valid manifest is returned.
 */
export function parseManifest(
  value: unknown,
  slotId: ProfileCheckpointSlotId,
  rules: ManifestRules,
): ProfileCheckpointManifest {
  if (!isRecord(value) || !isOneOf([2, 3, 4], value.version))
    throw desktopError('checkpoint manifest is invalid')
  const { version, snapshotId, capturedAt, provider, reason, appVersion, files } = value
  const { profileIdentity, profileName } = rules
  const names = version === 2 ? VERSION_2_FILES : DESKTOP_PROFILE_CHECKPOINT_FILES
  // Identity and name must equal the caller's, so a manifest copied from another profile is
  // refused. TypeScript carries these checks over to the constants taken out above, which is why
  // the fields below need no casts.
  const isOwnHeader =
    typeof snapshotId === 'string' &&
    IDENTIFIER.test(snapshotId) &&
    rules.isCaptureTime(capturedAt) &&
    value.profileIdentity === profileIdentity &&
    value.profileName === profileName &&
    typeof provider === 'string'
  if (!isOwnHeader) throw desktopError(rules.headerProblem)
  checkIdentifier(provider, 'checkpoint provider')
  // The count is checked first because the mapping below walks the expected names and would
  // silently ignore a surplus record.
  if (!Array.isArray(files) || files.length !== names.length) throw desktopError(rules.headerProblem)
  // The manifest must name the slot it was read for: one that says `slot-1` fails when found in
  // `slot-2`.
  if (value.slotId !== slotId || reason !== 'healthy-startup' || typeof appVersion !== 'string')
    throw desktopError('checkpoint metadata is invalid')
  // For versions 2 and 3 the spread gets `false` and adds nothing, so edition fields found there
  // are ignored.
  return {
    version,
    snapshotId,
    capturedAt,
    profileIdentity,
    profileName,
    provider,
    slotId,
    reason,
    appVersion: checkVersionText(appVersion),
    ...(version === 4 && parseEdition(value)),
    files: names.map((name, index) => parseFileRecord(files[index], name, rules.caps[name])),
  }
}

/**
 * A version 4 manifest needs all three fields; one missing makes the whole manifest invalid.
 */
function parseEdition({
  desktopPackageName,
  releaseChannel,
  tovuVersion,
}: Record<string, unknown>): CheckpointEdition {
  if (
    typeof desktopPackageName !== 'string' ||
    typeof releaseChannel !== 'string' ||
    typeof tovuVersion !== 'string'
  )
    throw desktopError('checkpoint Desktop identity is invalid')
  return {
    desktopPackageName: checkIdentifier(desktopPackageName, 'Desktop package name'),
    releaseChannel: checkReleaseChannel(releaseChannel),
    tovuVersion: checkVersionText(tovuVersion),
  }
}

/**
 * Records are matched by position: two swapped entries fail, even if each is valid by itself.
 */
function parseFileRecord(
  value: unknown,
  name: ProfileCheckpointFileName,
  cap: number,
): ProfileCheckpointFileRecord {
  if (isRecord(value) && value.name === name) {
    const { present, sha256, size, mode } = value
    // Any digest, size or mode beside `present: false` is dropped.
    if (present === false) return { name, present }
    const hasDigest = typeof sha256 === 'string' && /^[0-9a-f]{64}$/.test(sha256)
    // The mode holds permission bits only, so 0o644 passes, while 0o100644, with its file type
    // bits, is too large.
    if (present === true && hasDigest && isWholeNumber(size, 0, cap) && isWholeNumber(mode, 0, 0o777))
      return { name, present, sha256, size, mode }
  }
  throw desktopError('checkpoint manifest is invalid')
}

/**
 * A value that is no record becomes an empty one, whose missing version then fails like any other
 * bad marker.
 */
export function parseSkipMarker(value: unknown): SkipMarker {
  const fields = isRecord(value) ? value : {}
  // The default covers only a marker without this field; a stored `null` stays `null` and is
  // refused below.
  const { version, restoredSlotId, restoredAt, dependencyMaterializationPending = false } = fields
  if (
    version !== 1 ||
    typeof restoredSlotId !== 'string' ||
    !isTimestamp(restoredAt) ||
    typeof dependencyMaterializationPending !== 'boolean'
  )
    throw desktopError('skip healthy marker is invalid')
  return {
    version,
    restoredSlotId: checkSlotId(restoredSlotId),
    restoredAt,
    dependencyMaterializationPending,
  }
}

/** A change of permission bits alone counts as a change. */
export function isSameFile(a: ProfileCheckpointFileRecord, b: ProfileCheckpointFileRecord): boolean {
  // With a file absent on either side, the two match only if both are absent. Names are not
  // compared, so the caller must pair records of the same file.
  if (!a.present || !b.present) return a.present === b.present
  return a.sha256 === b.sha256 && a.size === b.size && a.mode === b.mode
}
