// Remembers the installer that was handed over, so that the version which it installs can delete it.
import { lstat, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { removeFile } from '../../base/patient-files.ts'
import { compareSemVerVersions } from '../../base/semver.ts'
import { ensurePrivateDirectory, examine, readStateFile } from '../../base/state-file.ts'
import { attemptJson } from '../../contracts/attempt.ts'
import { hasExactKeys, isOneOf } from '../../contracts/records.ts'
import type { DesktopDownloadPlatform } from '../../contracts/updates.ts'
import { writeAtomically } from '../../profiles/state/atomic-write.ts'
import { isSupportedVersion } from '../channels.ts'
import {
  assertDownloadPlatform,
  DESKTOP_DOWNLOAD_PLATFORMS,
  resolveAbsolute,
  resolveInstallerPath,
} from './artifact.ts'
import { invalidOptions } from './errors.ts'

/**
 * A record with another number is refused, not converted.
 */
const STATE_VERSION = 1
const MAX_RECORD_BYTES = 4096

export interface DesktopUpdateArtifact {
  readonly platform: DesktopDownloadPlatform
  readonly version: string
  readonly path: string
}

export function desktopUpdatesDirectory(userDataPath: string): string {
  return join(resolveAbsolute(userDataPath, 'The update user-data path must be an absolute path.'), 'updates')
}

export async function recordDesktopUpdateArtifact(
  userDataPath: string,
  artifact: DesktopUpdateArtifact,
): Promise<void> {
  const directory = desktopUpdatesDirectory(userDataPath)
  // The application's own folder may have been moved to another disk, with a link left behind.
  if (!(await stat(dirname(directory))).isDirectory())
    throw invalidOptions('The update user-data path must be a directory.')
  // The parent folder may be a link, because stat() follows it, but `updates` itself must be a
  // real folder.
  ensurePrivateDirectory(directory, () =>
    invalidOptions('An update destination component is not a real directory.'),
  )

  // Stores the resolved path. Together with the state version these are exactly the four keys that
  // readRecord demands; one more would make it refuse the record.
  const record = { stateVersion: STATE_VERSION, ...checkedArtifact(artifact) }
  // Looks at the file before the record is written, so a refusal leaves an earlier record in
  // place.
  if (!examine(record.path)?.isFile())
    throw invalidOptions('The retained update installer must be a regular file.')
  await writeAtomically(recordPath(userDataPath), `${JSON.stringify(record)}\n`)
}

/** The recorded installer, once the running version has reached the one that it installs. */
export async function pendingDesktopUpdateArtifact(
  userDataPath: string,
  runningVersion: string,
  platform: DesktopDownloadPlatform,
): Promise<DesktopUpdateArtifact | undefined> {
  const path = recordPath(userDataPath)
  assertSupportedVersion(runningVersion)
  assertDownloadPlatform(platform)
  // No record is the ordinary case with nothing to clean up. The arguments are checked first, so
  // bad ones are refused even then.
  if (!examine(path)) return undefined
  const artifact = await readRecord(path)
  // With 2.1.0 recorded, a running 2.1.0-beta.1 compares as -1 and gets nothing, while 2.1.0 and
  // 2.2.0 go on. The record stays for a later start.
  if (artifact.platform !== platform || compareSemVerVersions(runningVersion, artifact.version) === -1)
    return undefined

  const installer = examine(artifact.path)
  if (installer?.isFile()) return artifact
  // Something else has taken the installer's place, such as a link or a folder. The record is kept
  // and nothing is deleted.
  if (installer) throw invalidOptions('The retained update installer is not a regular file.')
  // The installer is gone already, so only the record is left to remove.
  await removeFile(path)
  return undefined
}

/** Forgets the recorded installer, which must still be this one, and deletes it when asked to. */
export async function resolveDesktopUpdateArtifact(
  userDataPath: string,
  artifact: DesktopUpdateArtifact,
  remove: boolean,
): Promise<void> {
  const path = recordPath(userDataPath)
  const recorded = await readRecord(path)
  // Resolves the given path in the same way as the recorded one, so that two spellings of one path
  // compare as equal.
  const given = checkedArtifact(artifact)
  if (
    given.platform !== recorded.platform ||
    given.version !== recorded.version ||
    given.path !== recorded.path
  )
    throw invalidOptions('The update artifact cleanup state changed.')
  // The installer goes first. If that fails, the record still names it and a later attempt can
  // find it; the other order would leave a file that nothing remembers.
  if (remove) await removeFile(recorded.path)
  await removeFile(path)
}

function recordPath(userDataPath: string): string {
  return join(desktopUpdatesDirectory(userDataPath), 'pending-installer.json')
}

async function readRecord(recordPath: string): Promise<DesktopUpdateArtifact> {
  const invalid = () => invalidOptions('The update artifact cleanup state is invalid.')
  // Rejects when there is no record, so resolving the same installer twice fails the second time.
  // pendingDesktopUpdateArtifact looks for the record before it comes here.
  const examined = await lstat(recordPath)
  const text = readStateFile(recordPath, { maxBytes: MAX_RECORD_BYTES, examined, refuse: invalid })
  const record = attemptJson(text ?? '')
  if (!hasExactKeys(record, ['stateVersion', 'platform', 'version', 'path'])) throw invalid()
  const { stateVersion, platform, version, path } = record
  // The platform must be known before checkedArtifact uses it to choose the extension.
  if (stateVersion !== STATE_VERSION || !isOneOf(DESKTOP_DOWNLOAD_PLATFORMS, platform)) throw invalid()
  if (typeof version !== 'string' || typeof path !== 'string') throw invalid()
  // The file may have changed since it was written, and its path may be deleted later, so it
  // passes the same checks as a new artifact.
  return checkedArtifact({ platform, version, path })
}

/**
 * Used for writing, reading and comparing, so all three agree on what a valid artifact is. It
 * builds a new object, which drops any further properties of the one passed in.
 */
function checkedArtifact({ platform, version, path }: DesktopUpdateArtifact): DesktopUpdateArtifact {
  assertDownloadPlatform(platform)
  assertSupportedVersion(version)
  return { platform, version, path: resolveInstallerPath(path, platform) }
}

function assertSupportedVersion(version: string): void {
  if (!isSupportedVersion(version))
    throw invalidOptions('The update version must belong to a supported release channel.')
}
