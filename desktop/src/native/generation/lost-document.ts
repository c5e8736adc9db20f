import type { WebContents } from 'electron'
import { Timer } from '../../base/timer.ts'
import { LOAD_ABORTED } from '../../local-windows/aborted-load.ts'
import { listen } from '../../local-windows/listen.ts'

const NETWORK_CHANGED = -21
/** Electron's number for a load that ended without a reason. */
const UNEXPLAINED = -2

const MAX_RELOADS = 8
const PAUSE_MS = 250

/** Whether a load ended in a way that says nothing about the Host or its page. */
export function isPassingFailure(code: unknown): boolean {
  return code === LOAD_ABORTED || code === NETWORK_CHANGED || code === UNEXPLAINED
}

/**
 * When the computer gets or loses an address, Chromium drops a document that it is waiting for, even from this
 * computer. Electron can be silent about it: the load just ends, with an error page or the last document in place.
 */
export function reloadLostDocument(page: WebContents, url: string): () => void {
  const { origin } = new URL(url)
  const timer = new Timer()
  let reloads = 0
  /** A load has begun, and has neither brought a document nor failed for a reason. */
  let isOpen = false
  const reload = () => {
    if (!page.isDestroyed()) page.loadURL(url).catch(() => {})
  }
  const stopListening = listen(page, {
    'did-start-loading': () => {
      timer.cancel()
      isOpen = true
    },
    'did-navigate': () => {
      isOpen = false
      reloads = 0
    },
    'did-fail-load': (_event, code, _description, _url, isMainFrame) => {
      if (isMainFrame && !isPassingFailure(code)) isOpen = false
    },
    'did-stop-loading': () => {
      const isLost = isOpen && !page.isCrashed() && page.mainFrame.origin !== origin
      if (isLost && reloads++ < MAX_RELOADS) timer.start(PAUSE_MS, reload)
    },
  })
  return () => {
    stopListening()
    timer.cancel()
  }
}
