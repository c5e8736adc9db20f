import type { LaunchEnvironmentSnapshot } from '@tarnel-ai/tovu-launch-environment'
import type { DesktopRuntime } from '../contracts/runtime.ts'
import type { PreparedDesktopProfile } from '../profiles/composition/prepared-profile.ts'
import type { DesktopPnpmBootstrap } from '../profiles/packages/pnpm-contract.ts'
import type { DesktopProfilePreferences } from '../profiles/state/preferences.ts'
import type { DesktopReleaseUserDataLocations } from '../profiles/state/usage.ts'
import type { DesktopLanHttpsCertificateResult } from './lan/certificate-types.ts'

/** What one Host generation is made from. All but the launch environment is plain data. */
export interface DesktopHostOptions {
  readonly prepared: PreparedDesktopProfile
  readonly profilePreferences: DesktopProfilePreferences
  readonly homeDir: string
  readonly activeProfileName: string
  readonly pluginManagementStatePath: string
  readonly selectionStatePath: string
  /** Holds the profiles' preferences. In Safe Mode it is not the real data folder. */
  readonly marketUserDataDir: string
  readonly releaseUserDataLocations: DesktopReleaseUserDataLocations
  readonly desktopLaunchEnvironment: LaunchEnvironmentSnapshot
  readonly desktopPnpmBootstrap: DesktopPnpmBootstrap
  readonly logDirectory: string
  readonly userDataDirectory: string
  /** Only a start behind the sign-in gate can; any other must not even record a switch. */
  readonly canSwitchUser: boolean
}

/** A Host's lifetime: disposing of it ends the Host. */
export interface DesktopStartupGenerationHost {
  readonly fiber: { dispose(): Promise<void> }
}

/** What the launcher gives to start a Host, isolated or in its own process. */
export interface DesktopHostStart {
  readonly host: DesktopHostOptions
  readonly runtime: DesktopRuntime
  /** The value of the header that marks the main window's requests. */
  readonly rendererToken: string
  prepareCertificate(): Promise<DesktopLanHttpsCertificateResult>
  bindHost(host: DesktopStartupGenerationHost): void
  requestQuit(code: number): void | Promise<void>
  /** A child that could not be started, or that was lost after its boot. */
  onFailure(error: Error): void
}

/** Which of the optional Ferrow bridge's services a running Host holds. */
export interface DesktopHostServices {
  readonly frRuntime: boolean
  readonly frOnboarding: boolean
}
