/*
 * Shows a small window with a name form and passes the typed name to the owner's `onSubmit`. The
 * page answers through addresses that are parsed into actions, and a refusal goes back to it as a
 * page event. An opening moves from editing to submitting, then to accepted, or back to editing
 * when the owner refuses. `#opening` names the current one, and callbacks compare their own
 * opening with it, so a late event from an earlier window cannot clear or close a later one.
 */
import type { BrowserWindow } from 'electron'
import type { DesktopLocale } from '../../contracts/locale.ts'
import {
  desktopProfileCreateCopy,
  PROFILE_CREATE_ERROR_EVENT,
  type ProfileCreateAction,
} from '../../contracts/profile-pages.ts'
import type { DesktopProfileCreateRequest } from '../../contracts/runtime.ts'
import { once } from '../../contracts/single-run.ts'
import { auxiliaryFrameQuery, auxiliaryWindowChromeOptions } from '../../local-windows/auxiliary-frame.ts'
import {
  createTitledLocalWindow,
  dispatchPageEvent,
  loadLocalPage,
  onceReadyToShow,
  onPageAnswer,
} from '../../local-windows/local-window.ts'
import { revealApplication } from '../../local-windows/reveal.ts'
import { parseProfileCreateAction } from './addresses.ts'

export interface ProfileCreateWindowOptions extends DesktopProfileCreateRequest {
  readonly locale: DesktopLocale
}

/** It ends in an accepted name or in one cancel. */
interface Opening {
  readonly window: BrowserWindow
  readonly notifyCancel: () => void
  phase: 'editing' | 'submitting' | 'accepted'
}

/** Asks for the name of a new profile. What the name then means is up to the owner. */
export class ProfileCreateWindow {
  readonly #options: ProfileCreateWindowOptions
  #opening: Opening | undefined

  constructor(options: ProfileCreateWindowOptions) {
    this.#options = options
  }

  get isOpen(): boolean {
    return this.#opening !== undefined
  }

  /** Brings the window forward when it is already open. */
  open(): void {
    if (this.#opening) revealApplication(this.#opening.window)
    else this.#begin()
  }

  close(): void {
    this.#close(this.#opening)
  }

  #begin(): void {
    const { locale } = this.#options
    const window = createTitledLocalWindow({
      partition: 'tovu-profile-create',
      title: desktopProfileCreateCopy(locale).title,
      ...auxiliaryWindowChromeOptions(),
      width: 480,
      height: 360,
      minWidth: 420,
      minHeight: 330,
      resizable: false,
    })
    // The cancel button notifies and then closes the window, whose `closed` event notifies again;
    // `once` lets just the first through.
    const opening: Opening = {
      window,
      notifyCancel: once(() => this.#options.onCancel?.()),
      phase: 'editing',
    }
    this.#opening = opening

    onPageAnswer(window, (address) => {
      const action = parseProfileCreateAction(address)
      // Answers are dropped during a submit, so pressing Enter twice does not submit twice.
      if (action && this.#opening === opening && opening.phase === 'editing') this.#handle(opening, action)
    })
    onceReadyToShow(window, () => {
      if (this.#opening === opening) revealApplication(window)
    })
    window.once('closed', () => {
      if (this.#opening === opening) this.#opening = undefined
      // Closing the window during a submit also reports a cancel, although `onSubmit` runs on.
      if (opening.phase !== 'accepted') opening.notifyCancel()
    })
    // A page that fails to load closes its window, and the owner hears of it as a cancel.
    loadLocalPage(window, 'profile-create', { locale, ...auxiliaryFrameQuery() }).catch(() =>
      this.#close(opening),
    )
  }

  #handle(opening: Opening, answer: ProfileCreateAction): void {
    if (answer.action === 'cancel') {
      opening.notifyCancel()
      // The page's name is trimmed, so ` my work ` is submitted as `my work` and a blank one is
      // ignored.
      this.#close(opening)
    } else if (answer.name.trim()) void this.#submit(opening, answer.name.trim())
  }

  async #submit(opening: Opening, name: string): Promise<void> {
    opening.phase = 'submitting'
    try {
      await this.#options.onSubmit(name)
      // Set before closing, or the `closed` handler would report a cancel for an accepted name.
      opening.phase = 'accepted'
      this.#close(opening)
    } catch {
      // Editing again lets the user retry in the same window. The page gets a fixed text, without
      // the owner's error.
      opening.phase = 'editing'
      const { failed } = desktopProfileCreateCopy(this.#options.locale)
      dispatchPageEvent(opening.window, PROFILE_CREATE_ERROR_EVENT, failed, true)
    }
  }

  /** A submit may outlast its window, and must not then close a later one. */
  #close(opening: Opening | undefined): void {
    if (!opening || opening !== this.#opening) return
    // Cleared before the window closes, so `isOpen` is false at once and `open` can start anew.
    this.#opening = undefined
    if (!opening.window.isDestroyed()) opening.window.close()
  }
}
