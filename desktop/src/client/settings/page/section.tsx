/*
 * Puts the settings page together. It creates one page state from the API and hands it to the four
 * groups, so that an operation in one of them also holds back the controls of the others. Profiles
 * and the bridge work on the view in that state, while appearance and notifications read and write
 * settings scopes of their own.
 */
import type { SlotProps } from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { SettingsScope } from '@tarnel-ai/tovu-client-ui-settings/client'
import type { DesktopSettings } from '../../../contracts/desktop-settings.ts'
import type { DesktopNotificationSettings } from '../../../contracts/notification-settings.ts'
import type { DesktopClientPlatform } from '../../environment.ts'
import type { DesktopSettingsApi } from '../api.ts'
import type { DesktopSettingsTranslate } from '../texts.ts'
import { AppearanceGroup } from './appearance-group.tsx'
import { BridgeGroup } from './bridge-group.tsx'
import { Notice } from './controls.tsx'
import { NotificationsGroup } from './notifications-group.tsx'
import { ProfileGroup } from './profile-group.tsx'
import { RESTART_TEXTS, useSettingsPage } from './state.ts'

export type DesktopShellSettings = DesktopSettings

/**
 * The two scopes are separate stores: one holds the window material, the other the notification
 * switches.
 */
export interface DesktopSettingsSectionInjected {
  readonly api: DesktopSettingsApi
  readonly platform: DesktopClientPlatform
  readonly micaSupported: boolean
  readonly desktopSettings: SettingsScope<DesktopShellSettings>
  readonly notificationSettings: SettingsScope<DesktopNotificationSettings>
}

export type DesktopSettingsSectionProps = SlotProps<'settings.section'> &
  DesktopSettingsSectionInjected & { readonly t: DesktopSettingsTranslate }

export function DesktopSettingsSection(props: DesktopSettingsSectionProps) {
  const { t, platform, micaSupported } = props
  // Call this once for the whole page. A second state would have its own `busy`, and operations
  // could then overlap.
  const page = useSettingsPage(props.api)
  // Failures of the bridge do not show up here, because its group reports them itself.
  return (
    <div className="tovuDesktopSettings">
      <header>
        <h2>{t('title')}</h2>
        <p>{t('intro')}</p>
      </header>
      {page.operationFailed && <Notice alert>{t('operationFailed')}</Notice>}
      {page.restart !== 'none' && <Notice>{t(RESTART_TEXTS[page.restart])}</Notice>}
      <ProfileGroup page={page} t={t} />
      <BridgeGroup page={page} t={t} />
      <AppearanceGroup
        page={page}
        t={t}
        scope={props.desktopSettings}
        platform={platform}
        micaSupported={micaSupported}
      />
      <NotificationsGroup page={page} t={t} scope={props.notificationSettings} />
    </div>
  )
}
