/*
 * Runs a window that lists the profiles and ends in `restart` or `cancel`. `run` opens it and
 * waits on one promise, which an answer from the page, the closing of the window, a dead renderer
 * or a failed load can settle; the first one counts. Switching and creating go to the lent profile
 * actions, one at a time under `#busy`, and the page is then loaded again with the new state. That
 * promise settles once, so an instance serves a single `run`.
 */
import type { BrowserWindow } from 'electron'
import type { DesktopLocale } from '../../contracts/locale.ts'
import type {
  DesktopProfileSelectionAction,
  DesktopProfileSelectionState,
} from '../../contracts/profile-pages.ts'
import type { DesktopStartupRecoveryProfile, RecoveryNotice } from '../../contracts/recovery.ts'
import { type DesktopRecoveryCopy, desktopRecoveryCopy } from '../../contracts/recovery-texts.ts'
import { auxiliaryFrameQuery, auxiliaryWindowChromeOptions } from '../../local-windows/auxiliary-frame.ts'
import {
  createTitledLocalWindow,
  loadLocalPage,
  onceReadyToShow,
  onPageAnswer,
} from '../../local-windows/local-window.ts'
import { encodePageState } from '../../local-windows/private-address.ts'
import { RedrawnPage } from '../../local-windows/redrawn-page.ts'
import { revealApplication } from '../../local-windows/reveal.ts'
import { parseDesktopProfileSelectionAction } from './addresses.ts'

/** What the launcher lends to this window, and to the Recovery Assistant. */
export interface DesktopStartupRecoveryProfileActions {
  /** Issued once per start. The page echoes it, and `switchProfile` is the one to check it. */
  readonly token: string
  /**
   * Read afresh for each page load, and before and after creating, so it has to reflect a
   * selection as soon as it is stored.
   */
  list(): readonly DesktopStartupRecoveryProfile[]
  /** Stores the selection for the next start, or fails without changing it. */
  switchProfile(name: string, token: string): void | Promise<void>
  /** Completes when the create window was submitted or cancelled. */
  openCreator(): Promise<void>
}

export interface DesktopProfileSelectionWindowOptions {
  readonly locale: DesktopLocale
  readonly profileActions: DesktopStartupRecoveryProfileActions
}

export type DesktopProfileSelectionResult = 'restart' | 'cancel'

/** Lets the user choose or create another profile before any Host has started. */
export class DesktopProfileSelectionWindow {
  readonly #options: DesktopProfileSelectionWindowOptions
  readonly #copy: DesktopRecoveryCopy
  readonly #result = Promise.withResolvers<DesktopProfileSelectionResult>()
  /**
   * The arrows look at `#window` when they are called, so they see the window that `run` sets
   * later.
   */
  readonly #page = new RedrawnPage({
    isOpen: () => this.#window !== undefined,
    load: (notice) => this.#load(notice),
  })
  #window: BrowserWindow | undefined
  #busy = false
  /**
   * Stays true once a selection was stored, so a later refused switch does not take the restart
   * away.
   */
  #restartReady = false

  constructor(options: DesktopProfileSelectionWindowOptions) {
    this.#options = options
    this.#copy = desktopRecoveryCopy(options.locale)
  }

  /** Fails when the page cannot be shown: without a frame, its links are the window's only way out. */
  async run(): Promise<DesktopProfileSelectionResult> {
    const window = createTitledLocalWindow({
      partition: 'tovu-profile-selector',
      title: this.#copy.tabs.profiles,
      ...auxiliaryWindowChromeOptions(process.platform, false),
      useContentSize: true,
      width: 640,
      height: 540,
      minWidth: 520,
      minHeight: 420,
      resizable: true,
      fullscreenable: false,
    })
    // Has to be set before the first render, because `#load` does nothing without a window.
    this.#window = window
    onPageAnswer(window, (address) => {
      const action = parseDesktopProfileSelectionAction(address)
      // Answers that arrive during an action are dropped. What `#handle` rejects with, such as a
      // failed redraw, ends `run` with that error.
      if (action && !this.#busy) this.#handle(action).catch(this.#result.reject)
    })
    onceReadyToShow(window, () => this.show())
    const cancel = () => this.#result.resolve('cancel')
    // Also fires when the window is destroyed below, but by then the result is settled and a
    // second resolve has no effect.
    window.once('closed', cancel)
    window.webContents.once('render-process-gone', cancel)
    this.#page.render().catch(this.#result.reject)
    try {
      return await this.#result.promise
    } finally {
      // Cleared before the window is destroyed, so a redraw still under way finds no window to
      // load into.
      this.#window = undefined
      if (!window.isDestroyed()) window.destroy()
    }
  }

  show(): void {
    if (this.#window) revealApplication(this.#window)
  }

  async #handle(answer: DesktopProfileSelectionAction): Promise<void> {
    // Only settles the result; closing the window is left to the `finally` in `run`.
    if (answer.action === 'cancel' || answer.action === 'restart') return this.#result.resolve(answer.action)
    this.#busy = true
    this.#page.notice = undefined
    // Draws the page as busy and without the old notice before the action starts. The window may
    // be gone afterwards, and then the action is not begun.
    await this.#page.render()
    if (!this.#window) return
    const { profileSelectedSuccess, tabs, actionFailed } = this.#copy
    try {
      const selected = await (answer.action === 'switch' ? this.#switchTo(answer.name) : this.#create())
      // A cancelled creator gives undefined, which leaves the page without a notice and
      // `#restartReady` as it was.
      if (selected) {
        this.#restartReady = true
        this.#page.notice = { tone: 'success', title: selected, body: profileSelectedSuccess }
      }
    } catch {
      // A failed action is shown on the page and the window stays usable. Redraws lie outside this
      // `try`, so their failures end the window.
      this.#page.notice = { tone: 'error', title: tabs.profiles, body: actionFailed }
    }
    // Reset before the last redraw, or the page would be drawn as busy and stay so.
    this.#busy = false
    await this.#page.render()
  }

  async #switchTo(name: string): Promise<string> {
    const { profileActions } = this.#options
    await profileActions.switchProfile(name, profileActions.token)
    return name
  }

  /** The new profile's name, or nothing when the creator was cancelled. */
  async #create(): Promise<string | undefined> {
    const { profileActions } = this.#options
    // `openCreator` returns no name, so the current profile is compared before and after:
    // `desktop` then `fresh` gives `fresh`, and no change gives undefined.
    const selected = () => profileActions.list().find((profile) => profile.current)?.name
    const before = selected()
    await profileActions.openCreator()
    const after = selected()
    return after === before ? undefined : after
  }

  async #load(notice: RecoveryNotice | undefined): Promise<void> {
    if (!this.#window) return
    const { locale, profileActions } = this.#options
    // `list` can throw here, which rejects the redraw and ends `run`.
    const state: DesktopProfileSelectionState = {
      locale,
      profiles: profileActions.list(),
      busy: this.#busy,
      restartReady: this.#restartReady,
      notice,
    }
    await loadLocalPage(this.#window, 'profile-selector', {
      state: encodePageState(state),
      locale,
      ...auxiliaryFrameQuery(process.platform, false),
    })
  }
}
