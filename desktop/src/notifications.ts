export {
  DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE,
  type DesktopNotificationSettings,
} from './contracts/notification-settings.ts'
export { apply, DesktopNotificationSettingsSchema, inject, name } from './native/notifications-plugin.ts'
