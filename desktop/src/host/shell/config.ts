/*
 * Defines two schemas that share their startup fields: the configuration a generation is composed
 * with, and the settings a user can store. Stored settings are also checked for combinations that
 * the schema cannot express. Comparing the two shapes tells whether a change can be applied to the
 * running generation or needs a new one.
 */
import v, { type Infer, type Schema } from '@tarnel-ai/vettle'
import type { DesktopSettings } from '../../contracts/desktop-settings.ts'
import { desktopError } from '../../contracts/errors.ts'
import { LOG_LEVELS } from '../../contracts/logging.ts'
import {
  DESKTOP_DEFAULT_WEB_PORT,
  DESKTOP_NETWORK_EXPOSURES,
  desktopBrowserAccessAvailable,
} from '../../contracts/network-access.ts'
import {
  DESKTOP_SHELL_MODES,
  type DesktopPlatform,
  desktopFixedShellMode,
} from '../../contracts/presentation.ts'
import {
  DEFAULT_MACOS_WINDOW_MATERIAL,
  DEFAULT_WINDOWS_WINDOW_MATERIAL,
  MACOS_WINDOW_MATERIALS,
} from '../../contracts/window-materials.ts'

/** Fixed when a generation is composed: a change of any of them asks for a restart. */
const STARTUP_FIELDS = {
  mode: v.enum(DESKTOP_SHELL_MODES).default(desktopFixedShellMode(process.platform)),
  macosMaterial: v.enum(MACOS_WINDOW_MATERIALS).default(DEFAULT_MACOS_WINDOW_MATERIAL),
  windowsMaterial: v.enum(['off', 'acrylic', 'mica']).default(DEFAULT_WINDOWS_WINDOW_MATERIAL),
  port: v.number().step(1).min(0).max(65535).default(DESKTOP_DEFAULT_WEB_PORT),
}

const networkExposure = v.enum(DESKTOP_NETWORK_EXPOSURES).default('loopback')
/**
 * Takes the least value and the default: pixels(800, 1280) accepts 800 and up, and gives 1280 when
 * nothing is set.
 */
const pixels = (least: number, usual: number) => v.number().step(1).min(least).default(usual)
/**
 * An http or https address without white space. It has no default, so users of these fields must
 * handle undefined.
 */
const apiRoot = v
  .string()
  .pattern(/^https?:\/\/\S+$/)
  .optional()

/** The `desktop-shell` row's configuration: the values that this generation was composed with. */
export const Config = v.object({
  ...STARTUP_FIELDS,
  networkExposure,
  width: pixels(800, 1280),
  height: pixels(600, 840),
  minWidth: pixels(640, 900),
  minHeight: pixels(480, 640),
  brandingApiBaseUrl: apiRoot,
  providerApiBaseUrl: apiRoot,
})
export type Config = Infer<typeof Config>

export const DesktopSettingsSchema: Schema<DesktopSettings> = v.object({
  ...STARTUP_FIELDS,
  openBrowser: v.boolean().default(false),
  networkExposure,
  logLevel: v.enum(LOG_LEVELS).default('info'),
})

/**
 * Returns nothing for a valid combination and throws for the first rule that is broken. On Linux a
 * mode other than compatibility is refused even with browser access off.
 */
export function validateDesktopSettings(
  { mode, openBrowser }: DesktopSettings,
  platform: DesktopPlatform,
): void {
  if (openBrowser && !desktopBrowserAccessAvailable(mode))
    throw desktopError('browser access requires compatibility mode')
  if (platform === 'linux' && mode !== 'compatibility')
    throw desktopError('custom desktop shell modes are supported on macOS and Windows')
}

/** The settings that a generation is composed with. */
export type StartupSettings = Omit<DesktopSettings, 'logLevel'>

/**
 * With a composed port of 5000, a stored 5001 gives true. A change of openBrowser or
 * networkExposure alone gives false, since those are applied while running. A new startup field
 * must be added to the keys here too, or changing it will not ask for a restart.
 */
export function needsRestart(settings: StartupSettings, composed: Config): boolean {
  const keys = ['mode', 'macosMaterial', 'windowsMaterial', 'port'] as const
  return keys.some((key) => settings[key] !== composed[key])
}
