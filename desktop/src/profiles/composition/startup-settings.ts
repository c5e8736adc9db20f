// The settings that a generation fixes before its Host, and so its settings service, exists.
import { resolveSpec, type Config as SettingsFileConfig } from '@tarnel-ai/tovu-settings-file'
import { readFileSync } from '../../base/patient-files.ts'
import { attempt } from '../../contracts/attempt.ts'
import { DESKTOP_SETTINGS_NAMESPACE } from '../../contracts/desktop-settings.ts'
import { desktopError, errorCode } from '../../contracts/errors.ts'
import {
  DESKTOP_DEFAULT_WEB_PORT,
  type DesktopNetworkExposure,
  desktopBrowserAccessEnabled,
  desktopNetworkExposureForBrowserAccess,
  isPort,
  parseDesktopNetworkExposure,
  parseDesktopOpenBrowser,
} from '../../contracts/network-access.ts'
import {
  DESKTOP_SHELL_MODES,
  type DesktopShellMode,
  desktopFixedShellMode,
} from '../../contracts/presentation.ts'
import { isOneOf, isRecord } from '../../contracts/records.ts'
import {
  type MacosWindowMaterial,
  parseMacosWindowMaterial,
  parseWindowsWindowMaterial,
  type WindowsWindowMaterial,
} from '../../contracts/window-materials.ts'
import { yamlValue } from '../settings/document.ts'
import { parseYamlDocument } from './yaml-document.ts'

/**
 * These values have been validated and adjusted to one another, so they can differ from what the
 * document stores.
 */
export interface DesktopStartupSettings {
  readonly mode: DesktopShellMode
  readonly macosMaterial: MacosWindowMaterial
  readonly windowsMaterial: WindowsWindowMaterial
  readonly port: number
  /** Only ever true in `compatibility` mode. */
  readonly openBrowser: boolean
  /** `lan` only with `openBrowser`. */
  readonly networkExposure: DesktopNetworkExposure
}

export function readDesktopStartupSettings(
  config: SettingsFileConfig,
  platform: NodeJS.Platform = process.platform,
): DesktopStartupSettings {
  return desktopStartupSettingsFromSettings(readSettingsDocument(config), platform)
}

/**
 * Works on an already parsed document. A missing section gives the defaults for everything, while
 * a wrong value throws instead of falling back to its default.
 */
export function desktopStartupSettingsFromSettings(
  document: unknown,
  platform: NodeJS.Platform = process.platform,
): DesktopStartupSettings {
  if (!isRecord(document)) throw desktopError('settings document must be a map of namespace sections')
  // The default covers only an absent section; a null one goes on to the map check.
  const { [DESKTOP_SETTINGS_NAMESPACE]: stored = {} } = document
  if (!isRecord(stored)) throw desktopError(`${DESKTOP_SETTINGS_NAMESPACE} settings must be a map`)

  // The mode comes first because browser access depends on it. The order of these calls also
  // decides which fault is reported when there are several.
  const mode = parseDesktopShellMode(stored.mode, platform)
  const exposure = parseDesktopNetworkExposure(stored.networkExposure)
  // The stored flag is only one of three inputs: compatibility with false and `lan` gives true,
  // whereas advanced with true and `lan` gives false, and the exposure below then falls back to
  // `loopback`.
  const openBrowser = desktopBrowserAccessEnabled(mode, parseDesktopOpenBrowser(stored.openBrowser), exposure)
  const port = parseDesktopPort(stored.port)
  return {
    mode,
    macosMaterial: parseMacosWindowMaterial(stored.macosMaterial),
    windowsMaterial: parseWindowsWindowMaterial(stored.windowsMaterial),
    port,
    openBrowser,
    networkExposure: desktopNetworkExposureForBrowserAccess(openBrowser, exposure),
  }
}

/**
 * Parses the whole section to get the mode, so an invalid port or material makes this throw as
 * well.
 */
export function readDesktopShellMode(
  config: SettingsFileConfig,
  platform?: NodeJS.Platform,
): DesktopShellMode {
  return readDesktopStartupSettings(config, platform).mode
}

/**
 * Judges by the platform of the running process, as no other can be passed.
 */
export function desktopShellModeFromSettings(document: unknown): DesktopShellMode {
  return desktopStartupSettingsFromSettings(document).mode
}

/** Linux has only the one mode, and reads the other two as that, so that a home copied there still starts. */
export function parseDesktopShellMode(
  value: unknown,
  platform: NodeJS.Platform = process.platform,
): DesktopShellMode {
  // Without a stored mode the platform decides: advanced on macOS, compatibility on Linux.
  if (value === undefined) return desktopFixedShellMode(platform)
  // Checked before the Linux rule, so an unknown mode such as `glass` is refused there too.
  if (!isOneOf(DESKTOP_SHELL_MODES, value)) {
    throw desktopError(
      `${DESKTOP_SETTINGS_NAMESPACE}.mode must be "compatibility", "extended", or "advanced"`,
    )
  }
  return platform === 'linux' ? desktopFixedShellMode(platform) : value
}

export function parseDesktopPort(value: unknown): number {
  if (value === undefined) return DESKTOP_DEFAULT_WEB_PORT
  // A bigint is converted first so that it meets the same range check: 7n becomes 7 and passes,
  // 65536n becomes 65536 and is refused. Text such as "43189" is not converted and throws.
  const port = typeof value === 'bigint' ? Number(value) : value
  // The second argument admits 0 as the lowest port.
  if (isPort(port, 0)) return port
  throw desktopError(`${DESKTOP_SETTINGS_NAMESPACE}.port must be an integer from 0 through 65535`)
}

/**
 * The resolved format, not the content, selects the parser, so YAML text in a JSON settings file
 * throws a `SyntaxError`.
 */
function readSettingsDocument(config: SettingsFileConfig): unknown {
  const { file, format } = resolveSpec(config)
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (cause) {
    // Only a missing file means that nothing has been set. Other read errors, such as a denied
    // permission, are passed on, since defaults would hide the user's settings.
    if (errorCode(cause) === 'ENOENT') return {}
    throw cause
  }
  // The second parse is only for its error, which shows the user the place.
  if (format === 'yaml')
    return attempt(() => yamlValue(text)) ?? parseYamlDocument(text, `settings document at ${file}`).toJS()
  // An empty or blank file has no JSON value to parse and counts as no settings.
  return text.trim() === '' ? {} : JSON.parse(text)
}
