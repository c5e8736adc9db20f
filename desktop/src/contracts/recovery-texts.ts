// The texts of the Recovery Assistant and of Safe Mode. The windows and their pages read the same table.
import { DEFAULT_DESKTOP_BRANDING } from './branding.ts'
import { type DesktopLocale, pairedTexts } from './locale.ts'
import type { DesktopRecoveryTab, DesktopStartupRecoveryOperationStage } from './recovery.ts'
import type { DesktopStartupFailureStage } from './startup.ts'

/**
 * The fallback applies only when productNameEn is undefined; the English texts then show
 * productName as well. Both names are read once, while the module loads, and the template strings
 * below hold the result from then on. The English half uses productNameEn and the Chinese half
 * productName. The compiler does not notice a mix-up, because either name fits into any template.
 */
const { productName, productNameEn = productName } = DEFAULT_DESKTOP_BRANDING

/**
 * The English half is the model for the types. Its `satisfies` clauses demand a label for each
 * startup stage, tab and operation stage, so a new member of one of those unions fails to compile
 * here first. The Chinese half needs no such clause: it must match the English keys, nested ones
 * included. Most entries are plain strings, but four are functions, because a runtime value goes
 * into the middle of the sentence. JSON.stringify drops functions and a structured clone throws on
 * them, so the table cannot cross such a boundary whole.
 */
const TEXTS = pairedTexts({
  en: {
    title: `${productNameEn} Recovery Assistant`,
    fallbackBody: `The recovery information could not be read. Quit and start ${productNameEn} again.`,
    reason: 'Why Recovery Mode opened',
    requestedMode: 'Opened from the restart menu',
    requestedBody: 'Normal startup is paused. The current Profile and the plugin Host have not been loaded.',
    currentProfile: 'Current Profile',
    currentProfileDirectory: 'Profile folder',
    failureStage: 'Failure stage',
    stageLabels: {
      'platform-ready': 'Electron initialization',
      'shell-environment': 'Shell environment preparation',
      'user-login': 'Account login',
      'runtime-bootstrap': 'Desktop runtime preparation',
      'profile-selection': 'Profile selection',
      'profile-composition': 'Plugin configuration composition',
      'host-boot': 'Plugin Host startup',
      'renderer-startup': 'Desktop interface startup',
      'health-commit': 'Startup health confirmation',
    } satisfies Record<DesktopStartupFailureStage, string>,

    tabs: {
      quick: 'Quick recovery',
      plugins: 'Plugin management',
      rollback: 'Rollback',
      profiles: 'Switch Profile',
      data: 'Reset & data',
      diagnostics: 'Diagnostics',
    } satisfies Record<DesktopRecoveryTab, string>,

    quickRecovery: 'Quick recovery',
    quickRecoveryBody:
      'Start with Safe Mode, then work through the tabs from left to right. Each card below says when to go on to the next step. Changes take effect after a restart.',
    pluginGuideBody:
      'If the problem disappears in Safe Mode, open Plugin management and uninstall the most likely plugin from the current Profile.',
    rollbackGuideBody:
      'If removing one plugin is not enough, restore a healthy-start checkpoint from before the failure.',
    profileSwitchGuideBody:
      'Switch to another Profile, or create one, to get back to work. The current Profile stays available for investigation later.',
    dataGuideBody:
      'You can change the folder that data is loaded from. Use the factory reset only when all the steps above have failed.',
    diagnosticsGuideBody:
      'Export a local diagnostic archive, or open the current configuration files, to investigate or to ask for help.',

    safeMode: 'Safe Mode',
    safeModeBody:
      'Safe Mode creates a disposable Tovu home in the application’s private data. It does not read your normal Tovu data directory, so plugins, settings, sessions and workspaces start clean. After you quit or restart Safe Mode, the next normal launch deletes it.',
    safeModeActiveBody:
      'This recovery is already running in Safe Mode. You can roll back or switch its temporary Profile. Restarting leaves Safe Mode.',
    safeModeUnavailable: 'Safe Mode cannot be prepared at this startup stage. Diagnostics remain available.',
    enterSafeMode: 'Enter Safe Mode',
    confirmSafeMode: 'Enter Safe Mode?',
    confirmSafeModeMessage: 'Restart with a clean, temporary Tovu environment?',
    confirmSafeModeBody: `${productNameEn} will create an isolated Tovu home without reading your normal Tovu data directory. Your normal Profiles and data are not changed. The temporary environment is deleted on the next normal launch after you leave Safe Mode.`,
    confirmSafeModeAction: 'Restart in Safe Mode',
    safeModeNotificationTitle: 'Safe Mode is active',
    safeModeNotificationBody:
      'This session uses a temporary Tovu home instead of your normal Tovu data directory. Restart or quit, then launch normally to delete it and return to your usual environment.',

    plugins: 'Plugin management',
    pluginsBody:
      'Remove a direct plugin dependency from the current Profile with the official Tovu plugin command.',
    pluginsUnavailable: 'Plugin information is unavailable for this startup stage.',
    pluginsEmpty: 'No plugins were found in the current Profile.',
    core: 'Built in',
    profileDependency: 'Direct Profile dependency',
    external: 'Not directly removable',
    disabled: 'Disabled',
    uninstall: 'Uninstall',
    confirmUninstall: 'Uninstall this plugin?',
    confirmUninstallBody:
      'Tovu will remove this dependency from the current Profile and reconcile its plugin layers. This does not depend on which market installed it.',
    uninstalledSuccess: `The plugin was removed from the current Profile. Restart ${productNameEn} to use the updated plugin configuration.`,
    uninstallFailedTitle: 'Plugin uninstall failed',
    uninstallFailedMessage:
      'The plugin was not removed. The Recovery Assistant remains open so you can review the details and try again.',
    // Takes the plugin names as one finished string, so joining several names is the caller's
    // part. With 'alpha, beta' the advice reads "First uninstall alpha, beta, or put the files
    // back." An empty string would leave a gap in the sentence, so call it only when at least one
    // name is known.
    uninstallSourceMissing: (names: string) =>
      `The plugin was not removed, because the files that other plugins were installed from are gone. First uninstall ${names}, or put the files back.`,

    checkpoints: 'Healthy-start checkpoints',
    checkpointsUnavailable: 'Checkpoint information is unavailable for this startup stage.',
    rollbackBody:
      'Choose one of the three healthy-start slots to restore the current Profile together with the shared settings.yaml and the Kelmar-home patch.',
    emptySlot: 'Empty',
    availableSlot: 'Available',
    noHealthyStartup: 'No healthy startup has been recorded in this slot.',
    desktopVersion: `${productNameEn} version`,
    pluginCount: 'Plugins',
    configurationFileCount: 'Configuration files',
    checkpointSize: 'Checkpoint size',
    openCheckpoint: 'Browse files',
    rollbackCheckpoint: 'Roll back to this slot',
    confirmRollback: 'Roll back this configuration?',
    // The time is inserted as it stands, with no parsing or formatting here. A raw timestamp would
    // therefore appear raw; checkpointTime below turns one into readable text for the same locale.
    // The text also names what gets overwritten, so it has to change whenever the set of restored
    // files does.
    confirmRollbackBody: (capturedAt: string) =>
      `This immediately restores the current Profile plus the checkpointed settings.yaml and Kelmar-home patch captured at ${capturedAt}. After restarting, ${productNameEn} will use the rolled-back configuration.`,
    confirmRollbackAction: 'Roll Back',
    // Expects a whole label, not a bare slot id: 'Slot 2' gives "Rolled back to Slot 2." while '2'
    // would give "Rolled back to 2." checkpointSlotLabel makes the fitting form. The sentence also
    // promises that the next healthy start keeps all three slots, so a change to that rule must
    // change this text in both languages.
    rollbackSuccess: (slotLabel: string) =>
      `Rolled back to ${slotLabel}. Restart ${productNameEn} to use this configuration; the first healthy start after rollback will preserve all three existing slots.`,
    rollbackFailedTitle: 'Rollback failed',
    rollbackFailedMessage:
      'The rollback did not finish. The Recovery Assistant remains open so you can review the details and try again.',

    operationStage: 'Operation stage',
    operationStageLabels: {
      'checkpoint-restore': 'Checkpoint file restore',
      'dependency-materialization': 'Profile dependency rebuild',
      'plugin-change': 'Tovu plugin uninstall',
    } satisfies Record<DesktopStartupRecoveryOperationStage, string>,
    errorCode: 'Error code',
    technicalDetails: 'Technical details',

    profiles: 'Available Profiles',
    profilesBody:
      'Select another Desktop-compatible Profile or create a new one before the plugin Host starts.',
    profilesUnavailable: 'Profile switching is unavailable for this startup stage.',
    profilesEmpty: 'No other Desktop-compatible Profiles are available.',
    switchProfile: 'Switch',
    addProfile: 'New Profile',
    profileSelectedSuccess: `This Profile is now selected. Restart ${productNameEn} to use it.`,

    resetAndDataManagement: 'Reset & data management',
    dataManagement: 'Data management',
    dataManagementBody:
      'This is the Tovu data directory in use. Profiles, plugins, settings, sessions and other data are loaded from it and saved to it. Changing it deletes nothing in the previous directory.',
    currentDataDirectory: 'Current data directory',
    changeDataDirectory: 'Change data directory',
    restoreDefaultDataDirectory: 'Restore default',
    dataDirectoryUnavailable:
      'Data management is unavailable before the active Tovu Home is resolved or while Safe Mode is active.',
    dataDirectoryPath: 'New data directory',
    dataDirectoryPlaceholder: 'Enter the full path',
    selectDataDirectory: 'Select a Tovu data directory',
    browse: 'Browse…',
    applyDataDirectory: 'Change directory and restart',
    cancelDataDirectoryChange: 'Cancel change',
    factoryReset: 'Factory reset',
    factoryResetBody:
      'Moves the current Tovu data directory to the Trash or Recycle Bin, then restarts and rebuilds a clean default Profile. Project files outside that directory are not deleted.',
    factoryResetAction: 'Reset and reinstall',
    confirmDataDirectoryChange: 'Change the data directory?',
    confirmDataDirectoryChangeMessage: 'Continue to choose a new Tovu data directory?',
    confirmDataDirectoryChangeBody: `We recommend using a path without Chinese characters.\n\nIf the target folder is empty, ${productNameEn} will create a new environment. The old data directory will not be deleted.`,
    continueDataDirectoryChange: 'Continue',
    confirmRestoreDefaultDirectory: 'Restore the default data directory?',
    confirmRestoreDefaultDirectoryMessage: 'Switch to the default data directory and restart?',
    confirmRestoreDefaultDirectoryBody: `${productNameEn} will use the default data directory for this system after restart. The current data directory will not be deleted.`,
    confirmRestoreDefaultDirectoryAction: 'Restore and restart',
    confirmCreateDefaultDirectory: 'Create the default data directory?',
    confirmCreateDefaultDirectoryMessage: 'The default data directory does not exist. Create it?',
    confirmCreateDefaultDirectoryBody: `${productNameEn} will create a new environment at the default path and use it after restart. The current data directory will not be deleted.`,
    confirmCreateDefaultDirectoryAction: 'Create and restart',
    confirmFactoryReset: `Factory reset ${productNameEn}?`,
    confirmFactoryResetMessage: 'Remove all data in the current Tovu data directory and reinstall?',
    // The blank lines set the directory apart as a paragraph of its own. They are newline
    // characters, not markup, so an HTML page that shows this text must preserve white space or
    // the three parts run together. The path is inserted unescaped; put the result into a page as
    // text, not as HTML.
    confirmFactoryResetBody: (currentDirectory: string) =>
      `The following directory will be moved to the operating-system Trash or Recycle Bin:\n\n${currentDirectory}\n\nProfiles, plugins, settings, credentials, sessions, attachments, and workspace records stored there will be removed from ${productNameEn}. Project files outside this directory are not deleted. ${productNameEn} will restart and create a clean default Profile.`,
    confirmFactoryResetAction: 'Reset and reinstall',
    dataOperationFailedTitle: 'Data operation failed',
    dataOperationFailedMessage:
      'The data directory was not changed. Choose an empty folder or an existing valid Tovu data directory, then try again.',
    resetUnfinishedMessage: `The data directory is in the Trash or Recycle Bin, where you can still restore it, but the reset did not finish. Restart ${productNameEn} to begin with a clean Profile.`,

    diagnostics: 'Diagnostic archive',
    savingDiagnostics: 'Saving a local diagnostic archive…',
    diagnosticsSaved: 'The diagnostic archive was saved locally and is never uploaded automatically.',
    diagnosticsFailed: 'The diagnostic archive could not be saved. You can try exporting it again.',
    saveDiagnostics: 'Export diagnostics',
    showDiagnostics: 'Show in folder',
    privacy:
      'The archive may contain local paths, logs, system information and fragments of crash memory. Review it before sharing.',
    configurationFiles: 'Configuration files',
    configurationFilesBody: `View or edit the current Profile and shared Kelmar-home configuration. Restart ${productNameEn} after making changes.`,
    openSettingsDocument: 'Open settings.yaml',
    openProfilePatch: 'Edit Profile patch',
    openProfileManifest: 'Edit plugin manifest',
    openProfileDirectory: 'Open Profile folder',

    openTerminal: 'Open Tovu Terminal',
    restart: `Restart ${productNameEn}`,
    quit: 'Quit',
    working: 'Applying the recovery action…',
    back: 'Back',
    cancel: 'Cancel',
    close: 'Close',
    unknown: 'Unknown',
    actionFailed: 'The recovery action could not be completed. Review the diagnostic archive and try again.',
  },
  zh: {
    title: `${productName} 恢复助手`,
    fallbackBody: `无法读取恢复信息。请退出并重新启动 ${productName}。`,
    reason: '进入恢复模式的原因',
    requestedMode: '从重启菜单主动进入',
    requestedBody: '正常启动已暂停，当前 Profile 和插件 Host 尚未加载。',
    currentProfile: '当前 Profile',
    currentProfileDirectory: 'Profile 目录',
    failureStage: '失败阶段',
    stageLabels: {
      'platform-ready': 'Electron 初始化',
      'shell-environment': 'Shell 环境准备',
      'user-login': '账号登录',
      'runtime-bootstrap': '桌面运行时准备',
      'profile-selection': 'Profile 选择',
      'profile-composition': '插件配置组合',
      'host-boot': '插件 Host 启动',
      'renderer-startup': '桌面界面启动',
      'health-commit': '启动健康状态确认',
    },

    tabs: {
      quick: '快速恢复',
      plugins: '插件管理',
      rollback: '回滚',
      profiles: '切换 Profile',
      data: '重置与数据管理',
      diagnostics: '诊断',
    },

    quickRecovery: '快速恢复',
    quickRecoveryBody:
      '建议先尝试安全模式，再按上方导航从左到右逐项排查。下面的卡片说明了何时进入下一步；所有更改都在重启后生效。',
    pluginGuideBody: '如果问题在安全模式下消失，请打开“插件管理”，尝试从当前 Profile 中卸载最可疑的插件。',
    rollbackGuideBody: '如果卸载单个插件仍无法解决，可以恢复到故障发生前的健康启动 Checkpoint。',
    profileSwitchGuideBody:
      '切换到其他 Profile 或新建一个，即可恢复正常使用；当前 Profile 会保留，方便之后排查。',
    dataGuideBody: '可以更改加载数据的目录。只有在以上方法都无效时，才建议恢复出厂设置。',
    diagnosticsGuideBody: '导出本地诊断包或打开当前配置文件，用于自行排查或寻求帮助。',

    safeMode: '安全模式',
    safeModeBody:
      '安全模式会在应用的私有数据中创建一次性的 Tovu Home，不读取正常的 Tovu 数据目录，因此插件、设置、会话和工作区都是全新的。退出或重启安全模式后，下一次普通启动会删除该环境。',
    safeModeActiveBody: '当前已处于安全模式。可以回滚或切换其中的临时 Profile；重启即可退出安全模式。',
    safeModeUnavailable: '当前启动阶段无法创建安全模式环境，但仍可查看诊断信息。',
    enterSafeMode: '进入安全模式',
    confirmSafeMode: '进入安全模式？',
    confirmSafeModeMessage: '使用全新的一次性 Tovu 环境重启？',
    confirmSafeModeBody: `${productName} 将创建一个不读取正常 Tovu 数据目录的独立 Tovu Home，不会修改原有 Profile 和数据。退出安全模式后，下一次普通启动会自动删除临时环境。`,
    confirmSafeModeAction: '重启到安全模式',
    safeModeNotificationTitle: '安全模式已启用',
    safeModeNotificationBody:
      '当前使用临时 Tovu Home，不会读取正常 Tovu 数据目录。重启或退出后再普通启动，即会删除临时环境并返回原有环境。',

    plugins: '插件管理',
    pluginsBody: '使用 Tovu 官方插件命令，从当前 Profile 中卸载直接依赖的插件。',
    pluginsUnavailable: '当前启动阶段无法读取插件信息。',
    pluginsEmpty: '当前 Profile 中没有插件。',
    core: '内置组件',
    profileDependency: 'Profile 直接依赖',
    external: '不可直接卸载',
    disabled: '已禁用',
    uninstall: '卸载',
    confirmUninstall: '卸载这个插件？',
    confirmUninstallBody:
      'Tovu 将从当前 Profile 中移除此依赖，并重新整理插件层。无论插件由哪个市场安装，都会使用相同的卸载流程。',
    uninstalledSuccess: `插件已从当前 Profile 中卸载。请重启 ${productName} 以使用更新后的插件配置。`,
    uninstallFailedTitle: '插件卸载失败',
    uninstallFailedMessage: '插件未能卸载。恢复助手会保持打开，你可以查看详细错误后重试。',
    // The parameter list repeats the English one because both halves share one function type. A
    // plain string here would not compile. A function that ignored its argument would, however, so
    // check by eye that `names` still appears in the sentence after an edit. The names are not
    // translated; only the words around them are.
    uninstallSourceMissing: (names: string) =>
      `插件未能卸载，因为其他插件的安装来源文件已不存在。请先卸载 ${names}，或将这些文件放回原处。`,

    checkpoints: '健康启动 Checkpoint',
    checkpointsUnavailable: '当前启动阶段无法读取 Checkpoint 信息。',
    rollbackBody:
      '从三个健康启动槽位中选择一个，恢复当前 Profile 以及共享的 settings.yaml 和 Tovu home 补丁。',
    emptySlot: '空槽位',
    availableSlot: '可回滚',
    noHealthyStartup: '此槽位尚未记录健康启动。',
    desktopVersion: `${productName} 版本`,
    pluginCount: '插件',
    configurationFileCount: '配置文件',
    checkpointSize: 'Checkpoint 大小',
    openCheckpoint: '浏览文件',
    rollbackCheckpoint: '回滚到此槽位',
    confirmRollback: '回滚这套配置？',
    // Chinese puts the time near the start of the sentence, where English has it just before the
    // first full stop. This is why the entry is a function of the value and not a prefix to which
    // a caller appends the time: each language places it where its grammar wants it.
    confirmRollbackBody: (capturedAt: string) =>
      `将立即恢复 ${capturedAt} 创建的 Checkpoint 中的当前 Profile、settings.yaml 与 Tovu home 补丁；重启后，${productName} 将使用回滚后的配置。`,
    confirmRollbackAction: '回滚',
    // No space stands before the label, since the text before it is Chinese and so is the label
    // that checkpointSlotLabel gives for `zh`: '槽位 2' yields '已回滚到槽位 2。'. Make the label with the
    // same locale as the table, or an English 'Slot 2' lands inside the Chinese sentence.
    rollbackSuccess: (slotLabel: string) =>
      `已回滚到${slotLabel}。请重启 ${productName} 以使用该配置；回滚后的第一次健康启动会保留现有三个槽位。`,
    rollbackFailedTitle: '回滚失败',
    rollbackFailedMessage: '回滚未能完成。恢复助手会保持打开，你可以查看详细错误后重试。',

    operationStage: '操作阶段',
    operationStageLabels: {
      'checkpoint-restore': 'Checkpoint 文件恢复',
      'dependency-materialization': 'Profile 依赖重建',
      'plugin-change': 'Tovu 插件卸载',
    },
    errorCode: '错误代码',
    technicalDetails: '技术详情',

    profiles: '可用 Profile',
    profilesBody: '在插件 Host 启动前切换到其他支持桌面端的 Profile，或新建一个 Profile。',
    profilesUnavailable: '当前启动阶段无法切换 Profile。',
    profilesEmpty: '没有其他支持桌面端的 Profile。',
    switchProfile: '切换',
    addProfile: '新建 Profile',
    profileSelectedSuccess: `已设为当前 Profile。请重启 ${productName} 以使用该 Profile。`,

    resetAndDataManagement: '重置与数据管理',
    dataManagement: '数据管理',
    dataManagementBody:
      '这是当前使用的 Tovu 数据目录，Profile、插件、设置、会话等数据都从这里加载并保存到这里。更改目录不会删除原目录中的任何内容。',
    currentDataDirectory: '当前数据目录',
    changeDataDirectory: '更改数据目录',
    restoreDefaultDataDirectory: '恢复默认',
    dataDirectoryUnavailable: '尚未解析出当前 Tovu Home，或正处于安全模式，因此暂时无法管理用户数据目录。',
    dataDirectoryPath: '新的数据目录',
    dataDirectoryPlaceholder: '输入完整路径',
    selectDataDirectory: '选择 Tovu 数据目录',
    browse: '浏览…',
    applyDataDirectory: '更改目录并重启',
    cancelDataDirectoryChange: '取消更改',
    factoryReset: '恢复出厂设置',
    factoryResetBody:
      '将当前 Tovu 数据目录移入系统废纸篓或回收站，然后重启并重建干净的默认 Profile。不会删除该目录以外的项目文件。',
    factoryResetAction: '重置并重装',
    confirmDataDirectoryChange: '更改数据目录？',
    confirmDataDirectoryChangeMessage: '继续选择新的 Tovu 数据目录？',
    confirmDataDirectoryChangeBody: `建议不要使用中文路径。\n\n目标文件夹如果为空，则${productName} 会创建一个全新的环境；旧数据目录不会被删除。`,
    continueDataDirectoryChange: '继续',
    confirmRestoreDefaultDirectory: '恢复默认数据目录？',
    confirmRestoreDefaultDirectoryMessage: '切换到系统默认数据目录并重启？',
    confirmRestoreDefaultDirectoryBody: `${productName} 将改为使用当前系统的默认数据目录。当前数据目录不会被删除。`,
    confirmRestoreDefaultDirectoryAction: '恢复默认并重启',
    confirmCreateDefaultDirectory: '新建默认数据目录？',
    confirmCreateDefaultDirectoryMessage: '默认数据目录不存在，是否新建？',
    confirmCreateDefaultDirectoryBody: `${productName} 将在默认路径创建一个全新的环境并重启。当前数据目录不会被删除。`,
    confirmCreateDefaultDirectoryAction: '新建并重启',
    confirmFactoryReset: `恢复 ${productName} 出厂设置？`,
    confirmFactoryResetMessage: '删除当前 Tovu 数据目录中的全部数据并重装？',
    // Follows the English text part by part: the directory between blank lines, then what is lost,
    // what is kept and the restart. Someone decides on an irreversible-looking step from this text
    // alone, so keep the list of removed data the same in both halves. The compiler compares only
    // the function types, not what the sentences say.
    confirmFactoryResetBody: (currentDirectory: string) =>
      `以下目录将被移入系统废纸篓或回收站：\n\n${currentDirectory}\n\n其中保存的 Profile、插件、设置、凭据、会话、附件和工作区记录都会从 ${productName} 中移除；不会删除此目录以外的项目文件。随后 ${productName} 会重启并创建干净的默认 Profile。`,
    confirmFactoryResetAction: '重置并重装',
    dataOperationFailedTitle: '数据操作失败',
    dataOperationFailedMessage: '数据目录没有发生更改。请选择空文件夹或已有的合法 Tovu 数据目录后重试。',
    resetUnfinishedMessage: `数据目录已移入系统废纸篓或回收站，仍可从中还原，但重置未能全部完成。请重启 ${productName} 以使用干净的 Profile。`,

    diagnostics: '诊断包',
    savingDiagnostics: '正在保存本地诊断包…',
    diagnosticsSaved: '诊断包已保存在本地，不会自动上传。',
    diagnosticsFailed: '无法保存诊断包，可以重新尝试导出。',
    saveDiagnostics: '导出诊断',
    showDiagnostics: '在文件夹中显示',
    privacy: '诊断包可能包含本地路径、日志、系统信息和崩溃内存片段，分享前请先检查。',
    configurationFiles: '配置文件',
    configurationFilesBody: `查看或编辑当前 Profile 与 Tovu home 的共享配置。修改后需要重新启动 ${productName}。`,
    openSettingsDocument: '打开 settings.yaml',
    openProfilePatch: '编辑 Profile 补丁',
    openProfileManifest: '编辑插件清单',
    openProfileDirectory: '打开 Profile 目录',

    openTerminal: '打开 Tovu 终端',
    restart: `重启 ${productName}`,
    quit: '退出',
    working: '正在执行恢复操作…',
    back: '返回',
    cancel: '取消',
    close: '关闭',
    unknown: '未知',
    actionFailed: '无法完成恢复操作。请检查诊断包后重试。',
  },
})

/**
 * Indexing with the whole union gives one type, not two variants, because pairedTexts gives both
 * halves the type of the English one. Code that uses the copy therefore needs no check of the
 * language. Readonly reaches only the top level: the entries of `tabs`, `stageLabels` and
 * `operationStageLabels` are not marked read-only by it.
 */
export type DesktopRecoveryCopy = Readonly<(typeof TEXTS)[DesktopLocale]>

/**
 * Picks a language without building anything, so it is cheap to call again and gives the same
 * object each time for the same locale. That object is shared and not frozen; treat it as
 * read-only, nested label tables included.
 */
export function desktopRecoveryCopy(locale: DesktopLocale): DesktopRecoveryCopy {
  // There is no fallback for other keys: a raw tag such as 'zh-CN' would give undefined at run
  // time. Reduce a language tag with desktopLocaleFromLanguageTag first, which turns 'zh-CN' into
  // 'zh' and every tag outside Chinese into 'en'.
  return TEXTS[locale]
}

/**
 * Builds the name under which a slot is shown, in the form that rollbackSuccess expects. It does
 * not check that the slot exists; whatever id comes in, its last character becomes the label. The
 * words stand here and not in the table, so a further language needs a change in this function
 * too, or it silently gets 'Slot'.
 */
export function checkpointSlotLabel(locale: DesktopLocale, slotId: string): string {
  // Only the last character of the id counts: one that ends in '-3' gives 'Slot 3' or '槽位 3'. This
  // is enough for the three slots that the texts speak of. From a tenth slot on, labels would
  // collide, since an id ending in '12' would also read 'Slot 2'.
  return `${locale === 'zh' ? '槽位' : 'Slot'} ${slotId.slice(-1)}`
}

/** The conventions in which a language writes its dates and numbers. */
export const FORMAT_LOCALES = pairedTexts<string>({ en: 'en-US', zh: 'zh-CN' })

/**
 * Turns a stored timestamp into text for display, and gives the locale's word for "unknown" when
 * it cannot be read. It does not throw on a malformed string, so one damaged timestamp does not
 * stop a list of checkpoints from being shown. The result is for people only: it varies with
 * language and time zone and should not be parsed or compared.
 */
export function checkpointTime(locale: DesktopLocale, capturedAt: string): string {
  // The Date constructor does not throw on text that it cannot parse; it returns a Date whose time
  // is NaN. The failure therefore has to be looked for on the next line, and a try block around
  // this one would catch nothing.
  const time = new Date(capturedAt)
  // Without the NaN test, toLocaleString would return the English words 'Invalid Date' in either
  // language. No time zone is passed, so the local one applies: in a zone eight hours ahead of
  // UTC, a capture at 12:00 UTC shows as 8:00:00 PM for `en` and 20:00:00 for `zh`. FORMAT_LOCALES
  // supplies a full tag so that the result follows the chosen language and not the system's.
  return Number.isNaN(time.getTime()) ? TEXTS[locale].unknown : time.toLocaleString(FORMAT_LOCALES[locale])
}
