/*
 * Holds the wording of the main process's dialogs and notices for plugins, updates, the terminal,
 * storage and profiles, in English and Chinese. Fixed texts are plain strings, and texts that
 * carry a value are functions that return the finished sentence. A caller fetches the entry for
 * its locale through `desktopNativeCopy` and reads or calls the fields from there.
 */
import { DESKTOP_PRODUCT_NAME } from '../../base/identity.ts'
import { type DesktopLocale, pairedTexts } from '../../contracts/locale.ts'

/**
 * Both languages need the same keys, since a lookup takes one whole entry and never falls back to
 * the other. The English functions declare their parameter types; the Chinese ones leave them to
 * be inferred.
 */
const TEXTS = pairedTexts({
  en: {
    ok: 'OK',
    cancel: 'Cancel',

    pluginRecoveryTitle: 'Plugin Load Failed',
    pluginRecoveryMessage: 'Some plugins could not be loaded.',
    failedPlugins: 'Plugins that failed to load:',
    unknownPlugin: 'Unknown client plugin',
    missingPluginError: 'The plugin loader did not provide an error message.',
    pluginRecoveryInstructions: `Open Tovu Terminal to update or remove the failing third-party plugin, then restart ${DESKTOP_PRODUCT_NAME}.`,
    openTerminal: 'Open Tovu Terminal',
    restart: `Restart ${DESKTOP_PRODUCT_NAME}`,
    dismiss: 'Dismiss',

    updateAvailableTitle: `${DESKTOP_PRODUCT_NAME} Update Available`,
    // The version is inserted as given, so '2.1.0' ends up as '2.1.0 is available.' with no prefix
    // added.
    updateAvailableMessage: (version: string) => `${DESKTOP_PRODUCT_NAME} ${version} is available.`,
    installStableAlongsideBeta: `Install the stable edition alongside ${DESKTOP_PRODUCT_NAME} Beta? The Beta app will remain installed.`,
    update: 'Update',
    updateDownloadTitle: `${DESKTOP_PRODUCT_NAME} Update`,
    softwareUpdateTitle: 'Software Update',
    // Names the version being fetched. The progress itself is not part of the text.
    updateDownloadingMessage: (version: string) => `Downloading ${DESKTOP_PRODUCT_NAME} ${version}…`,
    updateDownloadingDetail: 'The update installs and restarts automatically once the download finishes.',
    checkingUpdatesTitle: 'Check for Updates',
    checkingUpdatesMessage: 'Checking for updates…',
    checkAgain: 'Check Again',
    updateCheckFailedTitle: 'Unable to Check for Updates',
    updateCheckFailedMessage: `${DESKTOP_PRODUCT_NAME} could not check for updates.`,
    tryAgainLater: 'Please try again later.',
    upToDateTitle: `${DESKTOP_PRODUCT_NAME} Is Up to Date`,
    upToDateMessage: 'You are on the latest version.',
    // Takes the version that is running now, not the one on offer.
    installedVersion: (version: string) => `Installed version: ${version}`,
    restartToInstallTitle: `${DESKTOP_PRODUCT_NAME} Is Ready to Install`,
    restartToInstallMessage: 'The update has been downloaded.',
    restartToInstallDetail:
      'Restarting closes the app and opens it again on the new version. Save your work first.',
    later: 'Later',
    restartNow: 'Restart Now',
    installerRefusedTitle: 'Unable to Install the Update',
    installerRefusedMessage: 'The update could not be installed.',
    installerRefusedDetail:
      'The system did not let the installer be saved or started. Please try again later.',
    updateDownloadedTitle: `${DESKTOP_PRODUCT_NAME} Update Downloaded`,
    // Unlike `updateAvailableMessage`, this is for an update that has already been downloaded.
    updateReady: (version: string) => `${DESKTOP_PRODUCT_NAME} ${version} is ready to install.`,
    macInstallInstructions: `The disk image has opened. Replace ${DESKTOP_PRODUCT_NAME} in Applications, then reopen it.`,
    saveInstallerTitle: 'Save Update Installer',
    saveAndDownload: 'Save and Download',
    diskImage: 'Disk Image',

    terminalErrorTitle: 'Unable to Open Tovu Terminal',
    terminalErrorMessage: `${DESKTOP_PRODUCT_NAME} could not open a terminal.`,
    diagnosticsErrorTitle: 'Unable to Export Diagnostics',
    diagnosticsErrorMessage: `${DESKTOP_PRODUCT_NAME} could not export the diagnostic archive.`,

    skippedPluginTitle: 'UI Plugin Not Loaded',
    // `additionalCount` leaves out the named plugin, so three skipped plugins mean a count of 2.
    // For 'Notes', 0 gives 'Notes is not installed in this Profile.', 1 gives 'Notes and 1 other
    // UI plugin are not installed…' and 2 gives 'Notes and 2 other UI plugins are not installed…'.
    skippedPluginBody: (name: string, additionalCount: number) =>
      additionalCount > 0
        ? `${name} and ${additionalCount} other UI ${additionalCount === 1 ? 'plugin' : 'plugins'} are not installed in this Profile.`
        : `${name} is not installed in this Profile.`,
    unsupportedStorageTitle: 'Storage May Be Unsupported',
    // `label` opens the sentence, so it has to read well as its subject.
    unsupportedStorageBody: (label: string) =>
      `${label} is on a volume that may prevent sandboxed commands or plugin installation from working.`,

    profileCompatibilityTitle: 'Profile Compatibility Warning',
    // Ends with a colon, so the version detail has to follow it in the dialog. The second
    // parameter is optional and not used in the text.
    profileCompatibilityMessage: (profileName: string, _previousProductName?: string) =>
      `The Desktop version last used by the current Profile “${profileName}” differs from the current version:`,
    // Gives two lines separated by a newline. The last used versions are always 'Unknown/Unknown';
    // with '2.1.0' and '0.9.0' the second line ends in '2.1.0/0.9.0'. The product name is accepted
    // but does not appear, so the versions must stay in second and third place.
    profileCompatibilityUnknownDetail: (
      _currentProductName: string,
      currentDesktopVersion: string,
      currentTovuVersion: string,
    ) =>
      `Last Desktop/Tovu version: Unknown/Unknown\nCurrent Desktop/Tovu version: ${currentDesktopVersion}/${currentTovuVersion}`,
    profileCompatibilityWarning:
      'Tovu version differences may cause:\n1. Historical session information to fail to load;\n2. Some plugins in the current Profile to be incompatible and possibly cause errors or crashes.\nWe recommend switching to a compatible Profile or creating a new Profile.',
    switchProfile: 'Switch Profile',
    useProfileAnyway: 'Use Anyway',
    quit: 'Quit',
  },
  zh: {
    ok: '确定',
    cancel: '取消',

    pluginRecoveryTitle: '插件加载失败',
    pluginRecoveryMessage: '部分插件未能加载。',
    failedPlugins: '加载失败的插件：',
    unknownPlugin: '未知客户端插件',
    missingPluginError: '插件加载器没有提供错误信息。',
    pluginRecoveryInstructions: `请打开 Tovu 终端更新或移除失败的第三方插件，然后重启 ${DESKTOP_PRODUCT_NAME}。`,
    openTerminal: '打开 Tovu 终端',
    restart: `重启 ${DESKTOP_PRODUCT_NAME}`,
    dismiss: '关闭',

    updateAvailableTitle: `${DESKTOP_PRODUCT_NAME} 有可用更新`,
    // `version` needs no annotation here, because its type comes from the English counterpart.
    updateAvailableMessage: (version) => `${DESKTOP_PRODUCT_NAME} ${version} 已可用。`,
    installStableAlongsideBeta: `是否同时安装稳定版？${DESKTOP_PRODUCT_NAME} Beta 将继续保留。`,
    update: '更新',
    updateDownloadTitle: `${DESKTOP_PRODUCT_NAME} 更新`,
    softwareUpdateTitle: '软件更新',
    // Ends in an ellipsis like the English text, as the download is still running.
    updateDownloadingMessage: (version) => `正在下载 ${DESKTOP_PRODUCT_NAME} ${version}…`,
    updateDownloadingDetail: '下载完成后会自动安装并重启，请保持应用打开。',
    checkingUpdatesTitle: '检查更新',
    checkingUpdatesMessage: '正在检查更新…',
    checkAgain: '重新检查',
    updateCheckFailedTitle: '无法检查更新',
    updateCheckFailedMessage: `${DESKTOP_PRODUCT_NAME} 无法检查更新。`,
    tryAgainLater: '请稍后重试。',
    upToDateTitle: `${DESKTOP_PRODUCT_NAME} 已是最新版本`,
    upToDateMessage: '当前已经是最新版本',
    // Uses the full-width colon of Chinese typography, so no space follows it.
    installedVersion: (version) => `当前版本：${version}`,
    restartToInstallTitle: `${DESKTOP_PRODUCT_NAME} 更新已就绪`,
    restartToInstallMessage: '更新已下载完成。',
    restartToInstallDetail: '重启会关闭应用，安装完成后自动打开新版本。请先保存正在处理的内容。',
    later: '稍后',
    restartNow: '立即重启',
    installerRefusedTitle: '无法安装更新',
    installerRefusedMessage: '更新未能安装。',
    installerRefusedDetail: '系统未允许保存或启动安装程序，请稍后重试。',
    updateDownloadedTitle: `${DESKTOP_PRODUCT_NAME} 更新已下载`,
    // The spaces around the product name and version separate Latin text from the Chinese
    // characters; keep them when editing.
    updateReady: (version) => `${DESKTOP_PRODUCT_NAME} ${version} 已可安装。`,
    macInstallInstructions: `磁盘映像已打开。请替换“应用程序”中的 ${DESKTOP_PRODUCT_NAME}，然后重新打开。`,
    saveInstallerTitle: '保存更新安装包',
    saveAndDownload: '保存并下载',
    diskImage: '磁盘映像',

    terminalErrorTitle: '无法打开 Tovu 终端',
    terminalErrorMessage: `${DESKTOP_PRODUCT_NAME} 无法打开终端。`,
    diagnosticsErrorTitle: '无法导出诊断信息',
    diagnosticsErrorMessage: `${DESKTOP_PRODUCT_NAME} 无法导出诊断包。`,

    skippedPluginTitle: '界面插件未加载',
    // Chinese has no plural form here, so the inner distinction between 1 and more falls away.
    // Only a count above 0 matters, and it again leaves out the named plugin.
    skippedPluginBody: (name, additionalCount) =>
      additionalCount > 0
        ? `${name} 及另外 ${additionalCount} 个界面插件未安装在当前 Profile 中。`
        : `${name} 未安装在当前 Profile 中。`,
    unsupportedStorageTitle: '存储位置可能不受支持',
    // The label opens this sentence too, so one value serves both languages.
    unsupportedStorageBody: (label) => `${label} 所在的磁盘可能导致沙盒命令或插件安装无法正常工作。`,

    profileCompatibilityTitle: 'Profile 兼容性警告',
    // Declares only the parameter it uses. TypeScript accepts the shorter list, and a second
    // argument is ignored at run time.
    profileCompatibilityMessage: (profileName) =>
      `当前 Profile“${profileName}”最后一次使用的桌面版本与当前版本不同：`,
    // The unused first parameter has to stay, because arguments are matched by position: without
    // it the product name would be printed as the desktop version.
    profileCompatibilityUnknownDetail: (_currentProductName, currentDesktopVersion, currentTovuVersion) =>
      `最后一次的桌面版/Tovu 版本：未知/未知\n当前的桌面版/Tovu 版本：${currentDesktopVersion}/${currentTovuVersion}`,
    profileCompatibilityWarning:
      'Tovu 版本差异可能会导致：\n1. 历史会话信息加载出错；\n2. 当前 Profile 下的部分插件不兼容，甚至引发报错或崩溃。\n建议您切换到兼容的 Profile，或创建新的 Profile。',
    switchProfile: '切换 Profile',
    useProfileAnyway: '仍然使用',
    quit: '退出',
  },
})

/**
 * Derived from the table, so a new text becomes part of the type without a second declaration.
 * `Readonly` guards the fields at compile time only.
 */
export type DesktopNativeCopy = Readonly<(typeof TEXTS)[DesktopLocale]>

/** The texts of the main process's dialogs and notices. */
export function desktopNativeCopy(locale: DesktopLocale): DesktopNativeCopy {
  // Hands out the shared entry itself. It belongs to one language, so code that keeps it across a
  // change of locale goes on showing the old one.
  return TEXTS[locale]
}
