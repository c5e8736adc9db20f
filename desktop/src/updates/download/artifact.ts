// What makes a platform, a version and a path fit for an installer.
import { extname, resolve } from 'node:path'
import { isOneLineAbsolutePath } from '../../base/absolute-path.ts'
import { DESKTOP_EXECUTABLE_NAME } from '../../base/identity.ts'
import type { DesktopDownloadPlatform, DesktopReleaseChannel } from '../../contracts/updates.ts'
import { releaseChannelOf } from '../channels.ts'
import { invalidOptions } from './errors.ts'

/** A virus scanner reads a whole installer before it lets go of it. */
export const INSTALLER_PATIENCE_MS = 30_000

export const DESKTOP_DOWNLOAD_PLATFORMS = ['darwin', 'win32'] as const

/**
 * The keys double as the list of platforms that assertDownloadPlatform accepts. The extension both
 * ends the suggested file name and decides which destination paths pass.
 */
const LOCAL_FILES = {
  darwin: { system: 'mac', extension: '.dmg' },
  win32: { system: 'windows', extension: '.exe' },
}

/** Without the version, so that a newer download replaces an older one. */
export function desktopUpdateFilename(
  platform: string,
  version: string,
  channel: DesktopReleaseChannel = 'stable',
): string {
  assertDownloadPlatform(platform)
  assertVersionOfChannel(version, channel)
  const { system, extension } = LOCAL_FILES[platform]
  // Beta gets a name of its own, so its download does not replace a stable one: on win32 the name
  // ends in `-Beta-windows.exe`, for stable in `-windows.exe`.
  return `${DESKTOP_EXECUTABLE_NAME}${channel === 'beta' ? '-Beta' : ''}-${system}${extension}`
}

export function assertDownloadPlatform(platform: string): asserts platform is DesktopDownloadPlatform {
  // Looks at own keys only, because a name such as `toString` is inherited by the object and would
  // pass an `in` test.
  if (!Object.hasOwn(LOCAL_FILES, platform))
    throw invalidOptions(`Unsupported update download platform: ${platform}`)
}

export function assertVersionOfChannel(version: string, channel: DesktopReleaseChannel): void {
  if (releaseChannelOf(version) !== channel)
    throw invalidOptions(`The update version must match the ${channel} channel.`)
}

export function resolveInstallerPath(path: string, platform: DesktopDownloadPlatform): string {
  const resolved = resolveAbsolute(path, 'The update destination path must be absolute.')
  const { extension } = LOCAL_FILES[platform]
  // Case does not matter: `Setup.EXE` passes for win32, `setup.dmg` does not.
  if (extname(path).toLowerCase() !== extension)
    throw invalidOptions(`The update destination must use ${extension}.`)
  return resolved
}

export function resolveAbsolute(path: string, refusal: string): string {
  // Must come before resolve(), which would turn a relative path into an absolute one under the
  // working directory.
  if (!isOneLineAbsolutePath(path)) throw invalidOptions(refusal)
  return resolve(path)
}
