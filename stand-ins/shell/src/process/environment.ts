/*
 * Turns the environment into constants when first imported; for the paths and the locale, an empty
 * variable counts as unset.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'

/** Read once: the application may replace its environment with the login shell's. */
export const HAS_DISPLAY = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
export const IS_WAYLAND = process.env.XDG_SESSION_TYPE === 'wayland'
export const IS_CONTROLLED = Boolean(process.env.STAND_IN_CONTROL)
export const LOCALE = localeOf(process.env.LC_ALL || process.env.LC_MESSAGES || process.env.LANG)
export const HOME = homedir()
export const CONFIG_HOME = process.env.XDG_CONFIG_HOME || join(HOME, '.config')
export const DATA_HOME = process.env.XDG_DATA_HOME || join(HOME, '.local', 'share')

function localeOf(setting = ''): string {
  // `de_DE.UTF-8` gives `de-DE` and `de` stays `de`; `C`, or no setting at all, falls back to
  // `en-US`.
  return /^[a-z]{2,3}(_[A-Z]{2})?(?=$|[.@])/.exec(setting)?.[0].replace('_', '-') ?? 'en-US'
}
