// What is left when there is no start to lean on: no log files, no coordinators.
import { app, BrowserWindow } from 'electron'
import { restoreInheritedEnvironment } from '../../base/inherited-environment.ts'
import { maskSecrets } from '../../base/mask-secrets.ts'
import { desktopProductVersion } from '../../base/package-paths.ts'
import { errorDetail } from '../../contracts/errors.ts'
import { type DesktopLocale, desktopLocaleFromLanguageTag } from '../../contracts/locale.ts'
import { exportDesktopDiagnostics } from '../../diagnostics/archive/export.ts'
import { DesktopStartupRecoveryWindow } from '../../recovery/assistant-window.ts'

/** The language of every window that opens before a Host has told us the user's preference. */
export function systemLocale(): DesktopLocale {
  return desktopLocaleFromLanguageTag(app.getLocale())
}

export function exportDiagnostics(signal?: AbortSignal): Promise<string> {
  const options = { appVersion: desktopProductVersion(), crashDumpsDir: app.getPath('crashDumps'), signal }
  return exportDesktopDiagnostics(app.getPath('userData'), options)
}

/** The resident window outlives its Host, and would go on showing a page that no longer answers. */
export function hideAbandonedWindows(): void {
  for (const window of BrowserWindow.getAllWindows()) window.hide()
}

export async function handleFatalLauncherFailure(cause: unknown): Promise<void> {
  const failureDetail = maskSecrets(errorDetail(cause))
  process.stderr.write(`tovu-plugin-desktop: fatal launcher failure: ${failureDetail}\n`)
  const restart = app.isReady() && (await askForRestart(failureDetail))
  restoreInheritedEnvironment()
  if (restart) app.relaunch()
  app.exit(restart ? 0 : 1)
}

async function askForRestart(failureDetail: string): Promise<boolean> {
  // Otherwise the platform would quit with code 0 as the Assistant closes, ahead of our own exit.
  app.on('window-all-closed', () => {})
  try {
    hideAbandonedWindows()
    const options = {
      locale: systemLocale(),
      failureStage: 'platform-ready',
      failureDetail,
      exportDiagnostics,
    } as const
    return (await new DesktopStartupRecoveryWindow(options).run()) === 'restart'
  } catch (cause) {
    process.stderr.write(
      `tovu-plugin-desktop: fatal recovery window failure: ${maskSecrets(errorDetail(cause))}\n`,
    )
    return false
  }
}
