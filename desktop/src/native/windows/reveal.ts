import { app, type BrowserWindow } from 'electron'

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
