/*
 * Defines the notification switches as one ordered list, from which the settings type and the
 * check of unknown values follow. A reader function supplies the values one switch at a time, and
 * the result is a frozen record of the same shape.
 */
import { hasExactKeys } from './records.ts'

export const DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE = 'tovu-desktop-notifications'

/** In the order in which they are stored. */
export const DESKTOP_NOTIFICATION_SWITCHES = [
  'enabled',
  'notifyOnTurnCompletion',
  'notifyOnTurnFailure',
  'notifyOnJobCompletion',
  'notifyOnJobFailure',
] as const
export type DesktopNotificationSwitch = (typeof DESKTOP_NOTIFICATION_SWITCHES)[number]

export type DesktopNotificationSettings = Readonly<Record<DesktopNotificationSwitch, boolean>>

export function isDesktopNotificationSettings(value: unknown): value is DesktopNotificationSettings {
  // The key check comes first because it proves that the value is a record, and Object.values
  // throws on null. Four switches out of five fail: nothing is filled in.
  return (
    hasExactKeys(value, DESKTOP_NOTIFICATION_SWITCHES) &&
    Object.values(value).every((on) => typeof on === 'boolean')
  )
}

/** A frozen record of the switches, each read in the stored order. */
export function notificationSettingsFrom(
  read: (name: DesktopNotificationSwitch) => boolean,
): DesktopNotificationSettings {
  return Object.freeze({
    enabled: read('enabled'),
    notifyOnTurnCompletion: read('notifyOnTurnCompletion'),
    notifyOnTurnFailure: read('notifyOnTurnFailure'),
    notifyOnJobCompletion: read('notifyOnJobCompletion'),
    notifyOnJobFailure: read('notifyOnJobFailure'),
  })
}
