// The verdict of a manual check, in one window that can check again.
import { errorMessage } from '../../contracts/errors.ts'
import type { DesktopLocale } from '../../contracts/locale.ts'
import type { DesktopUpdateAdapter } from '../../contracts/runtime.ts'
import type { UpdateCheckResult } from '../../contracts/updates.ts'
import type { DesktopDialogOptions } from '../../local-windows/dialog/dialog-state.ts'
import { DesktopDialogWindow } from '../../local-windows/dialog/dialog-window.ts'
import { checkInstallation } from '../../updates/check/installation-check.ts'
import type { RuntimeSurface } from '../runtime-dialogs.ts'
import { desktopNativeCopy } from '../texts/dialog-texts.ts'

const MANUAL_CHECK_DIALOG_HEIGHT = 320
const [OK, CHECK_AGAIN] = [0, 1]

export interface ResultPanelRuntime extends RuntimeSurface {
  /** Runs the update command, as if it had been chosen in the tray. */
  invokeUpdateCheck(): Promise<boolean>
}

type Verdict = UpdateCheckResult | undefined

export async function showManualUpdateCheckResult(
  runtime: ResultPanelRuntime,
  adapter: DesktopUpdateAdapter,
  result: Verdict,
): Promise<void> {
  // An update that cannot be downloaded is only shown: the update command would hand it straight back.
  const isOffer = (verdict: Verdict) => verdict?.status === 'update-available' && adapter.canDownload
  if (isOffer(result)) return handOver(runtime)

  const panel = new DesktopDialogWindow({
    ...manualCheckPanelContent(runtime.locale(), result),
    heading: desktopNativeCopy(runtime.locale()).softwareUpdateTitle,
    fixedHeight: MANUAL_CHECK_DIALOG_HEIGHT,
    keepOpen: true,
  })
  void panel.show()
  try {
    while ((await panel.nextResponse()) === CHECK_AGAIN) {
      const { checkingUpdatesTitle: title, checkingUpdatesMessage: message } = desktopNativeCopy(
        runtime.locale(),
      )
      panel.updateState({ type: 'info', title, message, detail: null, buttons: [] })
      const fresh = await checkInstallation(adapter)
      if (isOffer(fresh)) return handOver(runtime)
      panel.updateState(manualCheckPanelContent(runtime.locale(), fresh))
    }
  } finally {
    panel.close()
  }
}

/** On a later turn, or the command would join the manual check that is still waiting for this panel. */
function handOver(runtime: ResultPanelRuntime): void {
  setImmediate(() =>
    runtime
      .invokeUpdateCheck()
      .catch((cause: unknown) => runtime.logError(`tray command failed: ${errorMessage(cause)}`)),
  )
}

function manualCheckPanelContent(locale: DesktopLocale, result: Verdict): DesktopDialogOptions {
  const copy = desktopNativeCopy(locale)
  const choices = { buttons: [copy.ok, copy.checkAgain], defaultId: CHECK_AGAIN, cancelId: OK }
  if (!result) {
    const { updateCheckFailedTitle: title, updateCheckFailedMessage: message } = copy
    return { type: 'warning', title, message, detail: copy.tryAgainLater, ...choices }
  }
  const verdict =
    result.status === 'up-to-date'
      ? { title: copy.upToDateTitle, message: copy.upToDateMessage }
      : { title: copy.updateAvailableTitle, message: copy.updateAvailableMessage(result.latestVersion) }
  return { type: 'info', ...verdict, detail: copy.installedVersion(result.currentVersion), ...choices }
}
