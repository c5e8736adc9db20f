/*
 * Supplies the English and Chinese wording of the application menu, the help menu and the about
 * panel. A caller first reduces the system's list of preferred languages to one menu locale, then
 * hands that locale to one of the lookups at the end. A lookup turns the locale into the key of a
 * table's half and returns that half as it stands. Nothing here remembers the choice, so the
 * caller carries the locale from one step to the next.
 */
import { DESKTOP_PRODUCT_NAME } from '../../base/identity.ts'
import { pairedTexts } from '../../contracts/locale.ts'

/** Menus follow the system's preferred languages, as other applications' menus do, not the desktop's locale. */
export type NativeMenuLocale = 'en' | 'zh-CN'

/**
 * The order of the list decides: the first language with a table wins. ['fr-FR', 'zh-Hans-CN',
 * 'en-US'] passes over French and gives 'zh-CN', although English is listed too.
 */
export function nativeMenuLocale(preferredLanguages: readonly string[]): NativeMenuLocale {
  for (const language of preferredLanguages) {
    // Systems differ in case and separator; 'zh_CN' and 'zh-CN' both become 'zh-cn' before the
    // patterns see them.
    const tag = language.toLowerCase().replaceAll('_', '-')
    // Simplified Chinese alone matches: 'zh', 'zh-cn', 'zh-sg', 'zh-hans' and 'zh-hans-…'. 'zh-TW'
    // and 'zh-Hant-HK' match neither pattern, so the search goes on with the next language.
    if (/^zh(?:-cn|-sg|-hans(?:-.*)?)?$/.test(tag)) return 'zh-CN'
    // The hyphen or the end must follow, so that a three-letter code such as 'enm' does not pass
    // for English.
    if (/^en(?:-|$)/.test(tag)) return 'en'
  }
  // Reached by an empty list and by one without a match.
  return 'en'
}

const APPLICATION_MENU = pairedTexts({
  en: {
    about: 'About',
    services: 'Services',
    hide: 'Hide',
    hideOthers: 'Hide Others',
    showAll: 'Show All',
    quit: 'Quit',
    file: 'File',
    closeWindow: 'Close Window',
    edit: 'Edit',
    undo: 'Undo',
    redo: 'Redo',
    cut: 'Cut',
    copy: 'Copy',
    paste: 'Paste',
    pasteAndMatchStyle: 'Paste and Match Style',
    delete: 'Delete',
    selectAll: 'Select All',
    view: 'View',
    reload: 'Reload',
    forceReload: 'Force Reload',
    toggleDevTools: 'Developer Tools',
    resetZoom: 'Actual Size',
    zoomIn: 'Zoom In',
    zoomOut: 'Zoom Out',
    toggleFullScreen: 'Enter Full Screen',
    window: 'Window',
    minimize: 'Minimize',
    windowZoom: 'Zoom',
    windowFront: 'Bring All to Front',
  },
  zh: {
    about: '关于',
    services: '服务',
    hide: '隐藏',
    hideOthers: '隐藏其他',
    showAll: '全部显示',
    quit: '退出',
    file: '文件',
    closeWindow: '关闭窗口',
    edit: '编辑',
    undo: '撤销',
    redo: '重做',
    cut: '剪切',
    copy: '拷贝',
    paste: '粘贴',
    pasteAndMatchStyle: '粘贴并匹配样式',
    delete: '删除',
    selectAll: '全选',
    view: '显示',
    reload: '重新载入',
    forceReload: '强制重新载入',
    toggleDevTools: '开发者工具',
    resetZoom: '实际大小',
    zoomIn: '放大',
    zoomOut: '缩小',
    toggleFullScreen: '进入全屏幕',
    window: '窗口',
    minimize: '最小化',
    windowZoom: '缩放',
    windowFront: '前置全部窗口',
  },
})

const HELP_MENU = pairedTexts({
  en: {
    help: 'Help',
    logs: 'Logs',
    clearTodayLogs: "Clear Today's Logs",
    openLogsFolder: 'Open Logs Folder',
    directories: 'Directories',
    userDirectory: 'User Profile Directory',
    environmentDirectory: 'Environment Directory',
    toggleDevTools: 'View Developer Tools',
    confirmTitle: "Clear Today's Logs",
    confirmMessage: 'Clear the local logs written today?',
    confirmDetail: 'This action cannot be undone.',
    confirmCancel: 'Cancel',
    confirmClear: 'Clear Logs',
    emptyTitle: "Clear Today's Logs",
    emptyMessage: 'No local logs were written today.',
    ok: 'OK',
    openErrorTitle: 'Unable to Open Directory',
    openErrorMessage: `${DESKTOP_PRODUCT_NAME} could not open the directory.`,
    clearErrorTitle: 'Unable to Clear Logs',
    clearErrorMessage: `${DESKTOP_PRODUCT_NAME} could not clear today's logs.`,
  },
  zh: {
    help: '帮助',
    logs: '日志查看',
    clearTodayLogs: '清除当天日志',
    openLogsFolder: '打开日志文件夹',
    directories: '目录查看',
    userDirectory: '用户目录',
    environmentDirectory: '环境目录',
    toggleDevTools: '查看开发者工具',
    confirmTitle: '清除当天日志',
    confirmMessage: '确定要清除当天的本地日志吗？',
    confirmDetail: '此操作无法恢复。',
    confirmCancel: '取消',
    confirmClear: '清除日志',
    emptyTitle: '清除当天日志',
    emptyMessage: '没有当天的本地日志。',
    ok: '确定',
    openErrorTitle: '无法打开目录',
    openErrorMessage: `${DESKTOP_PRODUCT_NAME} 无法打开目录。`,
    clearErrorTitle: '无法清除日志',
    clearErrorMessage: `${DESKTOP_PRODUCT_NAME} 无法清除当天日志。`,
  },
})

const ABOUT_PANEL = pairedTexts({
  en: { about: 'About', version: 'Version', ok: 'OK' },
  zh: { about: '关于', version: '版本', ok: '确定' },
})

/**
 * Derived from the English half, so a key added or renamed there changes this type without a
 * second edit.
 */
export type DesktopHelpMenuCopy = Readonly<typeof HELP_MENU.en>

/**
 * The tables are keyed 'en' and 'zh', while the locale says 'zh-CN'.
 */
const half = (locale: NativeMenuLocale) => (locale === 'zh-CN' ? 'zh' : 'en')

export const applicationMenuLabels = (locale: NativeMenuLocale) => APPLICATION_MENU[half(locale)]
export const desktopHelpMenuCopy = (locale: NativeMenuLocale): DesktopHelpMenuCopy => HELP_MENU[half(locale)]
export const aboutPanelCopy = (locale: NativeMenuLocale) => ABOUT_PANEL[half(locale)]
