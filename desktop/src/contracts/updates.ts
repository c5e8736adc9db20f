export type DesktopReleaseChannel = 'stable' | 'beta'

/** A canonical lower-case version-4 UUID. Only a value that passed the check has this type. */
export type DesktopInstallationId = string & { readonly checked: 'DesktopInstallationId' }

export type DesktopDownloadPlatform = 'darwin' | 'win32'

/** SHA-256 digests in hex, by the name under which each installer is published. */
export type InstallerDigests = Readonly<Record<string, string>>

export type UpdateRequest = (url: string, init: RequestInit) => Promise<Response>

export interface UpdateCheckResult {
  readonly status: 'up-to-date' | 'update-available'
  readonly currentVersion: string
  readonly latestVersion: string
  /** Of the latest version, when its manifest has them. */
  readonly sha256?: InstallerDigests
}
