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
  #state: 'settled' | 'booting' | 'incomplete' | 'lost' = 'settled'

  constructor(page: WebContents, url: string) {
    const { origin } = new URL(url)
    const { webRequest } = page.session
    const replace = (load: () => void) => {
      this.#state = 'incomplete'
      this.#timer.start(SETTLING_MS, () => page.isDestroyed() || load())
    }
    webRequest.onErrorOccurred((request) => {
      if (request.error !== NETWORK_CHANGED_NAME || URL.parse(request.url)?.origin !== origin) return
      if (request.resourceType === 'mainFrame') this.#state = 'lost'
      // Somebody may be at work in a page that has booted.
      else if (this.#state === 'booting' || this.#state === 'incomplete') replace(() => page.reload())
    })
    this.#stopListening = [
      () => webRequest.onErrorOccurred(null),
      listen(page, {
        // Not the start of a navigation, which may leave the page where it is.
        'did-navigate': () => {
          this.#timer.cancel()
          this.#state = 'booting'
        },
        // The error page in place of a lost document would displace a load that began before it.
        'did-stop-loading': () => {
          if (this.#state === 'lost') replace(() => page.loadURL(url).catch(() => {}))
        },
      }),
    ]
  }

  /** Whether the page is about to be replaced, so that its boot report says nothing. */
  get isPageIncomplete(): boolean {
    return this.#state === 'incomplete' || this.#state === 'lost'
  }

  pageBooted(): void {
    this.#state = 'settled'
  }

  dispose(): void {
    this.#timer.cancel()
    for (const stop of this.#stopListening) stop()
  }
}
