import type { LogError } from '../../base/error-log.ts'
import { Timer } from '../../base/timer.ts'
import { errorMessage } from '../../contracts/errors.ts'
import {
  fitMainWindowBounds,
  type MainWindowBounds,
  type MainWindowStateStore,
  sameMainWindowBounds,
} from '../main-window/main-window-state.ts'

export const WINDOW_STATE_WRITE_DELAY_MS = 250

/** The window stands still while its file is refused, and a later save makes up for one that is skipped. */
const PATIENCE_IN_USE_MS = 200

interface MeasurableWindow {
  isDestroyed(): boolean
  getNormalBounds(): MainWindowBounds
}

/** Brings the window back where the user left it. Its failures are logged, and never cost the window. */
export class BoundsKeeper {
  readonly #store: MainWindowStateStore
  readonly #logError: LogError
  readonly #pendingSave = new Timer()
  #saved: MainWindowBounds | undefined

  constructor(store: MainWindowStateStore, logError: LogError) {
    this.#store = store
    this.#logError = logError
  }

  restore(
    minimum: Pick<MainWindowBounds, 'width' | 'height'>,
    workAreaOf: (bounds: MainWindowBounds) => MainWindowBounds,
  ): MainWindowBounds | undefined {
    try {
      this.#saved = this.#store.read()
      return this.#saved && fitMainWindowBounds(this.#saved, workAreaOf(this.#saved), minimum)
    } catch (cause) {
      this.#logError(`failed to restore main-window state: ${errorMessage(cause)}`)
      return undefined
    }
  }

  /** A drag is a stream of moves; only where it ends is written. */
  saveSoon(window: MeasurableWindow): void {
    this.#pendingSave.start(WINDOW_STATE_WRITE_DELAY_MS, () => this.save(window))
  }

  save(window: MeasurableWindow): void {
    this.#write(window, PATIENCE_IN_USE_MS)
  }

  /** As the window goes, when there is no later save. */
  saveLast(window: MeasurableWindow): void {
    this.#write(window)
  }

  #write(window: MeasurableWindow, patienceMs?: number): void {
    this.#pendingSave.cancel()
    if (window.isDestroyed()) return
    const bounds = window.getNormalBounds()
    if (this.#saved && sameMainWindowBounds(bounds, this.#saved)) return
    try {
      this.#store.write(bounds, patienceMs)
      this.#saved = bounds
    } catch (cause) {
      this.#logError(`failed to save main-window state: ${errorMessage(cause)}`)
    }
  }
}
