import type { DesktopPlatform } from '../../contracts/presentation.ts'

export interface HideableWindow {
  hide(): void
  isDestroyed(): boolean
  isFullScreen(): boolean
  setFullScreen(on: boolean): void
}

/**
 * Hides the window in place of closing it. On macOS a hidden full-screen window leaves a black space behind,
 * so it leaves full screen first, which takes a while, and returns to it when shown again.
 */
export class WindowHider {
  readonly #window: HideableWindow
  readonly #platform: DesktopPlatform
  #phase: 'idle' | 'exiting-to-hide' | 'exiting-to-restore' | 'hidden-from-full-screen' = 'idle'

  constructor(window: HideableWindow, platform: DesktopPlatform) {
    this.#window = window
    this.#platform = platform
  }

  hide(): void {
    if (this.#exiting) {
      this.#phase = 'exiting-to-hide'
    } else if (this.#platform === 'darwin' && this.#window.isFullScreen()) {
      this.#phase = 'exiting-to-hide'
      this.#window.setFullScreen(false)
    } else {
      this.#window.hide()
    }
  }

  shown(): void {
    if (this.#exiting) this.#phase = 'exiting-to-restore'
    else if (this.#phase === 'hidden-from-full-screen') this.#restore()
  }

  leftFullScreen(): void {
    if (this.#window.isDestroyed()) return
    if (this.#phase === 'exiting-to-restore') {
      this.#restore()
    } else if (this.#phase === 'exiting-to-hide') {
      this.#phase = 'hidden-from-full-screen'
      this.#window.hide()
    }
  }

  get #exiting(): boolean {
    return this.#phase === 'exiting-to-hide' || this.#phase === 'exiting-to-restore'
  }

  #restore(): void {
    const fullScreen = this.#phase === 'hidden-from-full-screen' && this.#window.isFullScreen()
    this.#phase = 'idle'
    if (!fullScreen) this.#window.setFullScreen(true)
  }
}
