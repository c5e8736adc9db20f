/*
 * Supplies the wording, in English and Chinese, of the dialogs that ask before a restart, a
 * diagnostic export or another try at renderer recovery. The tables are built once when the module
 * loads and then indexed by locale, so a change of language shows in the next dialog. The restart
 * and privacy tables are read through functions, while the recovery prompt is exported as the
 * table itself.
 */
import { DESKTOP_PRODUCT_NAME } from '../../base/identity.ts'
import { type DesktopLocale, pairedTexts } from '../../contracts/locale.ts'
import { desktopRecoveryCopy } from '../../contracts/recovery-texts.ts'

/**
 * The five strings of a dialog with one confirming and one cancelling button. All are required, so
 * each text below must fill every slot.
 */
export interface DesktopRestartConfirmationCopy {
  readonly title: string
  readonly message: string
  readonly detail: string
  readonly confirm: string
  readonly cancel: string
}

/**
 * An alias, not a separate shape: a field added to the restart copy is then required of the
 * privacy texts as well.
 */
export type DesktopDiagnosticsPrivacyCopy = DesktopRestartConfirmationCopy
/**
 * Also the key of the `RESTART` table, so a new kind does not compile until both languages have a
 * text for it.
 */
export type DesktopRestartKind = 'normal' | 'recovery' | 'safe-mode'

/** The tray asks in the Recovery Assistant's words. */
function safeModeConfirmation(locale: DesktopLocale): DesktopRestartConfirmationCopy {
  // Runs while `RESTART` is being built at load time, so `desktopRecoveryCopy` must already work
  // when this module is imported. Only the field names are mapped here; the wording is changed in
  // the recovery texts.
  const copy = desktopRecoveryCopy(locale)
  return {
    title: copy.confirmSafeMode,
    message: copy.confirmSafeModeMessage,
    detail: copy.confirmSafeModeBody,
    confirm: copy.confirmSafeModeAction,
    cancel: copy.cancel,
  }
}

/**
 * Indexed first by locale, then by kind. The product name is filled in at load time.
 */
const RESTART = pairedTexts<Record<DesktopRestartKind, DesktopRestartConfirmationCopy>>({
  en: {
    normal: {
      title: `Restart ${DESKTOP_PRODUCT_NAME}`,
      message: `Restart ${DESKTOP_PRODUCT_NAME} now?`,
      detail: 'Running operations and unsent input may be interrupted. Saved settings will not be lost.',
      confirm: 'Restart',
      cancel: 'Cancel',
    },
    recovery: {
      title: 'Restart in Recovery Mode',
      message: `Restart ${DESKTOP_PRODUCT_NAME} in Recovery Mode?`,
      detail:
        'The next launch opens the recovery assistant before the Profile and plugin Host start. Running operations and unsent input may be interrupted.',
      confirm: 'Restart in Recovery Mode',
      cancel: 'Cancel',
    },
    'safe-mode': safeModeConfirmation('en'),
  },
  zh: {
    normal: {
      title: `重启 ${DESKTOP_PRODUCT_NAME}`,
      message: `现在重启 ${DESKTOP_PRODUCT_NAME}？`,
      detail: '正在运行的操作和未发送的输入可能会中断，已保存的设置不会丢失。',
      confirm: '重启',
      cancel: '取消',
    },
    recovery: {
      title: '重启到恢复模式',
      message: `重启 ${DESKTOP_PRODUCT_NAME} 并进入恢复模式？`,
      detail: '下次启动会在 Profile 和插件 Host 运行前打开恢复助手。正在运行的操作和未发送的输入可能会中断。',
      confirm: '重启到恢复模式',
      cancel: '取消',
    },
    'safe-mode': safeModeConfirmation('zh'),
  },
})

/**
 * The detail tells the user what the archive may reveal, so it has to be kept in step with what
 * the export really collects, in both languages.
 */
const DIAGNOSTICS_PRIVACY = pairedTexts<DesktopDiagnosticsPrivacyCopy>({
  en: {
    title: 'Export Diagnostics',
    message: 'Review the diagnostic archive before sharing it.',
    detail:
      'The archive contains recent application logs, local crash dumps, and system information. Logs may contain local paths, workspace IDs, and session IDs. Crash dumps may contain fragments of process memory. Authentication credentials are masked in logs when recognized, but you should still review the archive before uploading it publicly.',
    confirm: 'Export',
    cancel: 'Cancel',
  },
  zh: {
    title: '导出诊断信息',
    message: '分享诊断包前请先检查其中的内容。',
    detail:
      '诊断包包含最近的应用日志、本地崩溃转储和系统信息。日志可能包含本地路径、工作区 ID 和会话 ID，崩溃转储可能包含进程内存片段。系统会对日志中可识别的认证凭据进行脱敏，但公开上传前仍应检查诊断包。',
    confirm: '导出',
    cancel: '取消',
  },
})

/** The prompt shown when automatic renderer recovery has given up. */
export const rendererRecoveryCopy = pairedTexts<DesktopRestartConfirmationCopy>({
  en: {
    title: `Restore ${DESKTOP_PRODUCT_NAME}`,
    message: 'The interface could not recover automatically.',
    detail: `Automatic recovery stopped after repeated failures to avoid a restart loop. You can try again without restarting the background service. Unsent input may be lost. Export diagnostics from the tray to investigate. Choose Open ${DESKTOP_PRODUCT_NAME} from the tray to return to this prompt later.`,
    confirm: 'Try recovery again',
    cancel: 'Not now',
  },
  zh: {
    title: `恢复 ${DESKTOP_PRODUCT_NAME}`,
    message: '界面未能自动恢复。',
    detail: `自动恢复连续失败，为避免重启循环已暂停。可以再次尝试恢复，无需重启后台服务。未发送的输入可能丢失。请从托盘导出诊断信息以继续调查。稍后可从托盘选择“打开 ${DESKTOP_PRODUCT_NAME}”再次打开此提示。`,
    confirm: '再次尝试恢复',
    cancel: '暂不处理',
  },
})

/**
 * Leaving out `kind` gives the text of the normal restart. `('zh', 'recovery')` picks the Chinese
 * recovery entry.
 */
export function desktopRestartConfirmationCopy(
  locale: DesktopLocale,
  kind: DesktopRestartKind = 'normal',
): DesktopRestartConfirmationCopy {
  return RESTART[locale][kind]
}

/**
 * Returns the table's own object, not a copy, so callers must not change it.
 */
export function desktopDiagnosticsPrivacyCopy(locale: DesktopLocale): DesktopDiagnosticsPrivacyCopy {
  return DIAGNOSTICS_PRIVACY[locale]
}
