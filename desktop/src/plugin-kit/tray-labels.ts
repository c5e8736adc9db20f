/*
 * Supplies the tray menu's wording in English and Chinese. Each text is a function, whether or not
 * it has something to fill in, so one lookup by locale and key can call them all alike with a
 * single string. The key type is derived from the table, so a new label becomes a valid key
 * without a second list.
 */
import { DESKTOP_PRODUCT_NAME, DESKTOP_PRODUCT_NAME_EN } from '../base/identity.ts'
import { type DesktopLocale, pairedTexts } from '../contracts/locale.ts'

const LABELS = pairedTexts({
  en: {
    openDesktop: (productName: string) => `Open ${productName}`,
    quit: () => 'Quit',
    openTerminal: () => 'Open Tovu Terminal',
    exportDiagnostics: () => 'Export Diagnostics…',
    enterSafeMode: () => 'Enter Safe Mode…',
    exitSafeMode: () => 'Exit Safe Mode and Restart…',
    profile: (profileName: string) => `Profile: ${profileName}`,
    unavailableForDesktop: (profileName: string) => `${profileName} (Unavailable for Desktop)`,
    addProfile: () => 'New Profile…',
    checkForUpdates: () => 'Check for Updates…',
    checkingForUpdates: () => 'Checking for Updates…',
    // The two languages use different product name constants, here and in the download text.
    updateAvailable: (version: string) => `${DESKTOP_PRODUCT_NAME_EN} ${version} Available`,
    downloadingUpdate: (version: string) => `Downloading ${DESKTOP_PRODUCT_NAME_EN} ${version}…`,
    installStable: () => 'Install Stable Edition…',
  },
  zh: {
    openDesktop: (productName) => `打开 ${productName}`,
    quit: () => '退出',
    openTerminal: () => '打开 Tovu 终端',
    exportDiagnostics: () => '导出诊断信息…',
    enterSafeMode: () => '进入安全模式…',
    exitSafeMode: () => '退出安全模式并重启…',
    profile: (profileName) => `Profile：${profileName}`,
    unavailableForDesktop: (profileName) => `${profileName}（不可用于桌面端）`,
    addProfile: () => '新建 Profile…',
    checkForUpdates: () => '检查更新…',
    checkingForUpdates: () => '正在检查更新…',
    updateAvailable: (version) => `${DESKTOP_PRODUCT_NAME} ${version} 可用`,
    downloadingUpdate: (version) => `正在下载 ${DESKTOP_PRODUCT_NAME} ${version}…`,
    installStable: () => '安装稳定版…',
  },
})

export type DesktopTrayLabelKey = keyof (typeof LABELS)[DesktopLocale]

export function desktopTrayLabel(locale: DesktopLocale, key: DesktopTrayLabelKey, value = ''): string {
  // Texts without a parameter ignore the value. Leaving it out for one that has a parameter gives
  // a gap, not an error: `profile` then yields `Profile: `.
  return LABELS[locale][key](value)
}
