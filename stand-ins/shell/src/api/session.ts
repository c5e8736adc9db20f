/*
 * Ties each partition name to one `Session`, which joins a Chromium partition to the listeners
 * that the application has set. The session's own `fetch` passes its requests through
 * `headersFor`, and code that holds a session can also call `headersFor`, `requestFailed` and
 * `grants` to consult those listeners. `net` goes through Node without a session, so it has
 * neither a partition's cookies nor its hooks. Both entry points first assert that the application
 * is ready.
 */
import { join } from 'node:path'
import { fetchWithCookies } from '../chromium/cookies.ts'
import type { FailedRequest, OutgoingRequest, RequestHeaders } from '../chromium/navigation.ts'
import { Partition } from '../chromium/partition.ts'
import { unsupported } from '../unsupported.ts'
import { app } from './app.ts'
import { ClientRequest } from './client-request.ts'
import { complete, completeClass, type Subset } from './surface.ts'
import type { WebContents } from './web-contents.ts'

type Details = Omit<Electron.OnBeforeSendHeadersListenerDetails, 'webContents' | 'frame'>
type HeaderListener = (details: Details, callback: (response: Electron.BeforeSendResponse) => void) => void
type ErrorListener = (
  details: Omit<Electron.OnErrorOccurredListenerDetails, 'webContents' | 'frame' | 'referrer' | 'fromCache'>,
) => void
type PermissionHandler = (
  webContents: WebContents,
  permission: string,
  callback: (granted: boolean) => void,
  details: Electron.OpenExternalPermissionRequest,
) => void
type Filter = Pick<Electron.WebRequestFilter, 'urls'>

const PERSISTENT = 'persist:'
const sessions = new Map<string, Session>()
/**
 * Counted across all sessions, so an id is never used twice in one process.
 */
let lastRequestId = 0

export class Session implements Subset<Electron.Session, 'webRequest' | 'setPermissionRequestHandler'> {
  readonly partition: Partition
  /**
   * One slot for each kind of listener: a new one replaces the old, and `null` clears it.
   */
  #onHeaders: HeaderListener | null = null
  #onError: ErrorListener | null = null
  #onPermission: PermissionHandler | null = null

  readonly webRequest = complete('webRequest', {
    onBeforeSendHeaders: (first: Filter | HeaderListener | null, second: HeaderListener | null = null) => {
      // Accepts a filter with a listener, a listener alone, or `null`. The test for truth comes
      // first because `typeof null` is also `'object'`, and `null` must end up as the listener.
      const [urls, listener] = first && typeof first === 'object' ? [first.urls, second] : [[], first]
      // A narrower pattern is refused, because the listener would otherwise be asked about
      // requests it had excluded.
      if (urls.some((pattern) => pattern !== '<all_urls>')) throw unsupported('webRequest URL patterns')
      this.#onHeaders = listener
    },
    onErrorOccurred: (listener: ErrorListener | null) => {
      this.#onError = listener
    },
  } satisfies Partial<Record<keyof Electron.WebRequest, unknown>>)

  constructor(name: string) {
    // The empty name is the default session, which persists like the `persist:` ones.
    // `persist:one` is kept in `partition-one`, and encoding turns `persist:a/b` into
    // `partition-a%2Fb`, which stays a single folder.
    const persistent = name === '' || name.startsWith(PERSISTENT)
    const folder =
      name && persistent ? `partition-${encodeURIComponent(name.slice(PERSISTENT.length))}` : 'default'
    this.partition = new Partition(join(app.getPath('sessionData'), 'Chromium', folder), persistent)
  }

  isPersistent(): boolean {
    return this.partition.persistent
  }

  async fetch(input: string | Request, init?: RequestInit): Promise<Response> {
    const context = await this.partition.context()
    // No page is passed to the hook here, so its details lack `webContentsId`.
    return handOver(
      await fetchWithCookies(context, new Request(input, init), (request) => this.headersFor(request)),
    )
  }

  setPermissionRequestHandler(handler: PermissionHandler | null): void {
    this.#onPermission = handler
  }

  /** Not Electron's: asks the permission handler. Without one, everything is granted. */
  async grants(
    webContents: WebContents,
    permission: string,
    details: Electron.OpenExternalPermissionRequest,
  ): Promise<boolean> {
    const handler = this.#onPermission
    // Waits for the handler's callback, however long that takes. A handler that never calls back
    // leaves the question open.
    return !handler || new Promise((resolve) => handler(webContents, permission, resolve, details))
  }

  /** Not Electron's: tells whoever listens for failed requests. */
  requestFailed(request: FailedRequest, webContents: { id: number }): void {
    this.#onError?.({ ...identify(webContents), ...request })
  }

  /** Not Electron's: asks the header hook. No headers means that it cancelled the request. */
  async headersFor(
    request: OutgoingRequest,
    webContents?: { id: number },
  ): Promise<RequestHeaders | undefined> {
    const listener = this.#onHeaders
    if (!listener) return request.headers
    const { headers, ...rest } = request
    const details = {
      ...identify(webContents),
      ...rest,
      referrer: headers.Referer ?? '',
      requestHeaders: { ...headers },
    }
    // The listener gets a copy of the headers, and only what it hands to the callback counts. If
    // it changes the copy but calls back without `requestHeaders`, the original headers are sent.
    const response = await new Promise<Electron.BeforeSendResponse>((resolve) => listener(details, resolve))
    if (response.cancel) return undefined
    const chosen = Object.entries(response.requestHeaders ?? headers)
    // A listener may give a list for one header: `['a', 'b']` is sent as `a, b`.
    return Object.fromEntries(chosen.map(([name, value]) => [name, [value].flat().join(', ')]))
  }
}

completeClass(Session)

/** What every listener of a session's requests is told. */
function identify(webContents?: { id: number }) {
  // Without a page, both keys are left out and not set to `undefined`.
  return {
    ...(webContents && { webContents, webContentsId: webContents.id }),
    id: ++lastRequestId,
    timestamp: Date.now(),
  }
}

/**
 * Electron reads a response's headers as UTF-8, and copies them in an event listener into a `Headers`, which takes
 * only Latin-1. So any other character is an uncaught exception, and the promise never settles.
 */
function handOver(response: Response): Promise<Response> {
  return new Promise((resolve) =>
    process.nextTick(() => {
      // The copy is thrown away, and is made only for the exception it may raise. Node gives
      // header bytes as Latin-1 text, so they are turned back into bytes and read as UTF-8. The
      // bytes C3 A9 become `é`, which `append` takes, but E2 82 AC become `€`, which it refuses.
      // Thrown inside `nextTick`, the exception escapes the promise, and `resolve` is never
      // reached.
      const copy = new Headers()
      for (const [name, value] of response.headers) copy.append(name, Buffer.from(value, 'latin1').toString())
      resolve(response)
    }),
  )
}

function fromPartition(name: string): Session {
  // Comes before the lookup, so that no session is created too early.
  app.assertReady('session')
  const found = sessions.get(name) ?? new Session(name)
  sessions.set(name, found)
  return found
}

export const session = complete('session', {
  fromPartition,
  // A getter, because a plain property would call `fromPartition` while this module loads, before
  // the application can be ready.
  get defaultSession() {
    return fromPartition('')
  },
} satisfies Partial<Record<keyof typeof Electron.Session, unknown>>)

export const net = complete('net', {
  async fetch(input, init) {
    app.assertReady('net')
    // Node would hand the redirect over, and hide that Electron does not.
    if (init?.redirect === 'manual') throw unsupported("net.fetch with redirect: 'manual'")
    return handOver(await fetch(input, init))
  },
  request(options: Electron.ClientRequestConstructorOptions) {
    app.assertReady('net')
    return new ClientRequest(options)
  },
} satisfies Subset<Electron.Net, 'request'> & { request: unknown })
