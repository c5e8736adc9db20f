// The ten leaves of the settings document that decide how the next generation starts.
import { isDeepStrictEqual } from 'node:util'
import { PRIVATE_FILE_MODE } from '../../base/state-file.ts'
import { DESKTOP_SETTINGS_NAMESPACE } from '../../contracts/desktop-settings.ts'
import { desktopTypeError } from '../../contracts/errors.ts'
import {
  DESKTOP_NETWORK_EXPOSURES,
  type DesktopNetworkExposure,
  desktopBrowserAccessAvailable,
  desktopNetworkExposureForBrowserAccess,
} from '../../contracts/network-access.ts'
import {
  DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE,
  type DesktopNotificationSettings,
  isDesktopNotificationSettings,
  notificationSettingsFrom,
} from '../../contracts/notification-settings.ts'
import {
  DESKTOP_SHELL_MODES,
  type DesktopShellMode,
  desktopFixedShellMode,
} from '../../contracts/presentation.ts'
import { isOneOf, isRecord } from '../../contracts/records.ts'
import {
  MACOS_WINDOW_MATERIALS,
  type MacosWindowMaterial,
  parseMacosWindowMaterial,
  parseWindowsWindowMaterial,
  WINDOWS_WINDOW_MATERIALS,
  type WindowsWindowMaterial,
} from '../../contracts/window-materials.ts'
import { withEffectiveBrowserAccess } from './browser-access.ts'
import {
  invalidDocument,
  loadSettingsDocument,
  MAX_SETTINGS_DOCUMENT_BYTES,
  resolveDocumentPath,
  type SettingsDocument,
} from './document.ts'

/**
 * Frozen, so that no importer can change these values for the others.
 */
export const desktopSetupWizardSettingsConstants = Object.freeze({
  desktopNamespace: DESKTOP_SETTINGS_NAMESPACE,
  notificationsNamespace: DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE,
  maxDocumentBytes: MAX_SETTINGS_DOCUMENT_BYTES,
  fileMode: PRIVATE_FILE_MODE,
})

/**
 * Aliases of the contract types, so a value added to a contract is accepted here without a second
 * definition.
 */
export type DesktopSetupWizardMode = DesktopShellMode
export type DesktopSetupWizardMacosMaterial = MacosWindowMaterial
export type DesktopSetupWizardWindowsMaterial = WindowsWindowMaterial
export type DesktopSetupWizardNetworkExposure = DesktopNetworkExposure
export type DesktopSetupWizardNotifications = DesktopNotificationSettings

/** Both materials are carried on every platform, so a document moved between machines keeps both. */
export interface DesktopSetupWizardSettings {
  readonly mode: DesktopSetupWizardMode
  readonly macosMaterial: DesktopSetupWizardMacosMaterial
  readonly windowsMaterial: DesktopSetupWizardWindowsMaterial
  /**
   * Effective only in a mode that has browser access. In a stored document `lan` also turns it on,
   * whereas an update has to ask for it explicitly.
   */
  readonly openBrowser: boolean
  readonly networkExposure: DesktopSetupWizardNetworkExposure
  readonly notifications: DesktopSetupWizardNotifications
}

/**
 * Five plain leaves, plus `notifications` standing for its five switches. A leaf missing from this
 * list would not be compared, so an update changing that leaf alone would write nothing.
 */
export const SETUP_SETTINGS_KEYS = [
  'mode',
  'macosMaterial',
  'windowsMaterial',
  'openBrowser',
  'networkExposure',
  'notifications',
] as const

/**
 * Used for the whole document and for a single section alike: names mapped to values that are
 * still unchecked.
 */
type Root = SettingsDocument['root']

/**
 * Projects an empty root through the same path as a read, so the defaults cannot drift from what
 * an empty document yields. For linux that is `compatibility`, browser access off, `loopback` and
 * all notifications on.
 */
export function defaultDesktopSetupWizardSettings(
  platform: string = process.platform,
): DesktopSetupWizardSettings {
  return project({}, platform)
}

/**
 * Missing leaves take their defaults, while a present leaf of a wrong kind throws. The browser
 * access returned is the effective one: `mode: advanced, openBrowser: true` reads as `openBrowser:
 * false`.
 */
export function readDesktopSetupWizardSettings(
  documentPath: string,
  platform: string = process.platform,
): DesktopSetupWizardSettings {
  return project(loadSettingsDocument(documentPath).root, platform)
}

/** Writes all ten leaves, or nothing when the document already amounts to them. */
export async function updateDesktopSetupWizardSettings(
  documentPath: string,
  value: DesktopSetupWizardSettings,
  platform: string = process.platform,
): Promise<DesktopSetupWizardSettings> {
  const path = resolveDocumentPath(documentPath)
  // The value is checked before the document is loaded, so a malformed update fails without
  // reaching the file.
  const next = normalise(value, platform)
  const document = loadSettingsDocument(path)
  // Compares what the document means, not what it says. An empty document equals the defaults and
  // stays empty; equally, a stored value that merely reads the same as `next` is not rewritten.
  if (!sameDesktopSetupWizardSettings(project(document.root, platform), next)) {
    // Notifications live in a namespace of their own, so the settings are split into two sections
    // and saved in one write.
    const { notifications, ...desktop } = next
    await document.save({
      [DESKTOP_SETTINGS_NAMESPACE]: desktop,
      [DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE]: notifications,
    })
  }
  // Callers should continue with this value rather than their own, as browser access may have been
  // withdrawn from it.
  return next
}

export function sameDesktopSetupWizardSettings(
  current: DesktopSetupWizardSettings,
  next: DesktopSetupWizardSettings,
): boolean {
  // Deep equality is needed for `notifications`, which is a separate object on each side even when
  // its switches agree.
  return SETUP_SETTINGS_KEYS.every((leaf) => isDeepStrictEqual(current[leaf], next[leaf]))
}

/** The leaves checked and with their defaults, but with browser access still as it is stored. */
export function storedLeaves(root: Root, platform: string): DesktopSetupWizardSettings {
  // Both sections are fetched before any leaf is parsed, so a section that is not a map fails
  // first.
  const desktop = section(root, DESKTOP_SETTINGS_NAMESPACE)
  const notifications = section(root, DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE)
  const mode = parseMode(desktop.mode, platform)
  const networkExposure = parseExposure(desktop.networkExposure)
  // Absent means off here, whereas an absent notification switch below means on.
  const openBrowser = parseSwitch(desktop, 'openBrowser', false)
  return {
    mode,
    macosMaterial: parseMacosWindowMaterial(desktop.macosMaterial),
    windowsMaterial: parseWindowsWindowMaterial(desktop.windowsMaterial),
    openBrowser,
    networkExposure,
    notifications: notificationSettingsFrom((name) => parseSwitch(notifications, name, true)),
  }
}

export function section(root: Root, namespace: string): Root {
  // The default replaces undefined only. A missing section becomes an empty map, but
  // `tovu-desktop:` with nothing after it is null and is refused below.
  const { [namespace]: value = {} } = root
  if (isRecord(value)) return value
  throw invalidDocument(`${namespace} must be a map`)
}

function project(root: Root, platform: string): DesktopSetupWizardSettings {
  const stored = storedLeaves(root, platform)
  // The later spread wins, replacing the stored browser access with the effective one. With
  // `networkExposure: lan` alone on linux, `openBrowser` goes from false to true.
  return Object.freeze({ ...stored, ...withEffectiveBrowserAccess(stored) })
}

/**
 * Takes unknown because the static type of an update is not relied on at run time. An absent mode
 * or exposure gets its default; every other leaf must be present and valid.
 */
function normalise(value: unknown, platform: string): DesktopSetupWizardSettings {
  if (!isRecord(value)) throw desktopTypeError('invalid Setup Wizard settings update')
  const { macosMaterial, windowsMaterial, notifications } = value
  const mode = parseMode(value.mode, platform)
  if (!isOneOf(MACOS_WINDOW_MATERIALS, macosMaterial))
    throw desktopTypeError('macOS Setup Wizard material must be off or transparent')
  if (!isOneOf(WINDOWS_WINDOW_MATERIALS, windowsMaterial))
    throw desktopTypeError('Windows Setup Wizard material must be off or mica')
  if (typeof value.openBrowser !== 'boolean')
    throw desktopTypeError('Setup Wizard openBrowser must be a boolean')
  // Unlike in a stored document, `lan` alone grants nothing here.
  const openBrowser = value.openBrowser && desktopBrowserAccessAvailable(mode)
  const exposure = parseExposure(value.networkExposure)
  if (!isRecord(notifications)) throw desktopTypeError('Setup Wizard notifications must be a map')
  if (!isDesktopNotificationSettings(notifications))
    throw desktopTypeError('Setup Wizard update must contain all five notification booleans')
  // Built leaf by leaf, so extra keys in the update are dropped. The exposure follows the granted
  // access, not the requested one: `advanced` with `openBrowser: true` and `lan` gives false and
  // `loopback`.
  return Object.freeze({
    mode,
    macosMaterial,
    windowsMaterial,
    openBrowser,
    networkExposure: desktopNetworkExposureForBrowserAccess(openBrowser, exposure),
    notifications: notificationSettingsFrom((name) => notifications[name]),
  })
}

/**
 * The platform matters only for an absent mode. A stored mode is accepted on any platform and left
 * for the shell mode migration to correct.
 */
function parseMode(value: unknown, platform: string): DesktopShellMode {
  if (value === undefined) return desktopFixedShellMode(platform)
  if (isOneOf(DESKTOP_SHELL_MODES, value)) return value
  throw invalidDocument('tovu-desktop.mode must be compatibility, extended, or advanced')
}

/**
 * The parameter default covers undefined alone, so a stored null is refused.
 */
function parseExposure(value: unknown = 'loopback'): DesktopNetworkExposure {
  if (isOneOf(DESKTOP_NETWORK_EXPOSURES, value)) return value
  throw invalidDocument('tovu-desktop.networkExposure must be loopback or lan')
}

/**
 * `absent` is the caller's default for a missing switch. Strings such as `sometimes` and numbers
 * are refused rather than coerced.
 */
function parseSwitch(leaves: Root, name: string, absent: boolean): boolean {
  const { [name]: value = absent } = leaves
  if (typeof value === 'boolean') return value
  throw invalidDocument(`${name} must be a boolean`)
}
