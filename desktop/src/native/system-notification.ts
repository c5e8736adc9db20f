import { Notification } from 'electron'
import type { DesktopNotification } from '../contracts/runtime.ts'

const KEPT_NOTIFICATIONS = 50

// A notification that is collected loses its click handler, and `close` does not tell when to let go: it may
// never come, and on Windows it comes while the notification can still be clicked in the Action Center.
let recent: Notification[] = []

export function showSystemNotification({ title, body }: DesktopNotification, onClick: () => void): void {
  if (!Notification.isSupported()) return
  const notification = new Notification({ title, body })
  recent = [...recent, notification].slice(-KEPT_NOTIFICATIONS)
  notification.once('click', () => onClick())
  notification.show()
}
