// Sandboxed commands and package installs need access-control lists, junctions and a disk that stays.
// Without them they fail much later and obscurely, so the volume is named as the cause up front.
import { win32 } from 'node:path'
import { DESKTOP_PRODUCT_NAME_EN } from '../../base/identity.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { isOneOf } from '../../contracts/records.ts'
import {
  type WindowsVolumeInfo,
  type WindowsVolumeQuery,
  windowsVolumeQuery,
  windowsVolumeRoot,
} from './query.ts'

/**
 * The numbers are those of `GetDriveTypeW`. Its other answers, such as 0, end in the default
 * branch of `riskOf`.
 */
const DRIVE_REMOVABLE = 2
const DRIVE_FIXED = 3
const DRIVE_REMOTE = 4
/**
 * Must stay in upper case, because names are converted to it before the comparison.
 */
const SUPPORTED_FILE_SYSTEMS = ['NTFS', 'REFS']

export interface WindowsVolumePath {
  /** Names the place for people. */
  readonly label: string
  readonly path: string
}

/**
 * One finding about one place. It repeats the label and path it was asked about, so it can be
 * shown without the input at hand.
 */
export interface WindowsVolumeConcern extends WindowsVolumePath {
  readonly root: string
  /** Absent, like the drive type, when the volume could not be inspected. */
  readonly fileSystem?: string
  readonly driveType?: number
  readonly reason: string
}

/**
 * The concern exists only when the action is not `allow`, so callers have to check the action
 * before reading it.
 */
export type WindowsWorkspaceVolumeDecision =
  | { readonly action: 'allow' }
  | { readonly action: 'confirm' | 'block'; readonly concern: WindowsVolumeConcern }

/**
 * Returns the concerns in the order of the paths, and nothing for a place without one. A query
 * that throws for a path becomes a concern, but a failure to load the kernel binding happens
 * outside that handling and reaches the caller.
 */
export function diagnoseWindowsVolumes(
  platform: string,
  paths: readonly WindowsVolumePath[],
  query?: WindowsVolumeQuery,
): WindowsVolumeConcern[] {
  if (platform !== 'win32') return []
  // Comes after the platform check, so the Windows library is not loaded on other systems.
  const inspect = query ?? windowsVolumeQuery()
  const seen = new Set<string>()
  return paths.flatMap((entry) => {
    // Resolving and lower-casing make `E:\.tovu` and `e:\.TOVU` one key. The label is part of it,
    // so a folder that serves two purposes is reported under both, and the NUL keeps label and
    // path from running together.
    const key = `${entry.label}\0${win32.resolve(entry.path)}`.toLowerCase()
    if (seen.has(key)) return []
    seen.add(key)
    return concernAbout(entry, inspect) ?? []
  })
}

/**
 * Asks about a single path, so there is at most one concern. It can be confirmed only if being
 * removable is the sole objection: NTFS on type 2 gives `confirm`, EXFAT on type 2 gives `block`.
 * A volume that could not be inspected has no drive type and is blocked as well.
 */
export function evaluateWindowsWorkspaceVolume(
  platform: string,
  path: string,
  query?: WindowsVolumeQuery,
): WindowsWorkspaceVolumeDecision {
  const [concern] = diagnoseWindowsVolumes(platform, [{ label: 'workspace', path }], query)
  if (!concern) return { action: 'allow' }
  const usable = concern.driveType === DRIVE_REMOVABLE && isSupported(concern.fileSystem)
  return { action: usable ? 'confirm' : 'block', concern }
}

export function formatWindowsVolumeConcern(concern: WindowsVolumeConcern): string {
  const details = [`path=${concern.path}`, `root=${concern.root}`]
  // Compared with undefined rather than tested for truth, so that drive type 0 is still printed on
  // the next line.
  if (concern.fileSystem !== undefined) details.push(`fs=${concern.fileSystem}`)
  if (concern.driveType !== undefined) details.push(`driveType=${concern.driveType}`)
  return `${concern.label}: ${concern.reason} (${details.join('; ')})`
}

function concernAbout(
  { label, path }: WindowsVolumePath,
  query: WindowsVolumeQuery,
): WindowsVolumeConcern | undefined {
  try {
    const volume = query(path)
    const reason = riskOf(volume)
    return reason ? { label, path, ...volume, reason } : undefined
  } catch (cause) {
    const reason = `could not inspect the Windows volume (${errorMessage(cause)})`
    // The root is derived from the path alone, so a disconnected drive can still be named.
    return { label, path, root: windowsVolumeRoot(path), reason }
  }
}

/**
 * Gives the first objection only, or undefined for a supported file system on a fixed drive. The
 * file system comes first because a drive type cannot make up for it: FAT32 on a removable drive
 * is reported as FAT32.
 */
function riskOf({ fileSystem, driveType }: WindowsVolumeInfo): string | undefined {
  if (!isSupported(fileSystem))
    return `${fileSystem} does not provide the NTFS-style ACL and junction behavior ${DESKTOP_PRODUCT_NAME_EN} relies on`
  switch (driveType) {
    case DRIVE_FIXED:
      return undefined
    case DRIVE_REMOVABLE:
      return 'removable drives can disconnect or expose limited ACL behavior during sandboxed commands and plugin installs'
    case DRIVE_REMOTE:
      return 'network drives can reject local ACL, junction, or executable runtime operations'
    default:
      return `Windows drive type ${driveType} is not a fixed local volume`
  }
}

function isSupported(fileSystem: string | undefined): boolean {
  return isOneOf(SUPPORTED_FILE_SYSTEMS, fileSystem?.toUpperCase())
}
