import type { DesktopNetworkExposure } from './network-access.ts'
import type { DesktopShellMode } from './presentation.ts'

export const DESKTOP_SETTINGS_NAMESPACE = 'tovu-desktop'

export const DESKTOP_MACOS_MATERIALS = ['off', 'transparent'] as const
export type DesktopMacosMaterial = (typeof DESKTOP_MACOS_MATERIALS)[number]

/** `acrylic` is a legacy value that takes effect as `off`. */
export const DESKTOP_WINDOWS_MATERIALS = ['off', 'acrylic', 'mica'] as const
export type DesktopWindowsMaterial = (typeof DESKTOP_WINDOWS_MATERIALS)[number]

export const DESKTOP_LOG_LEVELS = ['debug', 'info', 'warn', 'error'] as const
export type DesktopLogLevel = (typeof DESKTOP_LOG_LEVELS)[number]

/** Mode, materials and port take a restart; the rest applies live. */
export interface DesktopSettings {
  readonly mode: DesktopShellMode
  readonly macosMaterial: DesktopMacosMaterial
  readonly windowsMaterial: DesktopWindowsMaterial
  readonly port: number
  /** Ordinary browsers may be admitted. The desktop never opens one itself. */
  readonly openBrowser: boolean
  readonly networkExposure: DesktopNetworkExposure
  readonly logLevel: DesktopLogLevel
}
