/*
 * Wraps a download in a progress window that opens before it starts and closes when it settles.
 * The download gets a callback whose reports are thinned out over time before they reach the
 * window.
 */
import type { DesktopLocale } from '../../contracts/locale.ts'
import { DesktopDialogWindow } from '../../local-windows/dialog/dialog-window.ts'
import type { UpdateDownloadProgress } from '../../updates/download/transfer.ts'
import { desktopNativeCopy } from '../texts/dialog-texts.ts'

const UPDATE_PROGRESS_DIALOG_HEIGHT = 240
const REPORT_INTERVAL_MS = 120

type Report = (progress: UpdateDownloadProgress) => void

/** Shows the progress of a download, for exactly as long as it runs. */
export async function withProgressWindow<T>(
  locale: DesktopLocale,
  version: string,
  download: (onProgress: Report) => Promise<T>,
): Promise<T> {
  const copy = desktopNativeCopy(locale)
  const texts = { message: copy.updateDownloadingMessage(version), detail: copy.updateDownloadingDetail }
  const window = new DesktopDialogWindow({
    type: 'info',
    title: copy.updateDownloadTitle,
    heading: copy.softwareUpdateTitle,
    ...texts,
    buttons: [],
    fixedHeight: UPDATE_PROGRESS_DIALOG_HEIGHT,
    presentation: 'update-progress',
  })
  const report: Report = (progress) => window.reportProgress({ ...texts, ...progress })
  // Not awaited, since the download should not wait for the window.
  void window.show()
  report({ received: 0 })
  try {
    return await download(throttled(report))
  } finally {
    // Runs after success, failure and abort alike, and the result or the error still reaches the
    // caller.
    window.close()
  }
}

/** The first report and the completion always pass. */
function throttled(report: Report): Report {
  // Any time minus negative infinity is infinite, so the first report passes the interval check.
  // After a report at 0 ms, one at 100 ms is dropped and one at 130 ms passes.
  let reportedAt = Number.NEGATIVE_INFINITY
  return (progress) => {
    // While the total is unknown nothing counts as complete, and the interval alone decides.
    const complete = progress.total !== undefined && progress.received >= progress.total
    if (!complete && Date.now() - reportedAt < REPORT_INTERVAL_MS) return
    reportedAt = Date.now()
    report(progress)
  }
}
