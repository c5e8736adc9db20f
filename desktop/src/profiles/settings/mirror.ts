import { desktopFixedShellMode } from '../../contracts/presentation.ts'
import type { DesktopProfilePreferences } from '../state/preferences.ts'
import {
  type DesktopSetupWizardSettings,
  readDesktopSetupWizardSettings,
  updateDesktopSetupWizardSettings,
} from './leaves.ts'
import { migrateDesktopBrowserAccessSettings } from './migrations.ts'

/** The stored mode is never applied, and the materials stay: they belong to the device, not the profile. */
export function setupSettingsWithProfilePreferences(
  current: DesktopSetupWizardSettings,
  { openBrowser, networkExposure, notifications }: DesktopProfilePreferences,
  platform: string = process.platform,
): DesktopSetupWizardSettings {
  return Object.freeze({
    ...current,
    mode: desktopFixedShellMode(platform),
    openBrowser,
    networkExposure,
    notifications: Object.freeze({ ...notifications }),
  })
}

/** Makes the home's shared document say what this profile prefers. */
export async function mirrorDesktopProfilePreferences(
  documentPath: string,
  preferences: DesktopProfilePreferences,
  platform: string = process.platform,
): Promise<void> {
  const current = readDesktopSetupWizardSettings(documentPath, platform)
  const mirrored = setupSettingsWithProfilePreferences(current, preferences, platform)
  await updateDesktopSetupWizardSettings(documentPath, mirrored, platform)
  // The update skips a document that only reads the same, such as `advanced` with `openBrowser` on,
  // which the Host would refuse at every start.
  await migrateDesktopBrowserAccessSettings(documentPath, platform)
}
