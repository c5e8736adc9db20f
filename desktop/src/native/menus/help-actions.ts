/*
 * Supplies the work behind the Help menu: opening three folders and emptying today's logs after a
 * confirmation. `applicationHelpActions` fills in the application's real paths and language, and
 * `desktopHelpMenuActions` builds the actions from whatever folders and message box it is given.
 * Opening and clearing both run inside `showingFailure`, which reports an error to the user before
 * passing it on.
 */
import { mkdir } from 'node:fs/promises'
import { app, type MessageBoxOptions } from 'electron'
import { errorMessage } from '../../contracts/errors.ts'
import { desktopLogDirectory } from '../../diagnostics/logs/file-names.ts'
import { showDesktopMessageBox } from '../../local-windows/dialog/dialog-window.ts'
import { openPath } from '../../local-windows/open-path.ts'
import { desktopHelpMenuCopy, type NativeMenuLocale, nativeMenuLocale } from '../texts/menu-texts.ts'
import { clearTodayLogFiles } from './clear-logs.ts'

/** Each shows its own failure to the user, and then rejects with it. */
export interface DesktopHelpMenuActions {
  clearTodayLogs(): Promise<void>
  openLogsDirectory(): Promise<void>
  openUserDirectory(): Promise<void>
  openEnvironmentDirectory(): Promise<void>
}

/**
 * Resolves with the index of the chosen button, counted from 0 in the order of `buttons`.
 */
export type DesktopHelpMessageBox = (options: MessageBoxOptions) => Promise<number>

export interface DesktopHelpMenuActionOptions {
  readonly logDirectory: string
  readonly userDirectory: string
  readonly environmentDirectory: string
  readonly locale: NativeMenuLocale
  readonly showMessageBox?: DesktopHelpMessageBox
}

export function systemMenuLocale(): NativeMenuLocale {
  return nativeMenuLocale(app.getPreferredSystemLanguages())
}

/** The actions for this application's own folders. */
export function applicationHelpActions(profilePath: string | undefined): DesktopHelpMenuActions {
  const userData = app.getPath('userData')
  return desktopHelpMenuActions({
    logDirectory: desktopLogDirectory(userData),
    userDirectory: profilePath ?? userData,
    environmentDirectory: userData,
    locale: systemMenuLocale(),
  })
}

export function desktopHelpMenuActions(options: DesktopHelpMenuActionOptions): DesktopHelpMenuActions {
  const copy = desktopHelpMenuCopy(options.locale)
  const show: DesktopHelpMessageBox =
    options.showMessageBox ?? (async (box) => (await showDesktopMessageBox(box)).response)

  // The rejection reaches the caller only after the error box has been answered. `kind` selects
  // the texts, so `open` reads `openErrorTitle` and `openErrorMessage`.
  async function showingFailure<T>(kind: 'open' | 'clear', work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    } catch (cause) {
      const texts = { title: copy[`${kind}ErrorTitle`], message: copy[`${kind}ErrorMessage`] }
      await show({ type: 'error', ...texts, detail: errorMessage(cause), buttons: [copy.ok] })
      throw cause
    }
  }

  const opener = (directory: string) => () =>
    showingFailure('open', async () => {
      // The folder may not exist yet, for example before the first log is written; an existing one
      // is left as it is.
      await mkdir(directory, { recursive: true })
      const failure = await openPath(directory)
      // `openPath` reports a failure as text in its result, so it has to be thrown for
      // `showingFailure` to see it.
      if (failure) throw new Error(failure)
    })

  async function confirmAndClear() {
    const response = await show({
      type: 'warning',
      title: copy.confirmTitle,
      message: copy.confirmMessage,
      detail: copy.confirmDetail,
      buttons: [copy.confirmCancel, copy.confirmClear],
      defaultId: 0,
      cancelId: 0,
    })
    // Button 1 is the clearing one. Cancel is both the default and the answer to dismissing the
    // box, so only a deliberate choice empties files.
    return response === 1 ? clearTodayLogFiles(options.logDirectory) : undefined
  }

  return {
    async clearTodayLogs() {
      const cleared = await showingFailure('clear', confirmAndClear)
      // Three outcomes meet here: undefined after a cancel and a count above 0 both end silently,
      // and only a count of exactly 0 goes on to say that there was nothing to clear.
      if (cleared?.fileCount !== 0) return
      await show({ type: 'info', title: copy.emptyTitle, message: copy.emptyMessage, buttons: [copy.ok] })
    },
    openLogsDirectory: opener(options.logDirectory),
    openUserDirectory: opener(options.userDirectory),
    openEnvironmentDirectory: opener(options.environmentDirectory),
  }
}
