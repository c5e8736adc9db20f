/*
 * Opens a dialog as a local window and turns what its page answers into a button index. The state
 * reaches the page in its address at first and through page events after that; answers come back
 * as private addresses, checked against the buttons of the current state. An ordinary dialog
 * settles `run` with its first answer and closes. A kept-open one passes its answers to
 * `nextResponse` and settles `run` when it closes. Repaints and progress do nothing until `run` or
 * `show` has opened the window.
 */
import type { BrowserWindow, MessageBoxOptions, MessageBoxReturnValue } from 'electron'
import { DESKTOP_PRODUCT_NAME } from '../../base/identity.ts'
import {
  DESKTOP_DIALOG_PROGRESS_EVENT,
  DESKTOP_DIALOG_REPAINT_EVENT,
  type DesktopDialogProgress,
  type DesktopDialogState,
} from '../../contracts/desktop-dialog.ts'
import { WINDOW_BACKGROUND } from '../../contracts/window-materials.ts'
import { auxiliaryFrameQuery, auxiliaryWindowChromeOptions } from '../auxiliary-frame.ts'
import { createTitledLocalWindow, dispatchPageEvent, loadLocalPage, onPageAnswer } from '../local-window.ts'
import { encodePageState } from '../private-address.ts'
import {
  type DesktopDialogOptions,
  type DesktopDialogStatePatch,
  desktopDialogSize,
  initialDialogState,
  parseDesktopDialogResponse,
  repaintedDialogState,
} from './dialog-state.ts'
import { sizeAndReveal } from './size-and-reveal.ts'

export interface DesktopDialogResult {
  readonly response: number
}

export function showDesktopDialog(
  options: DesktopDialogOptions,
  parent?: BrowserWindow,
): Promise<DesktopDialogResult> {
  return new DesktopDialogWindow(options, parent).run()
}

/** The desktop dialog in the shape of the platform's message box. */
export async function showDesktopMessageBox(
  options: MessageBoxOptions,
  parent?: BrowserWindow,
): Promise<MessageBoxReturnValue> {
  const {
    type,
    title = DESKTOP_PRODUCT_NAME,
    message,
    detail,
    buttons = ['OK'],
    defaultId,
    cancelId,
  } = options
  const { response } = await showDesktopDialog(
    { type, title, message, detail, buttons, defaultId, cancelId },
    parent,
  )
  // The dialog has no checkbox, so the platform's result shape is filled with a constant.
  return Object.freeze({ response, checkboxChecked: false })
}

/** One dialog. The window owns the decision; its page only draws the state and names a button. */
export class DesktopDialogWindow {
  readonly #options: DesktopDialogOptions
  readonly #parent: BrowserWindow | undefined
  /**
   * Resolved when the page has loaded and again when `run` ends in any way, so `show` does not
   * hang on a dialog that failed.
   */
  readonly #ready = Promise.withResolvers<void>()
  /**
   * Holds answers only while no reader waits: `nextResponse` sets `#reader` only when this is
   * empty, and `#deliver` fills it only when there is no reader.
   */
  readonly #unread: number[] = []
  #reader: ((response: number) => void) | undefined
  #open: { readonly window: BrowserWindow; state: DesktopDialogState } | undefined

  constructor(options: DesktopDialogOptions, parent?: BrowserWindow) {
    this.#options = options
    this.#parent = parent
  }

  /** Resolves with the answer; for a kept-open dialog, when it closes. */
  run(): Promise<DesktopDialogResult> {
    // `#present` runs inside the promise's executor, so an error it throws, such as for too many
    // buttons, becomes a rejection of `run`.
    return new Promise<number>((resolve, reject) => this.#present(resolve, reject))
      .then((response) => Object.freeze({ response }))
      .finally(this.#ready.resolve)
  }

  /** Opens the dialog without waiting for a decision. Resolves once its page is there, or will never be. */
  show(): Promise<void> {
    // The caller gets only `#ready`, so without this catch a failed load would surface as an
    // unhandled rejection.
    this.run().catch(() => {})
    return this.#ready.promise
  }

  close(): void {
    // Destroying still emits `closed`, and that listener gives the cancel answer to whoever is
    // waiting.
    if (this.#open && !this.#open.window.isDestroyed()) this.#open.window.destroy()
  }

  /** The next answer of a kept-open dialog. One given while the caller was busy is not lost. */
  nextResponse(): Promise<number> {
    return new Promise((resolve) => {
      const unread = this.#unread.shift()
      // Compared with `undefined` because 0, the first button, is a real answer.
      if (unread === undefined) this.#reader = resolve
      else resolve(unread)
    })
  }

  updateState(patch: DesktopDialogStatePatch): void {
    if (!this.#open) return
    // Answers are checked against this state, so after a repaint from two buttons to one, an
    // answer of 1 is refused.
    this.#open.state = repaintedDialogState(this.#open.state, patch)
    dispatchPageEvent(this.#open.window, DESKTOP_DIALOG_REPAINT_EVENT, this.#open.state)
  }

  reportProgress(progress: DesktopDialogProgress): void {
    if (this.#open) dispatchPageEvent(this.#open.window, DESKTOP_DIALOG_PROGRESS_EVENT, progress)
  }

  #present(settle: (response: number) => void, fail: (cause: unknown) => void): void {
    const state = initialDialogState(this.#options)
    // A parent that is already gone counts as none: the dialog then opens on its own, not modal,
    // and by default with window controls.
    const parent = this.#parent?.isDestroyed() ? undefined : this.#parent
    const controls = this.#options.windowControls ?? !parent
    const window = createDialogWindow(state, this.#options.fixedHeight, controls, parent)
    const open = { window, state }
    this.#open = open

    onPageAnswer(window, (address) => {
      // Read from `open.state`, which repaints replace, and not from `state`, which stays as the
      // dialog opened.
      const response = parseDesktopDialogResponse(address, open.state.buttons.length)
      if (response === undefined) return
      if (this.#options.keepOpen) return this.#deliver(response)
      // Must come before closing, which settles with the cancel button. The first settlement
      // counts: with answer 0 and cancel 1, the later 1 is ignored.
      settle(response)
      this.close()
    })
    window.once('closed', () => {
      // The opening state's button is used, since a repaint to no buttons would turn the current
      // one into -1.
      this.#deliver(state.cancelId)
      settle(state.cancelId)
    })
    // Without its page a modal dialog has no way out, and goes on blocking its parent.
    window.webContents.once('render-process-gone', () => this.close())

    // Attached before the load begins, so that no early paint or size event is missed.
    const pageLoaded = sizeAndReveal(window, state.presentation)
    const query = { state: encodePageState(state), ...auxiliaryFrameQuery(process.platform, controls) }
    loadLocalPage(window, 'desktop-dialog', query).then(
      () => {
        this.#ready.resolve()
        pageLoaded()
      },
      (cause: unknown) => {
        // Rejects before closing, or `closed` would settle first with the cancel answer and hide
        // the cause.
        fail(cause)
        this.close()
      },
    )
  }

  #deliver(response: number): void {
    if (this.#reader) this.#reader(response)
    else this.#unread.push(response)
    this.#reader = undefined
  }
}

function createDialogWindow(
  { title, presentation }: DesktopDialogState,
  fixedHeight: number | undefined,
  controls: boolean,
  parent: BrowserWindow | undefined,
): BrowserWindow {
  // Spread before `height` below, so a fixed height overrides the presentation's own. Without one
  // the window starts at that height and then follows its page.
  const size = desktopDialogSize(presentation)
  return createTitledLocalWindow({
    partition: 'tovu-desktop-dialog',
    preferredSizeMode: fixedHeight === undefined,
    title,
    ...auxiliaryWindowChromeOptions(process.platform, controls),
    ...size,
    height: fixedHeight ?? size.height,
    useContentSize: true,
    resizable: controls,
    maximizable: false,
    fullscreenable: false,
    backgroundColor: WINDOW_BACKGROUND,
    ...(parent ? { parent, modal: true, skipTaskbar: true } : {}),
  })
}
