import { app, type BrowserWindow } from 'electron'
import type { DesktopPlatform } from '../../contracts/presentation.ts'

/** What happened while the user was away: a flashing taskbar button on Windows, a badge count elsewhere. */
export class Attention {
  readonly #window: BrowserWindow
  readonly #platform: DesktopPlatform
  #count = 0

  constructor(window: BrowserWindow, platform: DesktopPlatform) {
    this.#window = window
    this.#platform = platform
  }

  raise(): void {
    this.#signal(this.#count + 1)
  }

  clear(): void {
    if (this.#count > 0) this.#signal(0)
  }

  #signal(count: number): void {
    this.#count = count
    if (this.#platform !== 'win32') app.setBadgeCount(count)
    else if (!this.#window.isDestroyed()) this.#window.flashFrame(count > 0)
  }
}
