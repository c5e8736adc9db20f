/*
 * Finds the latest healthy start of a profile from the manifests of its checkpoints, without
 * building a store. The options are checked first, then the folders, then each slot's manifest,
 * which has to belong to the expected package and channel before it becomes evidence. Whatever
 * throws on the way is turned into an `invalid` result at the top, so the helpers are free to
 * throw. The copies in the slots are not compared with their records here.
 */
import { dirname } from 'node:path'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { examine } from '../../base/state-file.ts'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import type { DesktopReleaseChannel } from '../../contracts/updates.ts'
import { profileKey } from '../state/profile-key.ts'
import { isCanonicalTimestamp } from '../state/timestamp.ts'
import {
  checkIdentifier,
  checkProfileName,
  checkReleaseChannel,
  DEFAULT_FILE_CAPS,
  DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS,
  type ManifestRules,
  type ProfileCheckpointManifest,
} from './format.ts'
import { readManifest } from './slot.ts'
import { checkpointFolder, hasPrivateFolder, userDataDirectory } from './storage.ts'

export interface DesktopProfileCheckpointUsageProbeOptions {
  readonly userDataDir: string
  readonly profileDir: string
  readonly profileName: string
  /** The edition that owns the data folder: assumed of older manifests, required of those that name one. */
  readonly legacyDesktopPackageName: string
  readonly legacyReleaseChannel: DesktopReleaseChannel
}

export interface DesktopProfileCheckpointUsageEvidence {
  readonly source: 'checkpoint'
  readonly recordedAt: string
  readonly desktopPackageName: string
  readonly releaseChannel: DesktopReleaseChannel
  readonly desktopVersion: string
  readonly tovuVersion?: string
}

export type UsageProbe<Evidence> =
  | { readonly status: 'none' }
  | { readonly status: 'valid'; readonly evidence: Evidence }
  | { readonly status: 'invalid'; readonly problem: string }

export type DesktopProfileCheckpointUsageProbe = UsageProbe<DesktopProfileCheckpointUsageEvidence>

/** When the profile last started healthily. Changes nothing and never fails; one damaged slot spoils all. */
export function inspectLatestDesktopProfileCheckpointUsage(
  options: DesktopProfileCheckpointUsageProbeOptions,
): DesktopProfileCheckpointUsageProbe {
  try {
    // Sorted with the latest first, so of 4000, 5000 and 3000 the evidence is 5000. With no
    // manifests the list is empty and the result is `none`.
    const [evidence] = readManifests(options)
      .map((manifest) => evidenceOf(manifest, options))
      .sort((a, b) => Date.parse(b.recordedAt) - Date.parse(a.recordedAt))
    return evidence ? { status: 'valid', evidence } : { status: 'none' }
  } catch (cause) {
    return { status: 'invalid', problem: errorMessage(cause) }
  }
}

function readManifests(options: DesktopProfileCheckpointUsageProbeOptions): ProfileCheckpointManifest[] {
  const { userDataDir, profileDir } = options
  assertAbsolutePath(userDataDir, 'userDataDir', desktopError)
  assertAbsolutePath(profileDir, 'profileDir', desktopError)
  // Stricter about times than the store: one without milliseconds, such as `2026-08-25T01:02:03Z`,
  // can still be listed and restored there but is refused here.
  const rules: ManifestRules = {
    profileIdentity: profileKey(profileDir),
    profileName: checkProfileName(options.profileName),
    caps: DEFAULT_FILE_CAPS,
    isCaptureTime: isCanonicalTimestamp,
    headerProblem: 'checkpoint metadata is invalid',
  }
  // Checked before the first early return, so a wrong option is reported even when there are no
  // checkpoints yet.
  checkIdentifier(options.legacyDesktopPackageName, 'Desktop package name')
  checkReleaseChannel(options.legacyReleaseChannel)

  if (!examine(userDataDir)) return []
  const profileRoot = checkpointFolder(userDataDirectory(userDataDir), rules.profileIdentity)
  // The parent is looked at before the profile's own folder. If either is missing, there are no
  // checkpoints, which is not an error.
  if (!hasPrivateFolder(dirname(profileRoot), 'checkpoint root') || !hasPrivateFolder(profileRoot)) return []
  // An empty slot gives no manifest and drops out of the list.
  return DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS.flatMap(
    (slotId) => readManifest(profileRoot, slotId, rules) ?? [],
  )
}

function evidenceOf(
  manifest: ProfileCheckpointManifest,
  { legacyDesktopPackageName, legacyReleaseChannel }: DesktopProfileCheckpointUsageProbeOptions,
): DesktopProfileCheckpointUsageEvidence {
  // The defaults fill in only what an older manifest leaves out. One that names its edition is
  // held to it below.
  const { desktopPackageName = legacyDesktopPackageName, releaseChannel = legacyReleaseChannel } = manifest
  if (desktopPackageName !== legacyDesktopPackageName || releaseChannel !== legacyReleaseChannel)
    throw desktopError('checkpoint Desktop identity is invalid')
  const { capturedAt: recordedAt, appVersion: desktopVersion, tovuVersion } = manifest
  return {
    source: 'checkpoint',
    recordedAt,
    desktopPackageName,
    releaseChannel,
    desktopVersion,
    ...(tovuVersion && { tovuVersion }),
  }
}
