import type { BrowserWindow } from './browser-window.ts'
import type { Menu } from './menu.ts'
import type { Notification, Tray } from './tray.ts'

/** What the application has asked of the desktop around it. The control socket reports it. */
export const records: {
  windows: BrowserWindow[]
  focused?: BrowserWindow
  trays: Tray[]
  menu: Menu | null
  notifications: Notification[]
  opened: string[]
  badge: number
  /** Requests that have no effect here, by the name of the call. */
  settings: Record<string, unknown>
} = { windows: [], trays: [], menu: null, notifications: [], opened: [], badge: 0, settings: {} }
