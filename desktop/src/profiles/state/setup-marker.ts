// Records that a profile's first-run decision was made. No Setup page is shown, so the marker's real
// use is as evidence that the profile has been started before.
import { isCanonicalSemVer } from '../../base/semver.ts'
import { desktopError, desktopTypeError } from '../../contracts/errors.ts'
import { hasExactKeys, isOneOf, isRecord, isWholeNumber } from '../../contracts/records.ts'
import { PROFILE_STATE_LAYOUT, ProfileStateFile } from './profile-state-file.ts'
import { parseRecordedAt } from './timestamp.ts'

const OUTCOMES = ['completed', 'skipped'] as const
/**
 * Keys are matched exactly: three for version 1, seven for version 2. A new field therefore needs
 * a new version, or markers already stored would be refused.
 */
const V1_KEYS = ['version', 'profileHash', 'outcome']
const V2_KEYS = [...V1_KEYS, 'desktopVersion', 'tovuVersion', 'setupRevision', 'recordedAt']

/**
 * `rootDirectory` is part of the path on disk. Changing it would leave existing markers unfound,
 * and their profiles would look as if they had no marker.
 */
export const desktopSetupWizardStateConstants = Object.freeze({
  version: 2,
  legacyVersion: 1,
  setupRevision: 1,
  rootDirectory: 'profile-setup',
  ...PROFILE_STATE_LAYOUT,
})

export type DesktopSetupWizardOutcome = (typeof OUTCOMES)[number]

/** For diagnostics only: nothing compares these with the running versions. */
export interface DesktopSetupWizardVersions {
  readonly desktopVersion: string
  readonly tovuVersion: string
  readonly setupRevision: number
}

export interface DesktopSetupWizardStateV1 {
  readonly version: 1
  readonly profileHash: string
  readonly outcome: DesktopSetupWizardOutcome
}

export interface DesktopSetupWizardStateV2 extends DesktopSetupWizardVersions {
  readonly version: 2
  readonly profileHash: string
  readonly outcome: DesktopSetupWizardOutcome
  readonly recordedAt: string
}

export type DesktopSetupWizardState = DesktopSetupWizardStateV1 | DesktopSetupWizardStateV2

/**
 * One instance serves all profiles, because the paths come with each call and nothing is cached.
 * `invalid` and `parseMarker` are hoisted function declarations, which is why they can be used
 * above their definitions.
 */
const marker = new ProfileStateFile({
  rootDirectory: desktopSetupWizardStateConstants.rootDirectory,
  label: 'Setup Wizard',
  noun: 'marker',
  invalid,
  parse: parseMarker,
})

export function desktopSetupWizardProfileHash(profileDir: string): string {
  return marker.hash(profileDir)
}

export function desktopSetupWizardStatePath(userDataDir: string, profileDir: string): string {
  return marker.path(userDataDir, profileDir)
}

export function readDesktopSetupWizardState(
  userDataDir: string,
  profileDir: string,
): DesktopSetupWizardState | undefined {
  return marker.read(userDataDir, profileDir)
}

/**
 * Replaces a readable marker of either version with version 2, but rejects when the existing one
 * is damaged. The versions and the time are checked inside the callback, which `write` runs before
 * it touches the disk.
 */
export async function completeOrSkipDesktopSetupWizard(
  userDataDir: string,
  profileDir: string,
  outcome: DesktopSetupWizardOutcome,
  versions: DesktopSetupWizardVersions,
  recordedAt = new Date().toISOString(),
): Promise<DesktopSetupWizardStateV2> {
  if (!isOneOf(OUTCOMES, outcome)) throw desktopTypeError('invalid Desktop Setup Wizard outcome')
  // `checkCurrentVersions` returns just its three checked fields, so extra properties on the
  // caller's object cannot reach the file, where they would make the next read fail.
  return marker.write(userDataDir, profileDir, (profileHash) => ({
    version: 2,
    profileHash,
    outcome,
    ...checkCurrentVersions(versions),
    recordedAt: parseRecordedAt(recordedAt, invalid),
  }))
}

export function clearDesktopSetupWizardStateSync(userDataDir: string, profileDir: string): void {
  marker.clear(userDataDir, profileDir)
}

/**
 * The work is done synchronously; the promise only turns a throw into a rejection.
 */
export async function clearDesktopSetupWizardState(userDataDir: string, profileDir: string): Promise<void> {
  marker.clear(userDataDir, profileDir)
}

/** A change of version never asks for Setup again. */
export function desktopSetupWizardRequired(
  state: DesktopSetupWizardState | undefined,
  versions: DesktopSetupWizardVersions,
): boolean {
  // Called for its throw alone: malformed versions fail even when a state exists and the answer
  // would be false.
  checkCurrentVersions(versions)
  return state === undefined
}

function invalid(problem: string): Error {
  return desktopError(`invalid Desktop Setup Wizard state: ${problem}`)
}

function parseMarker(value: unknown, profileHash: string): DesktopSetupWizardState {
  if (!isRecord(value)) throw invalid('marker root must be an object')
  const { version, outcome } = value
  // Runs before the version check, so version 3 with the seven keys of version 2 is reported as
  // unsupported, while version 1 with those keys is reported as having unexpected fields.
  if (!hasExactKeys(value, version === 1 ? V1_KEYS : V2_KEYS))
    throw invalid('marker contains unexpected fields')
  if (version !== 1 && version !== 2) throw invalid('marker has an unsupported version')
  // Refuses a marker copied over from another profile's folder.
  if (value.profileHash !== profileHash) throw invalid('marker Profile identity does not match its path')
  if (!isOneOf(OUTCOMES, outcome)) throw invalid('marker outcome must be completed or skipped')
  if (version === 1) return Object.freeze({ version, profileHash, outcome })
  return Object.freeze({
    version,
    profileHash,
    outcome,
    ...parseVersions(value, invalid),
    recordedAt: parseRecordedAt(value.recordedAt, invalid),
  })
}

/**
 * Bad arguments from a caller become type errors, set apart from the state errors raised for bad
 * file content.
 */
function checkCurrentVersions(versions: unknown): DesktopSetupWizardVersions {
  if (!isRecord(versions)) throw desktopTypeError('Setup Wizard versions must be an object')
  return parseVersions(versions, (problem) => desktopTypeError(`invalid Setup Wizard versions: ${problem}`))
}

/**
 * One set of rules serves stored markers and caller arguments; `fail` decides which error comes
 * out.
 */
function parseVersions(
  record: Record<string, unknown>,
  fail: (problem: string) => Error,
): DesktopSetupWizardVersions {
  // `2.0.6-beta.1` passes, while `v2.0.5` and `0.1` are refused.
  const semVer = (key: string) => {
    const value = record[key]
    if (typeof value === 'string' && isCanonicalSemVer(value)) return value
    throw fail(`${key} must be a canonical Semantic Version`)
  }
  const versions = { desktopVersion: semVer('desktopVersion'), tovuVersion: semVer('tovuVersion') }
  const { setupRevision } = record
  if (!isWholeNumber(setupRevision, 1)) throw fail('setupRevision must be a positive safe integer')
  return { ...versions, setupRevision }
}
