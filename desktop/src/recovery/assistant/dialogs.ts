// What the Assistant asks before it changes anything, and what it says when a change has failed.
import { errorMessage } from '../../contracts/errors.ts'
import type { DesktopLocale } from '../../contracts/locale.ts'
import type {
  DesktopStartupRecoveryAction,
  DesktopStartupRecoveryOperationStage,
} from '../../contracts/recovery.ts'
import {
  checkpointSlotLabel,
  checkpointTime,
  type DesktopRecoveryCopy,
  desktopRecoveryCopy,
} from '../../contracts/recovery-texts.ts'
import { UnfinishedResetError } from '../../homes/factory-reset.ts'
import type { DesktopDialogOptions } from '../../local-windows/dialog/dialog-state.ts'
import { desktopRestartConfirmationCopy } from '../../native/texts/confirmation-texts.ts'
import type { DesktopStartupRecoveryCheckpointPreview } from '../controller.ts'
import { DesktopStartupRecoveryControllerError } from '../controller-error.ts'

/**
 * Positions in the `buttons` array built below, where the confirming button comes first. A dialog
 * answers with such an index, so the order of the buttons and these numbers must change together.
 */
export const CONFIRM_BUTTON = 0
const CANCEL_BUTTON = 1

export function recoveryConfirmations(locale: DesktopLocale) {
  const copy = desktopRecoveryCopy(locale)
  // Takes the type first and the texts second, so the two variants below share one layout. Cancel
  // is both the default and the answer to dismissal, so pressing Enter straight away changes
  // nothing.
  const ask =
    (type: 'question' | 'warning') =>
    (title: string, message: string, detail: string, confirm: string): DesktopDialogOptions => ({
      type,
      title,
      message,
      detail,
      buttons: [confirm, copy.cancel],
      defaultId: CANCEL_BUTTON,
      cancelId: CANCEL_BUTTON,
    })
  const question = ask('question')
  const warning = ask('warning')
  const restart = desktopRestartConfirmationCopy(locale)

  // Questions whose text depends on the request are functions; the others are built once for the
  // locale. The two that remove a plugin or reset the data directory are warnings.
  return {
    uninstall: (packageName: string) =>
      warning(copy.confirmUninstall, packageName, copy.confirmUninstallBody, copy.uninstall),
    rollback: ({ slotId, capturedAt }: DesktopStartupRecoveryCheckpointPreview) =>
      question(
        copy.confirmRollback,
        checkpointSlotLabel(locale, slotId),
        copy.confirmRollbackBody(checkpointTime(locale, capturedAt)),
        copy.confirmRollbackAction,
      ),
    safeMode: question(
      copy.confirmSafeMode,
      copy.confirmSafeModeMessage,
      copy.confirmSafeModeBody,
      copy.confirmSafeModeAction,
    ),
    changeDirectory: question(
      copy.confirmDataDirectoryChange,
      copy.confirmDataDirectoryChangeMessage,
      copy.confirmDataDirectoryChangeBody,
      copy.continueDataDirectoryChange,
    ),
    restoreDefault: question(
      copy.confirmRestoreDefaultDirectory,
      copy.confirmRestoreDefaultDirectoryMessage,
      copy.confirmRestoreDefaultDirectoryBody,
      copy.confirmRestoreDefaultDirectoryAction,
    ),
    createDefault: question(
      copy.confirmCreateDefaultDirectory,
      copy.confirmCreateDefaultDirectoryMessage,
      copy.confirmCreateDefaultDirectoryBody,
      copy.confirmCreateDefaultDirectoryAction,
    ),
    factoryReset: (directory: string) =>
      warning(
        copy.confirmFactoryReset,
        copy.confirmFactoryResetMessage,
        copy.confirmFactoryResetBody(directory),
        copy.confirmFactoryResetAction,
      ),
    restart: question(restart.title, restart.message, restart.detail, restart.confirm),
  }
}

export type RecoveryConfirmations = ReturnType<typeof recoveryConfirmations>

/** Only the actions that change files explain their failure; the others leave it at a notice. */
export function failureDialog(
  copy: DesktopRecoveryCopy,
  action: DesktopStartupRecoveryAction['action'],
  cause: unknown,
): DesktopDialogOptions | undefined {
  // The single button is at index 0, so it serves as the default and as the cancel button alike.
  const failure = (title: string, message: string, detail: string): DesktopDialogOptions => ({
    type: 'error',
    presentation: 'diagnostic',
    title,
    message,
    detail,
    buttons: [copy.close],
    defaultId: 0,
    cancelId: 0,
  })
  // The action names are those the page sends, so `preview-uninstall` and `preview-checkpoint`
  // cover the whole operation, including its execution after the question.
  switch (action) {
    case 'preview-uninstall':
      return failure(
        copy.uninstallFailedTitle,
        uninstallFailure(copy, cause),
        operationReport(copy, cause, 'plugin-change'),
      )
    case 'preview-checkpoint':
      return failure(
        copy.rollbackFailedTitle,
        copy.rollbackFailedMessage,
        operationReport(copy, cause, 'checkpoint-restore'),
      )
    // These three share a title and show the plain error message as detail. Only an
    // `UnfinishedResetError` changes the main message.
    case 'apply-data-directory':
    case 'restore-default-data-directory':
    case 'factory-reset':
      return failure(
        copy.dataOperationFailedTitle,
        cause instanceof UnfinishedResetError ? copy.resetUnfinishedMessage : copy.dataOperationFailedMessage,
        errorMessage(cause),
      )
    default:
      // Undefined tells the caller that there is no dialog to show for this action.
      return undefined
  }
}

/**
 * When the controller error lists what must be removed first, the message names it: `['a', 'b']`
 * is shown as 'a, b'. An absent or empty list falls back to the general message, which avoids a
 * sentence with a gap.
 */
function uninstallFailure(copy: DesktopRecoveryCopy, cause: unknown): string {
  const removeFirst = cause instanceof DesktopStartupRecoveryControllerError && cause.removeFirst
  return removeFirst && removeFirst.length > 0
    ? copy.uninstallSourceMissing(removeFirst.join(', '))
    : copy.uninstallFailedMessage
}

/**
 * Builds the detail text line by line. A controller error supplies its own stage and code; for
 * anything else the stage is `usualStage` and the code 'operation-failed'. An `Error('boom')`
 * during an uninstall thus gives the label for 'plugin-change', then 'operation-failed', an empty
 * line and the error message.
 */
function operationReport(
  copy: DesktopRecoveryCopy,
  cause: unknown,
  usualStage: DesktopStartupRecoveryOperationStage,
): string {
  const known = cause instanceof DesktopStartupRecoveryControllerError ? cause : undefined
  return [
    `${copy.operationStage}: ${copy.operationStageLabels[known?.operationStage ?? usualStage]}`,
    `${copy.errorCode}: ${known?.code ?? 'operation-failed'}`,
    '',
    errorMessage(cause),
    ...(known?.diagnosticDetail ? ['', copy.technicalDetails, known.diagnosticDetail] : []),
  ].join('\n')
}
