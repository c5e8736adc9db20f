import type { WebContents } from 'electron'
import { Timer } from '../../base/timer.ts'
import { listen } from '../../local-windows/listen.ts'

/** Chromium's number for a request that was waiting for a connection when the network changed, and its name. */
export const NETWORK_CHANGED = -21
export const NETWORK_CHANGED_NAME = 'net::ERR_NETWORK_CHANGED'

/** How long a network must keep still before what it took away is asked for again. */
export const SETTLING_MS = 250

/**
 * When the computer gets or loses an address, Chromium drops the requests that wait for a connection, even those to
 * this computer. A page that lacks its document, or anything for its boot, is loaded again.
 */
export class NetworkChanges {
  readonly #timer = new Timer()
  readonly #stopListening: (() => void)[]
  #isBooting = false
  #isPageIncomplete = false

  constructor(page: WebContents, url: string) {
    const { origin } = new URL(url)
    const { webRequest } = page.session
    const reload = () => {
      if (page.isDestroyed()) return
      // A lost document leaves an error page behind, or whatever was there before.
      if (page.mainFrame.origin === origin) page.reload()
      else page.loadURL(url).catch(() => {})
    }
    webRequest.onErrorOccurred((request) => {
      if (request.error !== NETWORK_CHANGED_NAME || URL.parse(request.url)?.origin !== origin) return
      // Somebody may be at work in a page that has booted.
      if (!this.#isBooting && request.resourceType !== 'mainFrame') return
      this.#isPageIncomplete = true
      this.#timer.start(SETTLING_MS, reload)
    })
    this.#stopListening = [
      () => webRequest.onErrorOccurred(null),
      // Not the start of a navigation, which may leave the page where it is.
      listen(page, { 'did-navigate': () => this.#pageArrived() }),
    ]
  }

  /** Whether the page is about to be replaced, so that its boot report says nothing. */
  get isPageIncomplete(): boolean {
    return this.#isPageIncomplete
  }

  pageBooted(): void {
    this.#isBooting = false
  }

  dispose(): void {
    this.#timer.cancel()
    for (const stop of this.#stopListening) stop()
  }

  #pageArrived(): void {
    this.#timer.cancel()
    this.#isPageIncomplete = false
    this.#isBooting = true
  }
}
