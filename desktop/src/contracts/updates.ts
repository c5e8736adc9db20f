export type DesktopReleaseChannel = 'stable' | 'beta'

/** A canonical lower-case version-4 UUID. Only a value that passed the check has this type. */
export type DesktopInstallationId = string & { readonly checked: 'DesktopInstallationId' }

export interface UpdateCheckResult {
  readonly status: 'up-to-date' | 'update-available'
  readonly currentVersion: string
  readonly latestVersion: string
}
