// The data that a first-run Setup page would exchange with the launcher. No such page is shown.
import { type DesktopMarketProvider, isDesktopMarketProviderName } from '../../contracts/market.ts'
import {
  DESKTOP_NETWORK_EXPOSURES,
  type DesktopNetworkExposure,
  desktopBrowserAccessAvailable,
} from '../../contracts/network-access.ts'
import { isDesktopNotificationSettings } from '../../contracts/notification-settings.ts'
import { DESKTOP_PLATFORMS, DESKTOP_SHELL_MODES, type DesktopPlatform } from '../../contracts/presentation.ts'
import { hasExactKeys, isOneOf, isRecord } from '../../contracts/records.ts'
import { MACOS_WINDOW_MATERIALS, WINDOWS_WINDOW_MATERIALS } from '../../contracts/window-materials.ts'
import { isDesktopProfileName } from '../catalog/profile-name.ts'
import { type DesktopSetupWizardSettings, SETUP_SETTINGS_KEYS } from './leaves.ts'

export interface DesktopSetupWizardSelection extends DesktopSetupWizardSettings {
  /**
   * The one key a selection may leave out; an explicit undefined is accepted as well.
   */
  readonly frEnabled?: boolean
  readonly market: DesktopMarketProvider
}

/**
 * Carries the current selection flat beside the facts about the launcher, which is why its guard
 * has to separate the two.
 */
export interface DesktopSetupWizardInput extends DesktopSetupWizardSelection {
  readonly appVersion: string
  readonly profileName: string
  readonly platform: DesktopPlatform
  readonly micaSupported: boolean
}

/**
 * Only `complete` carries a selection, so a caller must check `action` before reading it.
 */
export type DesktopSetupWizardResult =
  | { readonly action: 'complete'; readonly selection: DesktopSetupWizardSelection }
  | { readonly action: 'skip' | 'quit' }

export const isDesktopSetupWizardNotifications = isDesktopNotificationSettings

/**
 * Checks each value on its own and refuses missing or unknown keys. Whether the values fit
 * together, such as `lan` without `openBrowser`, is left to
 * `desktopSetupWizardSelectionIsAvailable`.
 */
export function isDesktopSetupWizardSelection(value: unknown): value is DesktopSetupWizardSelection {
  return (
    hasExactKeys(value, [...SETUP_SETTINGS_KEYS, 'market'], ['frEnabled']) &&
    isOneOf(DESKTOP_SHELL_MODES, value.mode) &&
    isOneOf(MACOS_WINDOW_MATERIALS, value.macosMaterial) &&
    isOneOf(WINDOWS_WINDOW_MATERIALS, value.windowsMaterial) &&
    typeof value.openBrowser === 'boolean' &&
    isOneOf(DESKTOP_NETWORK_EXPOSURES, value.networkExposure) &&
    isDesktopNotificationSettings(value.notifications) &&
    isOneOf([undefined, true, false], value.frEnabled) &&
    isDesktopMarketProviderName(value.market)
  )
}

export function isDesktopSetupWizardInput(value: unknown): value is DesktopSetupWizardInput {
  if (!isRecord(value)) return false
  // The four launcher fields are taken out so the rest can pass the exact key check of a
  // selection. An unknown key in the input ends up in `selection` and fails there.
  const { appVersion, profileName, platform, micaSupported, ...selection } = value
  return (
    typeof appVersion === 'string' &&
    /^[A-Za-z0-9.+-]{1,128}$/.test(appVersion) &&
    isDesktopProfileName(profileName) &&
    isOneOf(DESKTOP_PLATFORMS, platform) &&
    typeof micaSupported === 'boolean' &&
    isDesktopSetupWizardSelection(selection)
  )
}

export function desktopSetupWizardSelectionIsAvailable(
  { mode, openBrowser, networkExposure, windowsMaterial }: DesktopSetupWizardSelection,
  { platform, micaSupported }: Pick<DesktopSetupWizardInput, 'platform' | 'micaSupported'>,
): boolean {
  // Mode, browser access and exposure form a chain: `lan` needs `openBrowser`, which needs a mode
  // that grants it.
  if (openBrowser && !desktopBrowserAccessAvailable(mode)) return false
  if (networkExposure === 'lan' && !openBrowser) return false
  if (platform === 'linux') return mode === 'compatibility'
  // Mica support matters on win32 alone. Elsewhere a selected `mica` passes, because both
  // materials are carried on every platform.
  return platform !== 'win32' || windowsMaterial !== 'mica' || micaSupported
}

export function desktopSetupWizardRequiresLanConfirmation(
  current: DesktopNetworkExposure,
  requested: DesktopNetworkExposure,
): boolean {
  // Only the step from `loopback` to `lan` asks; staying on `lan` or going back does not.
  return current === 'loopback' && requested === 'lan'
}

export function desktopSetupWizardRequiresLanAcknowledgement(
  current: DesktopNetworkExposure,
  requested: DesktopNetworkExposure,
  acknowledged: boolean,
): boolean {
  // Stricter than the confirmation: staying on `lan` also asks until it has been acknowledged, and
  // a new step from `loopback` asks even if it was acknowledged before.
  return requested === 'lan' && (!acknowledged || current === 'loopback')
}

/**
 * `Object.freeze` is shallow, so the notifications are copied and frozen separately. The caller's
 * own objects stay mutable.
 */
export function freezeDesktopSetupWizardSelection(
  selection: DesktopSetupWizardSelection,
): DesktopSetupWizardSelection {
  return Object.freeze({ ...selection, notifications: Object.freeze({ ...selection.notifications }) })
}
