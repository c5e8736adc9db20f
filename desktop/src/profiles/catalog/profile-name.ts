import { randomUUID } from 'node:crypto'
import { sep } from 'node:path'
import { resolveProfileDir } from '@tarnel-ai/tovu-app-boot'
import { INSTALLED_PACKAGES_FOLDER } from '../../base/application-archive.ts'
import { succeeds } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'

/** The launcher's own profile, which it creates and repairs as needed. */
export const DESKTOP_PROFILE_NAME = 'desktop'
const MAX_PROFILE_NAME_BYTES = 255

const INTERNAL_PROFILE_STAGING_PATTERN =
  /^\..+\.(?:creating|deleting|incomplete)-\d+-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

// Windows' rules hold everywhere, so that a home can move between systems.
const FORBIDDEN_SHAPES = [
  /^$/,
  /[/\\<>:"|?*\u0000-\u001f\u007f-\u009f]/,
  /[. ]$/,
  /^(?:CON|PRN|AUX|NUL|COM[1-9]|LPT[1-9])(?:\.|$)/i,
  INTERNAL_PROFILE_STAGING_PATTERN,
]

/** What a name must pass before it becomes a folder, a stored value or a command's argument. */
export function assertDesktopProfileName(name: unknown): asserts name is string {
  if (
    typeof name !== 'string' ||
    name === INSTALLED_PACKAGES_FOLDER ||
    Buffer.byteLength(name) > MAX_PROFILE_NAME_BYTES ||
    FORBIDDEN_SHAPES.some((shape) => shape.test(name))
  ) {
    throw desktopError(`invalid desktop profile name ${JSON.stringify(name)}`)
  }
  // The framework may refuse more.
  resolveProfileDir(name, sep)
}

export function isDesktopProfileName(name: unknown): name is string {
  return succeeds(() => assertDesktopProfileName(name))
}

/** A fresh name, beside the profile and invisible to discovery, for a profile on its way in or out. */
export function stagingEntryName(
  profileName: string,
  purpose: 'creating' | 'deleting' | 'incomplete',
): string {
  const suffix = `.${purpose}-${process.pid}-${randomUUID()}`
  const room = new Uint8Array(MAX_PROFILE_NAME_BYTES - '.'.length - suffix.length)
  const { read } = new TextEncoder().encodeInto(profileName, room)
  // The pattern's `.` matches no line separator, and a name may hold one.
  return `.${profileName.slice(0, read).replace(/[\u2028\u2029]/g, '_')}${suffix}`
}

export function profileError(name: string, complaint: string): Error {
  return desktopError(`profile ${JSON.stringify(name)} ${complaint}`)
}
