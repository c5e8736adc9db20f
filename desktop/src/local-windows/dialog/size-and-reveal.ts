import type { BrowserWindow } from 'electron'
import type { DesktopDialogPresentation } from '../../contracts/desktop-dialog.ts'
import { onceReadyToShow } from '../local-window.ts'
import { revealApplication } from '../reveal.ts'
import { desktopDialogPreferredHeight, desktopDialogSize } from './dialog-state.ts'

/** How long a painted page may keep the user waiting for its size. */
const REVEAL_FALLBACK_MS = 250

/** The open dialogs that the user has seen, the last one on top. */
const revealed = new Set<BrowserWindow>()

export function revealOpenDialogs(): void {
  for (const window of revealed) revealApplication(window)
}

/**
 * Keeps the window as high as its page, and reveals it once it is painted at that height, so that it does
 * not jump. The window's events come in any order. Call the result when the page has loaded.
 */
export function sizeAndReveal(window: BrowserWindow, presentation: DesktopDialogPresentation): () => void {
  let loaded = false
  let painted = false
  let target: number | undefined
  let applied: number | undefined
  let fallback: NodeJS.Timeout | undefined

  function reveal(): void {
    clearTimeout(fallback)
    if (revealed.has(window) || window.isDestroyed()) return
    revealed.add(window)
    revealApplication(window)
  }

  function advance(): void {
    if (!loaded || window.isDestroyed()) return
    if (target !== undefined && target !== applied) {
      // Never through the outer bounds: a macOS sheet reports them late, which would restore the old height.
      window.setContentSize(desktopDialogSize(presentation).width, target, false)
      applied = target
    }
    if (!painted) return
    if (target === undefined) fallback ??= setTimeout(reveal, REVEAL_FALLBACK_MS)
    else reveal()
  }

  window.webContents.on('preferred-size-changed', (_event, { height }) => {
    if (!Number.isSafeInteger(height) || height <= 0) return
    target = desktopDialogPreferredHeight(height, process.platform, presentation)
    advance()
  })
  onceReadyToShow(window, () => {
    painted = true
    advance()
  })
  window.once('closed', () => {
    clearTimeout(fallback)
    revealed.delete(window)
  })
  return () => {
    loaded = true
    advance()
  }
}
