// Follows what one tab loads, and lets its owner decide about each navigation and each request.
import type { Protocol } from '#devtools-protocol'
import { OPENING_URLS, type Target } from './browser.ts'
import type { Channel } from './connection.ts'
import type { Frame, FrameTree } from './frames.ts'
import { LoadError } from './load-error.ts'
import { announceHandshake } from './socket-relay.ts'

type ResourceType = Electron.OnBeforeSendHeadersListenerDetails['resourceType']
export type RequestHeaders = Record<string, string>

export interface OutgoingRequest {
  url: string
  method: string
  headers: RequestHeaders
  resourceType: ResourceType
  frame?: Frame
}

export interface FailedRequest extends Omit<OutgoingRequest, 'headers'> {
  error: string
}

export interface NavigationOwner {
  allowsNavigation(url: string, frame: Frame): boolean
  allowsRedirect(url: string, frame: Frame): boolean
  /** The page has objected, in `beforeunload`, to being left. */
  overrulesObjection(): boolean
  /** A navigation that was allowed has a scheme that only the system may know. */
  leftForSystem(url: string, frame: Frame): void
  /** No headers cancel the request. */
  headersFor(request: OutgoingRequest): Promise<RequestHeaders | undefined>
  requestFailed(request: FailedRequest): void
  loadStarted(): void
  /** The main frame has a new document, whose resources may still be on their way. */
  documentArrived(url: string): void
  loadStopped(): void
  loadFinished(): void
  loadFailed(error: LoadError, frame: Frame): void
}

/** About the second, Electron can be silent. */
const UNREPORTED = ['ERR_ABORTED', 'ERR_NETWORK_CHANGED']

const BROWSER_SCHEMES = /^(https?|file|about|blob|data|chrome[a-z-]*):/

const RESOURCE_TYPES: Record<string, ResourceType> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  Media: 'media',
  Ping: 'ping',
  XHR: 'xhr',
  Fetch: 'xhr',
  EventSource: 'xhr',
}

function resourceTypeOf(type: Protocol.Network.ResourceType, frame: Frame): ResourceType {
  if (type === 'Document') return frame.parent ? 'subFrame' : 'mainFrame'
  return RESOURCE_TYPES[type] ?? 'other'
}

/** Only the events are of use, so Chromium need keep no bodies. */
export const NETWORK_EVENTS_ONLY = { maxTotalBufferSize: 1, maxResourceBufferSize: 1, maxPostDataSize: 1 }

/** A document that a frame has asked for and not yet received. */
interface AwaitedDocument extends PromiseWithResolvers<void> {
  requestId: string
  url: string
}

export class Navigation {
  readonly #channel: Channel
  readonly #frames: FrameTree
  readonly #owner: NavigationOwner
  readonly #awaited = new Map<Frame, AwaitedDocument>()
  /** The page's requests that are under way, by their id. */
  readonly #requests = new Map<string, Omit<FailedRequest, 'error'>>()
  /** The application's own loads raise no navigation event. */
  #ownLoadExpected = false
  /** The application's loads that are under way. */
  readonly #ownLoads = new Set<{ url: string | undefined; abort(): void }>()
  /** Where the page itself has last set out for. Its request can come after a load of the application's has begun. */
  #requestedByPage: string | undefined
  #displacing = false
  #current: { loaderId: string; finished: boolean } | undefined
  #waiter: ({ loaderId: string; url: string } & PromiseWithResolvers<void>) | undefined

  constructor({ browser, channel, id }: Target, frames: FrameTree, owner: NavigationOwner) {
    this.#channel = channel
    this.#frames = frames
    this.#owner = owner
    frames.reset(id)

    channel.on('Fetch.requestPaused', (paused) => void this.#decide(paused))
    channel.on('Network.requestWillBeSent', ({ type = 'Other', frameId, requestId, request }) => {
      const frame = frames.get(frameId ?? id)
      const { url, method } = request
      this.#requests.set(requestId, { url, method, resourceType: resourceTypeOf(type, frame), frame })
      if (type !== 'Document' || !frameId) return
      this.#await(frame, requestId, request.url)
      // The first address of a frame, and a redirect, pass no observer in the page.
      if (!BROWSER_SCHEMES.test(request.url)) this.leaveForSystem(request.url, frame)
    })
    channel.on('Page.frameRequestedNavigation', ({ frameId, url }) => {
      if (frameId === id) this.#requestedByPage = url
    })
    channel.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      const accept = owner.overrulesObjection()
      if (!accept) this.#ownLoadExpected = false
      channel.tell('Page.handleJavaScriptDialog', { accept })
    })
    channel.on('Network.loadingFinished', ({ requestId }) => this.#requests.delete(requestId))
    channel.on('Network.loadingFailed', ({ requestId, errorText }) => this.#fail(requestId, errorText))
    channel.on('Page.frameNavigated', ({ frame }) => this.#commit(frame))
    channel.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      frames.get(frameId).url = url
    })
    channel.on('Runtime.executionContextCreated', ({ context: { auxData, origin } }) => {
      // Unlike the address, this knows about sandboxed frames and inherited origins.
      if (auxData?.isDefault && auxData.frameId) frames.setOrigin(auxData.frameId, origin)
    })
    channel.on('Page.frameDetached', ({ frameId }) => {
      this.#stopAwaiting(frames.get(frameId))
      frames.detach(frameId)
    })
    channel.on('Page.frameStartedLoading', ({ frameId }) => frameId === id && owner.loadStarted())
    channel.on('Page.loadEventFired', () => this.#finish())
    channel.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== id) return
      // A load also stops when the page's process ends, and only a living page answers.
      const stopped = this.#current
      if (stopped?.finished === false)
        channel.send('Runtime.evaluate', { expression: '' }).then(
          () => stopped === this.#current && this.#finish(),
          () => {},
        )
      owner.loadStopped()
    })

    this.#watchSockets(channel)
    channel.on('Target.attachedToTarget', ({ sessionId }) => {
      const worker = browser.connection.channel(sessionId)
      this.#watchSockets(worker)
      worker.tell('Network.enable', NETWORK_EVENTS_ONLY)
      worker.tell('Runtime.runIfWaitingForDebugger')
    })
  }

  load(url: string): Promise<void> {
    if (this.#displacing) return Promise.reject(new LoadError('ERR_FAILED', url))
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const load = { url: URL.parse(url)?.href, abort: () => reject(new LoadError('ERR_ABORTED', url)) }
    this.#ownLoads.add(load)
    this.#load(url).then(resolve, reject)
    return promise.finally(() => this.#ownLoads.delete(load))
  }

  /** A frame has set out for an address that Chromium cannot load. */
  leaveForSystem(url: string, frame: Frame): void {
    // Chromium never saw it begin, so it would carry on with the document that it is fetching.
    if (!frame.parent && this.#awaited.has(frame)) this.#channel.tell('Page.stopLoading')
    if (this.#allowsNavigation(url, frame)) this.#owner.leftForSystem(url, frame)
  }

  async #load(url: string): Promise<void> {
    if (!URL.canParse(url)) {
      const error = new LoadError('ERR_INVALID_URL', url)
      this.#owner.loadFailed(error, this.#frames.main)
      throw error
    }
    this.#ownLoadExpected = true
    const { loaderId, errorText } = await this.#channel.send('Page.navigate', { url }).catch(() => {
      throw new LoadError('ERR_FAILED', url)
    })
    if (errorText) {
      if (loaderId) this.#fail(loaderId, errorText)
      throw new LoadError(errorText, url)
    }
    // Without a loader, only the fragment changed.
    if (!loaderId) this.#ownLoadExpected = false
    if (!loaderId || (this.#current?.loaderId === loaderId && this.#current.finished)) return
    this.#interrupt('ERR_ABORTED')
    this.#waiter = { loaderId, url, ...Promise.withResolvers() }
    return this.#waiter.promise
  }

  reload(options: Protocol.Page.reloadParameters): void {
    this.#ownLoadExpected = true
    this.#requestedByPage = undefined
    this.#channel.tell('Page.reload', options)
  }

  /** The page's process or its tab is gone. */
  abandon(): void {
    this.#current = undefined
    this.#interrupt('ERR_FAILED')
    this.#requests.clear()
    for (const frame of this.#awaited.keys()) this.#stopAwaiting(frame)
  }

  #interrupt(code: string): void {
    this.#waiter?.reject(new LoadError(code, this.#waiter.url))
    this.#waiter = undefined
  }

  #await(frame: Frame, requestId: string, url: string): void {
    this.#awaited.set(frame, { ...(this.#awaited.get(frame) ?? Promise.withResolvers()), requestId, url })
  }

  #stopAwaiting(frame: Frame): void {
    this.#awaited.get(frame)?.resolve()
    this.#awaited.delete(frame)
  }

  #fail(requestId: string, errorText: string): void {
    const request = this.#requests.get(requestId)
    this.#requests.delete(requestId)
    if (request) this.#owner.requestFailed({ ...request, error: errorText })
    for (const [frame, document] of this.#awaited) {
      if (document.requestId !== requestId) continue
      this.#stopAwaiting(frame)
      const error = new LoadError(errorText, document.url)
      if (!UNREPORTED.includes(error.code)) this.#owner.loadFailed(error, frame)
    }
  }

  #commit(committed: Protocol.Page.Frame): void {
    const { url, urlFragment, loaderId, unreachableUrl } = committed
    if (OPENING_URLS.includes(`${url}${urlFragment}`)) return
    const frame = this.#frames.commit(committed)
    if (this.#awaited.get(frame)?.requestId === loaderId) this.#stopAwaiting(frame)
    if (frame.parent) return
    if (!/^(https?|file|chrome-error):/.test(url)) this.#ownLoadExpected = false
    if (this.#waiter?.loaderId !== loaderId) this.#interrupt('ERR_ABORTED')
    // Chromium's own error page is not a finished load.
    this.#current = unreachableUrl ? undefined : { loaderId, finished: false }
    if (!unreachableUrl) this.#owner.documentArrived(url)
  }

  #finish(): void {
    const current = this.#current
    if (!current || current.finished) return
    current.finished = true
    if (this.#waiter?.loaderId === current.loaderId) this.#waiter.resolve()
    this.#owner.loadFinished()
  }

  async #decide(paused: Protocol.Fetch.requestPausedPayload): Promise<void> {
    const { requestId, request, resourceType, frameId } = paused
    const frame = this.#frames.get(frameId)
    if (resourceType === 'Document') {
      // Aborted, unlike any other failure, leaves the present document in place.
      if (!this.#allows(paused, frame))
        return this.#channel.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    } else {
      // A new document's first requests can overtake the news that its frame has a new origin. A page that stays
      // on its origin must not wait: a synchronous request of the old document would keep the new one out.
      const awaited = this.#awaited.get(frame)
      if (frame.parent || URL.parse(awaited?.url ?? '')?.origin !== frame.origin) await awaited?.promise
    }

    const { url, method } = request
    const headers = await this.#owner.headersFor({
      url,
      method,
      headers: request.headers,
      resourceType: resourceTypeOf(resourceType, frame),
      frame,
    })
    if (!headers)
      return this.#channel.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
    const changed = Object.entries(headers).map(([name, value]) => ({ name, value }))
    this.#channel.tell('Fetch.continueRequest', {
      requestId,
      headers: headers === request.headers ? undefined : changed,
    })
  }

  #allows({ request, redirectedRequestId }: Protocol.Fetch.requestPausedPayload, frame: Frame): boolean {
    const url = request.url + (request.urlFragment ?? '')
    if (redirectedRequestId) return this.#owner.allowsRedirect(url, frame)
    // The request of a load that was given up can come after the next load has begun.
    const isOwn =
      (this.#ownLoadExpected && url !== this.#requestedByPage) ||
      [...this.#ownLoads].some((load) => load.url === url)
    if (frame.parent || !isOwn) return this.#allowsNavigation(url, frame)
    this.#ownLoadExpected = false
    return true
  }

  #allowsNavigation(url: string, frame: Frame): boolean {
    if (!frame.parent && this.#ownLoads.size > 0) this.#displaceOwnLoads()
    return this.#owner.allowsNavigation(url, frame)
  }

  /** Whoever hears of it is still inside the navigation's event, where no load can begin. */
  #displaceOwnLoads(): void {
    this.#displacing = true
    setImmediate(() => {
      this.#displacing = false
    })
    for (const load of this.#ownLoads) load.abort()
  }

  #watchSockets(channel: Channel): void {
    const urls = new Map<string, string>()
    channel.on('Network.webSocketCreated', ({ requestId, url }) => urls.set(requestId, url))
    channel.on('Network.webSocketClosed', ({ requestId }) => urls.delete(requestId))
    channel.on('Network.webSocketWillSendHandshakeRequest', ({ requestId, request }) => {
      const url = urls.get(requestId)
      const key = request.headers['Sec-WebSocket-Key']
      if (!url?.startsWith('ws:') || !key) return
      const frame = this.#frames.withOrigin(request.headers.Origin)
      announceHandshake(key, {
        url,
        headersFor: (headers) =>
          this.#owner.headersFor({ url, method: 'GET', headers, resourceType: 'webSocket', frame }),
      })
    })
  }
}
