/*
 * Fills two slots of the framework's settings dialog, with the dictionaries and styles their
 * components draw with. `applyDesktopSettings` creates one settings API and passes it to both
 * components through their `inject` functions. It returns the same instance to its caller, so
 * dialog and caller work through one client. The user's settings reach the page as two scopes,
 * bound to the shell's and the notifications' namespaces.
 */
import type {} from '@tarnel-ai/tovu-client-locale/client'
import type { SlotProps } from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { DESKTOP_SETTINGS_NAMESPACE as DESKTOP_SHELL_SETTINGS_NAMESPACE } from '../../contracts/desktop-settings.ts'
import { DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE } from '../../contracts/notification-settings.ts'
import type { DesktopClientEnvironment } from '../environment.ts'
import { DesktopNativeActions } from '../native-actions/native-actions.tsx'
import { installStylesOnce } from '../page/document.ts'
import { createDesktopSettingsApi, type DesktopSettingsApi } from './api.ts'
import { DesktopSettingsSection, type DesktopSettingsSectionInjected } from './page/section.tsx'
import styles from './settings.scss'
import { type DesktopSettingsLocaleKey, type DesktopSettingsTranslate, en, zh } from './texts.ts'

/**
 * Ties the namespace to its key type by declaration merging. The literal has to equal
 * `DESKTOP_SETTINGS_LOCALE_NAMESPACE`, because an interface key here is written out by hand.
 */
declare module '@tarnel-ai/tovu-client-ui-renderer/client' {
  interface LocaleMap {
    'desktop.settings': DesktopSettingsLocaleKey
  }
}

export const DESKTOP_SETTINGS_LOCALE_NAMESPACE = 'desktop.settings'

export interface DesktopSettingsClientControl {
  readonly api: DesktopSettingsApi
}

export type DesktopTerminalSettingsActionInjected = DesktopSettingsClientControl

export type DesktopTerminalSettingsActionProps = SlotProps<'settings.action'> &
  DesktopTerminalSettingsActionInjected & { readonly t: DesktopSettingsTranslate }

export function DesktopTerminalSettingsAction({ api, t }: DesktopTerminalSettingsActionProps) {
  return <DesktopNativeActions api={api} t={t} placement="settings" />
}

export function installDesktopSettingsStyles(): () => void {
  return installStylesOnce('settings', styles, 'tovu-desktop-settings-styles')
}

/** Adds the Desktop page to the framework's settings dialog, and the native actions to its header. */
export function applyDesktopSettings(
  ctx: ClientContext,
  { platform, micaSupported }: DesktopClientEnvironment,
): DesktopSettingsClientControl {
  const { slots, settingsScope } = ctx
  const locale = DESKTOP_SETTINGS_LOCALE_NAMESPACE
  const api = createDesktopSettingsApi()
  // Built once, outside the `inject` callback, so each call of that callback hands the section the
  // same object and the same bound scopes.
  const injected: DesktopSettingsSectionInjected = {
    api,
    platform,
    micaSupported,
    desktopSettings: settingsScope.bind(DESKTOP_SHELL_SETTINGS_NAMESPACE),
    notificationSettings: settingsScope.bind(DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE),
  }
  const t = ctx.locale.bind(locale)
  // The dictionaries are registered after `t` is bound. That order works because `t` is first
  // called later, inside the `label` function.
  ctx.effect(() => ctx.locale.register(locale, { zh, en }), 'tovu-plugin-desktop: settings dictionaries')
  ctx.effect(installDesktopSettingsStyles, 'tovu-plugin-desktop: settings styles')
  slots.inject('settings.section', () =>
    slots.register(
      {
        name: 'settings.section',
        id: 'desktop',
        order: 100,
        // A function rather than a string, so the text is looked up when the label is asked for,
        // not fixed at registration.
        label: () => t('nav'),
        locale,
        inject: () => injected,
      },
      DesktopSettingsSection,
    ),
  )
  slots.inject('settings.action', () =>
    slots.register(
      { name: 'settings.action', id: 'open-desktop-terminal', order: 1, locale, inject: () => ({ api }) },
      DesktopTerminalSettingsAction,
    ),
  )
  return Object.freeze({ api })
}
