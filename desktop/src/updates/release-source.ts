// Where releases are published: one manifest that names the newest version, and a folder per version.
import { DESKTOP_EXECUTABLE_NAME } from '../base/identity.ts'

export const DEFAULT_RELEASE_BASE = 'https://releases.example.invalid'
export const DESKTOP_RELEASE_PREFIX = 'dravel-agent/win'

const LOOPBACK_HOST = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/

export interface DesktopReleaseSource {
  readonly base: string
  readonly prefix: string
}

/** Never kept: the product's environment file is applied after this module has loaded. */
export function desktopReleaseSource(environment: NodeJS.ProcessEnv = process.env): DesktopReleaseSource {
  const base = environment.DESKTOP_RELEASE_BASE?.trim() || DEFAULT_RELEASE_BASE
  const prefix = environment.DESKTOP_RELEASE_PREFIX?.trim().replace(/^\/+|\/+$/g, '')
  return Object.freeze({ base: base.replace(/\/+$/, ''), prefix: prefix || DESKTOP_RELEASE_PREFIX })
}

export function desktopReleaseEndpoint({ base, prefix } = desktopReleaseSource()): string {
  return `${base}/${prefix}/latest/release.json`
}

export function desktopInstallerFileName(platform: string): string | undefined {
  if (platform === 'win32') return `${DESKTOP_EXECUTABLE_NAME}-x64-Setup.exe`
  if (platform === 'darwin') return `${DESKTOP_EXECUTABLE_NAME}-arm64.dmg`
  return undefined
}

/** The version goes into the path as it is, so check it first. */
export function desktopInstallerUrl(
  version: string,
  platform: string,
  { base, prefix } = desktopReleaseSource(),
): string | undefined {
  const fileName = desktopInstallerFileName(platform)
  return fileName && `${base}/${prefix}/${version}/${fileName}`
}

/** What comes from here ends up being run, so it must not be open to change on its way. */
export function isSecureReleaseUrl(address: string): boolean {
  const url = URL.parse(address)
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK_HOST.test(url.hostname))
}
