/*
 * Exports diagnostics once the user has agreed, then shows the written archive in the system's
 * file manager.
 */
import { app, shell } from 'electron'
import { exportDesktopDiagnostics } from '../diagnostics/archive/export.ts'
import { askToConfirm, type RuntimeSurface, reportFailure } from './runtime-dialogs.ts'
import { desktopDiagnosticsPrivacyCopy } from './texts/confirmation-texts.ts'

/** Always resolves: a failure is shown to the user. */
export async function performDiagnosticExport(surface: RuntimeSurface, appVersion: string): Promise<void> {
  // The question is inside the try as well, so a dialog that fails is also reported. A refusal
  // returns before anything is exported.
  try {
    if (!(await askToConfirm(surface, 'warning', desktopDiagnosticsPrivacyCopy(surface.locale())))) return
    const crashDumpsDir = app.getPath('crashDumps')
    shell.showItemInFolder(
      await exportDesktopDiagnostics(app.getPath('userData'), { appVersion, crashDumpsDir }),
    )
  } catch (cause) {
    reportFailure(surface, 'diagnostics', cause)
  }
}
