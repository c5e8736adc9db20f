import type { LogLevel } from './logging.ts'
import type { DesktopNetworkExposure } from './network-access.ts'
import type { DesktopShellMode } from './presentation.ts'
import type { MacosWindowMaterial, PersistedWindowsWindowMaterial } from './window-materials.ts'

export const DESKTOP_SETTINGS_NAMESPACE = 'tovu-desktop'

/** Mode, materials and port take a restart; the rest applies live. */
export interface DesktopSettings {
  readonly mode: DesktopShellMode
  readonly macosMaterial: MacosWindowMaterial
  readonly windowsMaterial: PersistedWindowsWindowMaterial
  readonly port: number
  /** Ordinary browsers may be admitted. The desktop never opens one itself. */
  readonly openBrowser: boolean
  readonly networkExposure: DesktopNetworkExposure
  readonly logLevel: LogLevel
}
