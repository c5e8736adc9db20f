// The Host admits the main window by a secret header. It must reach the Host on every request of the product
// page, and nobody else: no other origin, no other page of the session, no foreign frame inside the page.
import { setTimeout as delay } from 'node:timers/promises'
import type { WebContents } from 'electron'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import type { DesktopRendererAccessHeader, DesktopShellSpec } from '../../contracts/runtime.ts'
import { once } from '../../contracts/single-run.ts'
import { NETWORK_CHANGED_NAME, SETTLING_MS } from './network-changes.ts'

interface RequestFrame {
  readonly detached: boolean
  readonly origin: string
  readonly parent: RequestFrame | null
  readonly top: RequestFrame | null
}

export interface OutgoingRequest {
  readonly url: string
  readonly resourceType: string
  readonly requestHeaders: Record<string, string>
  readonly webContentsId?: number
  readonly webContents?: { readonly id: number }
  readonly frame?: RequestFrame | null
}

/** Signs the session in apart from the page load, which keeps the launch token out of the page's history. */
export async function authenticateRendererSession(
  renderer: WebContents,
  spec: DesktopShellSpec,
): Promise<void> {
  const { name, value } = spec.rendererAccessHeader
  const request = renderer.session.fetch(spec.authenticationUrl, {
    method: 'GET',
    credentials: 'include',
    redirect: 'follow',
    cache: 'no-store',
    headers: { [name]: value },
  })
  const response = await request.catch((cause: unknown) => {
    // Any other failure is the Host's, which a quit may be taking away.
    if (!errorMessage(cause).includes(NETWORK_CHANGED_NAME)) throw cause
  })
  if (!response) {
    await delay(SETTLING_MS)
    return authenticateRendererSession(renderer, spec)
  }
  await response.body?.cancel()
  if (response.status !== 200)
    throw desktopError(`browser authentication failed with HTTP ${response.status}`)
}

export function installRendererAccessHeader(
  renderer: WebContents,
  origin: string,
  header: DesktopRendererAccessHeader,
): () => void {
  const { webRequest } = renderer.session
  const headersFor = accessHeaderPolicy(renderer.id, origin, header)
  webRequest.onBeforeSendHeaders({ urls: ['<all_urls>'] }, (request, proceed) =>
    proceed({ requestHeaders: headersFor(request) }),
  )
  return once(() => webRequest.onBeforeSendHeaders(null))
}

/** Gives the headers that a request of the renderer's session leaves with. */
export function accessHeaderPolicy(
  rendererId: number,
  origin: string,
  header: DesktopRendererAccessHeader,
): (request: OutgoingRequest) => Record<string, string> {
  const carriers: readonly unknown[] = [origin, pairedWebSocketOrigin(origin)]
  return (request) => {
    // Always stripped first: a redirect carries the previous hop's headers, and a page may forge one.
    const others = Object.entries(request.requestHeaders).filter(
      ([name]) => name.toLowerCase() !== header.name,
    )
    const entitled =
      requestBelongsToRenderer(request, rendererId) &&
      carriers.includes(URL.parse(request.url)?.origin) &&
      requestComesFromRendererOrigin(request, origin)
    return Object.fromEntries(entitled ? [...others, [header.name, header.value]] : others)
  }
}

function pairedWebSocketOrigin(origin: string): string {
  const { protocol, host } = new URL(origin)
  if (protocol !== 'http:' && protocol !== 'https:') {
    throw desktopError(`unsupported renderer origin protocol ${protocol}`)
  }
  return `${protocol === 'http:' ? 'ws:' : 'wss:'}//${host}`
}

function requestBelongsToRenderer(request: OutgoingRequest, rendererId: number): boolean {
  const ids = [request.webContentsId, request.webContents?.id].filter((id) => id !== undefined)
  return ids.length > 0 && ids.every((id) => id === rendererId)
}

function requestComesFromRendererOrigin({ resourceType, frame }: OutgoingRequest, origin: string): boolean {
  if (resourceType === 'mainFrame') return true
  const isOwn = (candidate: RequestFrame | null | undefined) =>
    candidate?.detached === false && candidate.origin === origin
  return !!frame && isOwn(frame) && isOwn(frame.top ?? (frame.parent ? null : frame))
}
