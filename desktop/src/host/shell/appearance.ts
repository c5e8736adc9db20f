// The Web client's language and theme, which the native surfaces follow.
import type { Context } from '@tarnel-ai/korvel'
import { desktopError } from '../../contracts/errors.ts'
import { DESKTOP_LOCALES, type DesktopLocale } from '../../contracts/locale.ts'
import type { DesktopThemeSource } from '../../contracts/presentation.ts'
import { isOneOf } from '../../contracts/records.ts'
import type { DesktopRuntime } from '../../contracts/runtime.ts'
import type {} from '../services.ts'

/**
 * A missing namespace and a value outside DESKTOP_LOCALES both give undefined, so callers must be
 * ready for having no preference.
 */
export function readLocalePreference(ctx: Context): DesktopLocale | undefined {
  const preference = ctx.settings.get('locale')?.preference
  return isOneOf(DESKTOP_LOCALES, preference) ? preference : undefined
}

/**
 * Stricter than the locale reader: without the namespace it throws, so whoever calls it needs
 * ui-theme to be registered by then.
 */
export function readThemeSource(ctx: Context): DesktopThemeSource {
  const theme = ctx.settings.get('ui-theme')
  if (!theme) throw desktopError('custom shell requires the ui-theme settings namespace')
  return theme.preference
}

/** Changes only: the window reads the starting values itself when it mounts. */
export function forwardAppearance(ctx: Context, runtime: DesktopRuntime): void {
  // Each value is read again from the settings, since the event brings just the namespace.
  // Language changes go out on every platform; on Linux theme changes are dropped before the theme
  // is read, so a missing namespace cannot throw there.
  ctx.on('settings/updated', (namespace) => {
    if (namespace === 'locale') runtime.setLocalePreference(readLocalePreference(ctx))
    if (namespace === 'ui-theme' && runtime.platform !== 'linux') runtime.setThemeSource(readThemeSource(ctx))
  })
}
