/*
 * Keeps one closed list of menu commands and derives both their type and their runtime check from
 * it, so a new entry extends the two together.
 */
import { isOneOf } from './records.ts'

/** All that a page may ask the application menu to do. */
export const DESKTOP_MENU_ACTIONS = [
  'undo',
  'redo',
  'cut',
  'copy',
  'paste',
  'pasteAndMatchStyle',
  'delete',
  'selectAll',
  'reload',
  'forceReload',
  'toggleDeveloperTools',
  'zoomIn',
  'zoomOut',
  'resetZoom',
  'toggleFullScreen',
  'minimize',
  'toggleMaximize',
  'close',
  'quit',
  'clearTodayLogs',
  'openLogsDirectory',
  'openUserDirectory',
  'openEnvironmentDirectory',
  'about',
] as const

export type DesktopMenuAction = (typeof DESKTOP_MENU_ACTIONS)[number]

export function isDesktopMenuAction(value: unknown): value is DesktopMenuAction {
  // The comparison is strict, so 'Undo' is refused where 'undo' passes.
  return isOneOf(DESKTOP_MENU_ACTIONS, value)
}
