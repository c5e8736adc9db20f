/*
 * Opens the recovery window and runs one session in it until that session yields a result.
 * Navigations of the page come in as addresses, are parsed into actions and go to the session,
 * which reaches the window only through the surface built here. Closing the window ends the
 * session with 'quit', and the window is removed however the session ends.
 */
import { type BrowserWindow, dialog, screen, shell } from 'electron'
import { desktopRecoveryCopy } from '../contracts/recovery-texts.ts'
import { WINDOW_BACKGROUND } from '../contracts/window-materials.ts'
import { auxiliaryFrameQuery, auxiliaryWindowChromeOptions } from '../local-windows/auxiliary-frame.ts'
import { showDesktopDialog } from '../local-windows/dialog/dialog-window.ts'
import {
  createTitledLocalWindow,
  loadLocalPage,
  onceReadyToShow,
  onPageAnswer,
} from '../local-windows/local-window.ts'
import { openPath } from '../local-windows/open-path.ts'
import { encodePageState } from '../local-windows/private-address.ts'
import { revealApplication, showOnActivation } from '../local-windows/reveal.ts'
import { parseDesktopStartupRecoveryAction } from './assistant/action-address.ts'
import { handleRecoveryAction } from './assistant/actions.ts'
import { desktopStartupRecoveryWindowBounds } from './assistant/bounds.ts'
import { AssistantSession, type AssistantSurface } from './assistant/session.ts'
import type { DesktopStartupRecoveryWindowOptions, RecoveryWindowResult } from './capabilities.ts'

/** The Recovery Assistant. It needs no Host, and leaves restarting and quitting to its caller. */
export class DesktopStartupRecoveryWindow {
  readonly #options: DesktopStartupRecoveryWindowOptions
  /**
   * Set only while the window is usable, so `show()` does nothing before `run()` and after the
   * window has closed.
   */
  #window: BrowserWindow | undefined

  constructor(options: DesktopStartupRecoveryWindowOptions) {
    this.#options = options
  }

  /** Fails only when the window cannot be opened or its page cannot be shown for the first time. */
  async run(): Promise<RecoveryWindowResult> {
    const window = createTitledLocalWindow(
      {
        partition: 'tovu-recovery',
        title: desktopRecoveryCopy(this.#options.locale).title,
        ...auxiliaryWindowChromeOptions(),
        ...desktopStartupRecoveryWindowBounds(screen),
        backgroundColor: WINDOW_BACKGROUND,
      },
      { holdTitle: false },
    )
    this.#window = window
    const session = new AssistantSession(this.#options, surfaceOf(window))

    onPageAnswer(window, (address) => {
      const action = parseDesktopStartupRecoveryAction(address)
      // An address that stands for no action is dropped without a word to the session.
      if (action) void handleRecoveryAction(session, action)
    })
    onceReadyToShow(window, () => this.show())
    // While an operation is busy the window cannot be closed, so its outcome can still be shown.
    window.on('close', (event) => {
      if (session.state.busy) event.preventDefault()
    })
    window.once('closed', () => {
      this.#window = undefined
      session.end('quit')
    })
    const stopListening = showOnActivation(window, () => this.show())

    try {
      // The `await` is needed: without it the `finally` block would destroy the window as soon as
      // the session had started.
      return await session.run()
    } finally {
      stopListening()
      this.#window = undefined
      // `destroy` does not emit `close`, so the busy check above cannot hold it up. It does emit
      // `closed`, but by then the result is already settled.
      if (!window.isDestroyed()) window.destroy()
    }
  }

  show(): void {
    if (this.#window) revealApplication(this.#window)
  }
}

function surfaceOf(window: BrowserWindow): AssistantSurface {
  return {
    load: (model) =>
      loadLocalPage(window, 'recovery', {
        state: encodePageState(model),
        locale: model.locale,
        ...auxiliaryFrameQuery(),
      }),
    // The session gets the index of the chosen button, which it can compare with `CONFIRM_BUTTON`.
    showDialog: async (options) => (await showDesktopDialog(options, window)).response,
    async chooseFolder(title, defaultPath) {
      const { canceled, filePaths } = await dialog.showOpenDialog(window, {
        title,
        defaultPath,
        properties: ['openDirectory', 'createDirectory', 'dontAddToRecent'],
      })
      // Cancelling gives undefined, which `browse` takes as leaving the editor alone.
      return canceled ? undefined : filePaths[0]
    },
    showInFolder: (path) => shell.showItemInFolder(path),
    openPath,
  }
}
