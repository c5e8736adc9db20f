import { type Browser, browserAt, newestBrowser } from './browser.ts'

/** Where a partition's cookies and storage live. A browser's own profile has no id. */
export interface BrowserContext {
  browser: Browser
  id: string | undefined
}

/** A persistent partition is a profile. One in memory is a context in whichever Chromium runs already. */
export class Partition {
  readonly persistent: boolean
  readonly #folder: string
  #context: Promise<BrowserContext> | undefined

  constructor(folder: string, persistent: boolean) {
    this.persistent = persistent
    this.#folder = folder
    // Chromium starts while the application does whatever comes before its first page.
    if (persistent) void this.context()
  }

  context(): Promise<BrowserContext> {
    if (!this.#context) {
      const forget = () => {
        this.#context = undefined
      }
      this.#context = this.#open()
      this.#context.then(({ browser }) => browser.connection.root.ended.then(forget), forget)
    }
    return this.#context
  }

  async #open(): Promise<BrowserContext> {
    if (this.persistent) return { browser: await browserAt(this.#folder), id: undefined }
    const browser = await (newestBrowser() ?? browserAt(this.#folder))
    const { browserContextId } = await browser.connection.root.send('Target.createBrowserContext')
    return { browser, id: browserContextId }
  }
}
