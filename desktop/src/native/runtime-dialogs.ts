// The questions and failure reports of a running start.
import type { MessageBoxOptions } from 'electron'
import type { LogError } from '../base/error-log.ts'
import { errorMessage } from '../contracts/errors.ts'
import type { DesktopLocale } from '../contracts/locale.ts'
import type { RendererBootReport } from '../contracts/runtime.ts'
import type { DesktopRestartConfirmationCopy } from './texts/confirmation-texts.ts'
import { desktopNativeCopy } from './texts/dialog-texts.ts'

/** How the runtime's parts reach the user and the log. */
export interface RuntimeSurface {
  /** Read when a dialog opens. */
  locale(): DesktopLocale
  /** Modal to the main window while there is one. */
  showMessageBox(options: MessageBoxOptions): Promise<{ readonly response: number }>
  readonly logError: LogError
}

/** Defaults to cancelling, as befits whatever ends work or exports data. */
export async function askToConfirm(
  surface: RuntimeSurface,
  type: 'question' | 'warning',
  { title, message, detail, confirm, cancel }: DesktopRestartConfirmationCopy,
): Promise<boolean> {
  const buttons = [confirm, cancel]
  const { response } = await surface.showMessageBox({
    type,
    title,
    message,
    detail,
    buttons,
    defaultId: 1,
    cancelId: 1,
  })
  return response === 0
}

const FAILED_WORK = { terminal: 'open terminal', diagnostics: 'export diagnostics' }

/** Logs the failure and shows it, without waiting for the user. */
export function reportFailure(surface: RuntimeSurface, work: keyof typeof FAILED_WORK, cause: unknown): void {
  const copy = desktopNativeCopy(surface.locale())
  const detail = errorMessage(cause)
  surface.logError(`failed to ${FAILED_WORK[work]}: ${detail}`)
  surface
    .showMessageBox({
      type: 'error',
      title: copy[`${work}ErrorTitle`],
      message: copy[`${work}ErrorMessage`],
      detail,
      buttons: [copy.ok],
      defaultId: 0,
      cancelId: 0,
    })
    .catch((failure: unknown) => surface.logError(`failed to show ${work} error: ${errorMessage(failure)}`))
}

export async function askAboutFailedPlugins(
  surface: RuntimeSurface,
  { plugins, error }: Extract<RendererBootReport, { status: 'failed' }>,
): Promise<'terminal' | 'restart' | undefined> {
  const copy = desktopNativeCopy(surface.locale())
  const list = plugins.map((name) => `- ${name}`).join('\n') || copy.unknownPlugin
  const { response } = await surface.showMessageBox({
    type: 'error',
    title: copy.pluginRecoveryTitle,
    message: copy.pluginRecoveryMessage,
    detail: `${copy.failedPlugins}\n${list}\n\n${error ?? copy.missingPluginError}\n\n${copy.pluginRecoveryInstructions}`,
    buttons: [copy.openTerminal, copy.restart, copy.dismiss],
    defaultId: 0,
    cancelId: 2,
  })
  return (['terminal', 'restart'] as const)[response]
}
