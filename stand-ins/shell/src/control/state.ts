/*
 * Gathers what the application has done so far into one snapshot of the shell. Windows are
 * described first, because the top-level `devtools` value is looked up among them; the rest comes
 * from the shared records, the theme and the choosers. A window's page fields describe the
 * contents it shows, which may be those of a child view, while its title, bounds and flags come
 * from the window itself.
 */
import type { BrowserWindow } from '../api/browser-window.ts'
import { nativeTheme } from '../api/desktop.ts'
import { choosers } from '../api/dialog.ts'
import type { Menu } from '../api/menu.ts'
import { records } from '../api/records.ts'
import type { WebContents } from '../api/web-contents.ts'
import { runningBrowsers } from '../chromium/browser.ts'
import type { MenuEntry, PageState, ShellState, WindowState } from './protocol.ts'

export function shellState(): ShellState {
  const windows = records.windows.map(windowState)
  // For `devtools`, the first window with a target wins, then the last running browser, then null.
  return {
    pid: process.pid,
    devtools:
      windows.find(({ target }) => target)?.target?.devtools ?? runningBrowsers().at(-1)?.devtools ?? null,
    windows,
    tray: menuEntries(records.trays.at(-1)?.menu),
    menu: menuEntries(records.menu),
    notifications: records.notifications.map(({ title, body }) => ({ title, body })),
    opened: records.opened,
    badge: records.badge,
    choosers,
    recorded: { ...records.settings, themeSource: nativeTheme.themeSource },
  }
}

/**
 * A window whose own contents have no URL may show its page through a view, so the first child is
 * taken; without one, the window's own contents serve after all.
 */
export function shownContents({ webContents, contentView }: BrowserWindow): WebContents {
  return (webContents.getURL() ? undefined : contentView.children[0]?.webContents) ?? webContents
}

function windowState(window: BrowserWindow): WindowState {
  return {
    id: window.id,
    ...pageState(shownContents(window)),
    title: window.getTitle(),
    visible: window.isVisible(),
    focused: window.isFocused(),
    minimized: window.isMinimized(),
    maximized: window.isMaximized(),
    fullScreen: window.isFullScreen(),
    bounds: window.getBounds(),
    parent: window.getParentWindow()?.id ?? null,
    views: window.contentView.children.map((view) => ({
      ...pageState(view.webContents),
      bounds: view.getBounds(),
    })),
    recorded: { ...window.recorded, accessibleTitle: window.accessibleTitle },
  }
}

function pageState(contents: WebContents): PageState {
  const { frames, loading, crashed, target } = contents.page
  const devtools = target?.browser.devtools
  return {
    url: frames.main.url,
    loading,
    crashed,
    zoomLevel: contents.getZoomLevel(),
    devToolsOpen: contents.isDevToolsOpened(),
    target: target && devtools ? { devtools, id: target.id } : null,
  }
}

/**
 * Hidden entries and separators are dropped at every depth, so positions can differ from the
 * menu's: Open, separator, Quit gives indices 0 and 1. No menu gives an empty list.
 */
function menuEntries(menu: Menu | null | undefined): MenuEntry[] {
  return (menu?.items ?? [])
    .filter(({ type, visible }) => visible && type !== 'separator')
    .map(({ shownLabel, enabled, checked, submenu }) => ({
      label: shownLabel,
      enabled,
      checked,
      submenu: menuEntries(submenu),
    }))
}
