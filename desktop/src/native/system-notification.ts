import { Notification } from 'electron'
import type { DesktopNotification } from '../contracts/runtime.ts'

// A notification that is collected while still on screen loses its click handler.
const showing = new Set<Notification>()

export function showSystemNotification({ title, body }: DesktopNotification, onClick: () => void): void {
  if (!Notification.isSupported()) return
  const notification = new Notification({ title, body })
  showing.add(notification)
  notification.once('close', () => showing.delete(notification))
  notification.once('click', () => {
    showing.delete(notification)
    onClick()
  })
  notification.show()
}
