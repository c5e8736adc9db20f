/*
 * Builds the account menu and binds its entries to their effects. Most of the help entries send a
 * named action through the settings API, while the others open the profile or settings, check for
 * updates or sign out. `row` makes the part every entry shares, and `item` and `submenu` add a
 * click handler or children to it. Update checks use a second API client, whose requests cancel
 * one another through the shared `lastCheck`.
 */
import {
  BugOutlined,
  CloudDownloadOutlined,
  FileTextOutlined,
  FolderOutlined,
  InfoCircleOutlined,
  LogoutOutlined,
  QuestionCircleOutlined,
  SettingOutlined,
  UserOutlined,
} from '@ant-design/icons'
import type { MenuProps } from 'antd'
import type { ReactNode } from 'react'
import type { DesktopMenuAction } from '../../contracts/menu-actions.ts'
import { DESKTOP_USER_RAIL_ENTRY_ID, RAIL_SERVICE } from '../rail/store.ts'
import { createDesktopSettingsApi } from '../settings/api.ts'
import { openOfficialSettings } from '../settings/official-dialog.ts'
import { activeUserProvider } from './identity.ts'

type MenuItems = NonNullable<MenuProps['items']>

const api = createDesktopSettingsApi()

// A check is answered once its dialogs are closed. Only the last one waits for that, since a page has few connections.
let lastCheck: AbortController | undefined
/**
 * Kept apart from `api` because each request through this client aborts the one before it; a menu
 * action sent this way would cancel a waiting check. The signal comes after the spread, so it
 * replaces one given in `init`.
 */
const updatesApi = createDesktopSettingsApi((path, init) => {
  lastCheck?.abort()
  lastCheck = new AbortController()
  return fetch(path, { ...init, signal: lastCheck.signal })
})

// The Host and the launcher show their own results and log their own failures.
const send = (action: DesktopMenuAction) => () => api.runMenuAction(action).catch(() => {})
/**
 * An aborted check rejects too, so a second click would leave an unhandled rejection from the
 * first without this catch.
 */
const checkForUpdates = () => updatesApi.checkForUpdates().catch(() => {})
const openProfile = () => RAIL_SERVICE.setActiveEntry(DESKTOP_USER_RAIL_ENTRY_ID)
/**
 * The provider is looked up at the click, so one registered after the menu was built is still the
 * one that signs out.
 */
const signOut = () => activeUserProvider()?.signOut()

/**
 * The key also forms the test id: 'about' gives 'menuitem-user-about'.
 */
function row(key: string, label: string, icon: ReactNode) {
  return { key, label, icon, 'data-testid': `menuitem-user-${key}` }
}

function item(key: string, label: string, onClick: () => unknown, icon?: ReactNode) {
  return { ...row(key, label, icon), onClick }
}

function submenu(key: string, label: string, icon: ReactNode, children: MenuItems) {
  return { ...row(key, label, icon), children }
}

export function accountMenuItems(): MenuItems {
  return [
    item('profile', '个人资料', openProfile, <UserOutlined aria-hidden />),
    submenu('help', '帮助', <QuestionCircleOutlined aria-hidden />, [
      item('check-updates', '检查更新', checkForUpdates, <CloudDownloadOutlined aria-hidden />),
      item('about', '关于', send('about'), <InfoCircleOutlined aria-hidden />),
      submenu('logs', '日志', <FileTextOutlined aria-hidden />, [
        item('clear-today-logs', '清除今天的日志', send('clearTodayLogs')),
        item('open-logs-folder', '打开日志目录', send('openLogsDirectory')),
      ]),
      submenu('directories', '目录', <FolderOutlined aria-hidden />, [
        item('open-user-directory', '打开用户目录', send('openUserDirectory')),
        item('open-environment-directory', '打开环境目录', send('openEnvironmentDirectory')),
      ]),
      item('devtools', '查看开发者工具', send('toggleDeveloperTools'), <BugOutlined aria-hidden />),
    ]),
    item('settings', '设置', openOfficialSettings, <SettingOutlined aria-hidden />),
    { type: 'divider' },
    { ...item('sign-out', '退出登录', signOut, <LogoutOutlined aria-hidden />), danger: true },
  ]
}
