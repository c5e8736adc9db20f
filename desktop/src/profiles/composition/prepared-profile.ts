import type { Patch } from '@tarnel-ai/korvel-plugin-loader'
import type { Profile } from '@tarnel-ai/tovu-app-boot'
import type { DesktopStartupSettings } from './startup-settings.ts'

export type { ProfileManifest as DesktopProfileManifest } from '@tarnel-ai/tovu-app-boot'

export interface DesktopProfilePreparationHooks {
  /** The user's opt-in for the Ferrow bridge. */
  readonly frEnabled?: boolean
  /** Called before the document is parsed, so that recovery can offer to open a malformed one. */
  readonly onSettingsDocumentResolved?: (path: string) => void
  /** IPv4 literals, sampled once for the generation. */
  readonly lanAddresses?: readonly string[]
  /** Where a packaged application keeps its agent presets. */
  readonly systemPresetRoot?: string
}

/** An optional client row of the machine-wide patch whose package this profile cannot reach. */
export interface SkippedOptionalEntry {
  readonly id?: string
  readonly name: string
}

/** One composed generation. Plain data: it crosses the control channel whole. */
export interface PreparedDesktopProfile extends DesktopStartupSettings {
  readonly homeDir: string
  readonly profile: Profile
  /** The Loader's root file. It is empty; every row comes from `patches`. */
  readonly rootConfig: string
  /** The URL of the profile's manifest, from which plugins are imported by name. */
  readonly bareModuleBaseUrl: string
  readonly patches: Patch[]
  readonly skippedOptionalEntries: readonly SkippedOptionalEntry[]
  readonly lanAddresses: readonly string[]
  readonly settingsDocument: string
  /** Whether the bridge is really part of this generation. */
  readonly frEnabled: boolean
  /** Why it is not, although it was asked for. */
  readonly frFailure?: string
  /** The profile's packages must be reinstalled before it boots. */
  readonly requiresDependencyMigration: boolean
}
