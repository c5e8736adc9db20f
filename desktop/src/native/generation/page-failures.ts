import type { WebContents } from 'electron'
import { formatDesktopExitCode } from '../../diagnostics/crashes/process-watchers.ts'
import type { LogError } from '../error-log.ts'
import { listen } from '../listen.ts'

/** Chromium's code for a load that another navigation replaced. */
const LOAD_ABORTED = -3

/** Logs a page's crashes and failed loads, and reports those that leave the window without its document. */
export function watchPageFailures(
  page: WebContents,
  logError: LogError,
  onFailure: (text: string) => void,
): () => void {
  return listen(page, {
    'render-process-gone'(_event, { reason, exitCode }) {
      const text = `renderer process gone (reason: ${reason}, exitCode: ${formatDesktopExitCode(exitCode)})`
      logError(text)
      onFailure(text)
    },
    'did-fail-load'(_event, code, description, _url, isMainFrame) {
      logError(`renderer failed to load (${code}: ${description})`)
      if (isMainFrame && code !== LOAD_ABORTED)
        onFailure(`renderer main frame failed to load (${code}: ${description})`)
    },
  })
}
