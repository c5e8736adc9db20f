// Has this edition started a profile before? The newest checkpoint says so, or failing that the Setup marker.
import { resolve } from 'node:path'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { DESKTOP_PRODUCT_IDENTITY, type DesktopProductIdentity } from '../../base/identity.ts'
import { desktopTypeError, errorMessage } from '../../contracts/errors.ts'
import { clearDesktopProfileCheckpoint } from '../checkpoints/store.ts'
import {
  type DesktopProfileCheckpointUsageEvidence,
  inspectLatestDesktopProfileCheckpointUsage,
  type UsageProbe,
} from '../checkpoints/usage-probe.ts'
import { clearDesktopSetupWizardStateSync, readDesktopSetupWizardState } from './setup-marker.ts'

export interface DesktopReleaseUserData {
  readonly identity: DesktopProductIdentity
  readonly userDataDir: string
}

export interface DesktopReleaseUserDataLocations {
  readonly current: DesktopReleaseUserData
  /** Every edition that may share a profile. There is only the one. */
  readonly all: readonly DesktopReleaseUserData[]
}

/**
 * Drops the checkpoint type's own `source` and declares it again, so that evidence can also come
 * from the Setup marker.
 */
export interface DesktopProfileUsageEvidence extends Omit<DesktopProfileCheckpointUsageEvidence, 'source'> {
  readonly source: 'checkpoint' | 'setup'
  readonly productName: string
}

export type DesktopProfileUsageProbe = UsageProbe<DesktopProfileUsageEvidence>

export type DesktopProfileChannelAdmission =
  | { readonly status: 'allow'; readonly reason: 'new-profile' | 'current-channel-latest' }
  | { readonly status: 'warn'; readonly reason: 'uncertain' }

/**
 * Keyed by probe status, so a status added to the probe type does not compile until it has an
 * admission here. Damage warns and does not block.
 */
const ADMISSIONS: Record<DesktopProfileUsageProbe['status'], DesktopProfileChannelAdmission> = {
  none: { status: 'allow', reason: 'new-profile' },
  valid: { status: 'allow', reason: 'current-channel-latest' },
  invalid: { status: 'warn', reason: 'uncertain' },
}

export function desktopReleaseUserDataLocations(
  _appDataDir: string,
  userDataDir: string,
): DesktopReleaseUserDataLocations {
  assertAbsolutePath(userDataDir, 'current user-data directory', desktopTypeError)
  // The same frozen object serves as `current` and as the one entry of `all`, so admission and
  // history look in the same place.
  const current = Object.freeze({ identity: DESKTOP_PRODUCT_IDENTITY, userDataDir: resolve(userDataDir) })
  return Object.freeze({ current, all: Object.freeze([current]) })
}

/** Never fails: every problem is reported as `invalid`. */
export function inspectDesktopReleaseProfileUsage(
  release: DesktopReleaseUserData,
  profileDir: string,
  profileName: string,
): DesktopProfileUsageProbe {
  // The marker is asked only when there is no checkpoint at all. A damaged checkpoint ends the
  // search as `invalid`, even if a good marker exists.
  const probe = probeCheckpoints(release, profileDir, profileName)
  if (probe.status === 'none') return probeSetupMarker(release, profileDir)
  if (probe.status === 'invalid') return probe
  // Adds the edition's product name, which the marker's evidence carries as well.
  return { status: 'valid', evidence: { ...probe.evidence, productName: release.identity.productName } }
}

/** Any readable evidence admits the profile, whichever version left it. */
export function inspectDesktopProfileChannelAdmission(
  locations: DesktopReleaseUserDataLocations,
  profileDir: string,
  profileName: string,
): DesktopProfileChannelAdmission {
  return ADMISSIONS[inspectDesktopReleaseProfileUsage(locations.current, profileDir, profileName).status]
}

/** Readable evidence wins over damaged evidence. Damage alone fails: it is no proof that a profile is new. */
export function hasDesktopProfileUsageHistory(
  locations: DesktopReleaseUserDataLocations,
  profileDir: string,
  profileName: string,
): boolean {
  // Failures are kept and not thrown at once, because evidence found later can still settle the
  // question.
  const failures: unknown[] = []
  for (const release of locations.all) {
    try {
      // The marker comes first here, the reverse of the admission's order. A version 1 marker
      // counts too, since any parsed state is truthy.
      if (readDesktopSetupWizardState(release.userDataDir, profileDir)) return true
    } catch (cause) {
      failures.push(cause)
    }
    const probe = probeCheckpoints(release, profileDir, profileName)
    if (probe.status === 'valid') return true
    // The probe reports its problem as text, so it is wrapped to be thrown like the marker's
    // error.
    if (probe.status === 'invalid') failures.push(new Error(probe.problem))
  }
  // With both sources damaged, the marker's error is the one thrown, as it was pushed first. With
  // nothing found and nothing damaged the answer is false.
  if (failures.length > 0) throw failures[0]
  return false
}

/** Keeps a new profile at an old path from inheriting the old one's history. */
export function clearDesktopProfileUsageHistory(
  locations: DesktopReleaseUserDataLocations,
  profileDir: string,
): void {
  // The set clears a user-data directory once even if several editions share it.
  for (const userDataDir of new Set(locations.all.map((release) => release.userDataDir))) {
    // Both kinds of evidence must go, since either one alone makes the profile count as used. If
    // this call throws, the marker is left in place.
    clearDesktopProfileCheckpoint(userDataDir, profileDir)
    clearDesktopSetupWizardStateSync(userDataDir, profileDir)
  }
}

/**
 * Shared by the admission and the history, so both probe checkpoints with the same arguments.
 */
function probeCheckpoints(
  { identity, userDataDir }: DesktopReleaseUserData,
  profileDir: string,
  profileName: string,
) {
  return inspectLatestDesktopProfileCheckpointUsage({
    userDataDir,
    profileDir,
    profileName,
    legacyDesktopPackageName: identity.packageName,
    legacyReleaseChannel: identity.releaseChannel,
  })
}

function probeSetupMarker(
  { identity, userDataDir }: DesktopReleaseUserData,
  profileDir: string,
): DesktopProfileUsageProbe {
  // The read throws on a damaged marker or a relative path; the catch turns that into an `invalid`
  // probe, which keeps the inspection from failing.
  try {
    const marker = readDesktopSetupWizardState(userDataDir, profileDir)
    if (!marker) return { status: 'none' }
    // Evidence needs a time and versions. Without them an old marker can only lead to a warning,
    // though `hasDesktopProfileUsageHistory` still accepts it.
    if (marker.version === 1)
      return { status: 'invalid', problem: 'legacy Setup state has no recorded version or timestamp' }
    const { recordedAt, desktopVersion, tovuVersion } = marker
    const { packageName: desktopPackageName, productName, releaseChannel } = identity
    const edition = { desktopPackageName, productName, releaseChannel }
    return {
      status: 'valid',
      evidence: { source: 'setup', recordedAt, ...edition, desktopVersion, tovuVersion },
    }
  } catch (cause) {
    return { status: 'invalid', problem: errorMessage(cause) }
  }
}
