import { app, type BrowserWindow } from 'electron'
import { listen } from './listen.ts'

/** macOS also announces activation while the window is in front; revealing then would steal the focus. */
export function applicationNeedsReveal(window: BrowserWindow, platform: string = process.platform): boolean {
  return window.isMinimized() || !window.isVisible() || (platform === 'darwin' && app.isHidden())
}

export function revealApplication(window: BrowserWindow, platform: string = process.platform): void {
  if (platform === 'darwin' && app.isHidden()) app.show()
  if (window.isMinimized()) window.restore()
  window.show()
  window.focus()
}

/** Calls `show` when the user activates the application while this window is out of sight. */
export function showOnActivation(
  window: BrowserWindow,
  show: () => void,
  platform: string = process.platform,
): () => void {
  const activate = () => {
    if (!window.isDestroyed() && applicationNeedsReveal(window, platform)) show()
  }
  return listen(app, platform === 'darwin' ? { activate, 'did-become-active': activate } : { activate })
}
