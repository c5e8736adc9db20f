/*
 * Shows a main notification switch and four switches for single events, each stored under its own
 * key in the notification scope. Every change runs through the page's shared operation, so a
 * failure appears in the page's notice.
 */
import type { SettingsScope } from '@tarnel-ai/tovu-client-ui-settings/client'
import type {
  DesktopNotificationSettings,
  DesktopNotificationSwitch,
} from '../../../contracts/notification-settings.ts'
import type { DesktopSettingsLocaleKey } from '../texts.ts'
import { Group, Notice, ToggleRow, useScope } from './controls.tsx'
import type { GroupProps } from './state.ts'

export function NotificationsGroup({
  page,
  t,
  scope,
}: GroupProps & { readonly scope: SettingsScope<DesktopNotificationSettings> }) {
  const { value, writable, unavailable } = useScope(scope)
  // A missing value counts as on, also while the scope has no value yet.
  const isOn = (name: DesktopNotificationSwitch) => value?.[name] ?? true
  // Turning `enabled` off disables the other rows but leaves their stored values alone. The rows
  // check `busy` instead of `locked`, so they still work while a restart is pending.
  const row = (name: DesktopNotificationSwitch, text: DesktopSettingsLocaleKey) => (
    <ToggleRow
      label={t(text)}
      checked={isOn(name)}
      disabled={!writable || page.busy !== undefined || (name !== 'enabled' && !isOn('enabled'))}
      onChange={(on) => page.run('notification', () => scope.set(name, on))}
    />
  )
  return (
    <Group name="notifications" title={t('notificationsTitle')} intro={t('notificationsIntro')}>
      {unavailable && <Notice>{t('readOnly')}</Notice>}
      {row('enabled', 'notificationsEnabled')}
      <div className="tovuDesktopSettingsDetails">
        {row('notifyOnTurnCompletion', 'turnCompletion')}
        {row('notifyOnTurnFailure', 'turnFailure')}
        {row('notifyOnJobCompletion', 'jobCompletion')}
        {row('notifyOnJobFailure', 'jobFailure')}
      </div>
    </Group>
  )
}
