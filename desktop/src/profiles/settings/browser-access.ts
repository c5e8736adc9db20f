import {
  desktopBrowserAccessEnabled,
  desktopNetworkExposureForBrowserAccess,
} from '../../contracts/network-access.ts'
import type { DesktopProfileSettings } from '../state/preferences.ts'

/** What stored settings amount to: `lan` implies browser access, and only one mode has either. */
export function withEffectiveBrowserAccess(stored: DesktopProfileSettings): DesktopProfileSettings {
  const openBrowser = desktopBrowserAccessEnabled(stored.mode, stored.openBrowser, stored.networkExposure)
  const networkExposure = desktopNetworkExposureForBrowserAccess(openBrowser, stored.networkExposure)
  return { mode: stored.mode, openBrowser, networkExposure }
}
