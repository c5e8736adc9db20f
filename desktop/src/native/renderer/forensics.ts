// One log line from which a stuck page can be told from a stuck Host, and either from a lack of memory.
import { errorMessage } from '../../contracts/errors.ts'
import { DESKTOP_PAGE_MARKERS } from '../../contracts/page-markers.ts'

export const MEGABYTE = 1024 * 1024
export const DEFAULT_PROBE_TIMEOUT_MS = 1500

export interface RendererHangProcessMetric {
  readonly type: string
  readonly pid: number
  readonly cpu: { readonly percentCPUUsage: number }
  /** In bytes. */
  readonly memory: { readonly workingSetSize: number; readonly peakWorkingSetSize: number }
}

/**
 * Just the methods that the record needs, so a plain object will do in place of an Electron
 * window.
 */
export interface RendererHangWindowLike {
  isDestroyed(): boolean
  isVisible(): boolean
  isMinimized(): boolean
  isFocused(): boolean
}

export interface RendererHangRendererLike {
  isDestroyed(): boolean
  isLoading(): boolean
  isCrashed(): boolean
  getURL(): string
  getOSProcessId(): number
}

/**
 * `detail` is the HTTP status after an answer and the reason otherwise. `latencyMs` is 0 when no
 * request was made.
 */
export interface RendererHangHostProbe {
  readonly reachable: boolean
  readonly latencyMs: number
  readonly detail: string
}

export interface RendererHangForensicsInput {
  readonly reason: string
  readonly unresponsive: boolean
  readonly recoveryStage: string
  readonly recoveryAttempts: number
  readonly window?: RendererHangWindowLike
  readonly renderer?: RendererHangRendererLike
  readonly host?: RendererHangHostProbe
  readonly processes: readonly RendererHangProcessMetric[]
  /** Memory in bytes. */
  readonly main: { readonly rss: number; readonly heapUsed: number; readonly cpuPercent: number }
}

/**
 * Derived from the collector, so a field added there is part of the type at once.
 */
export type RendererHangForensics = ReturnType<typeof collectRendererHangForensics>

/**
 * Copies everything into plain values that can be written out later. A window, renderer or host
 * that is not given leaves its section out altogether. Sizes turn from bytes into megabytes with
 * one decimal: 566755328 becomes 540.5.
 */
export function collectRendererHangForensics(input: RendererHangForensicsInput) {
  const { window, renderer, host, main } = input
  return {
    reason: input.reason,
    unresponsive: input.unresponsive,
    recovery: { stage: input.recoveryStage, attempts: input.recoveryAttempts },
    ...(window && {
      window: {
        destroyed: window.isDestroyed(),
        visible: window.isVisible(),
        minimized: window.isMinimized(),
        focused: window.isFocused(),
      },
    }),
    ...(renderer && {
      renderer: {
        destroyed: renderer.isDestroyed(),
        loading: renderer.isLoading(),
        crashed: renderer.isCrashed(),
        url: withoutLoginToken(renderer.getURL()),
        osProcessId: renderer.getOSProcessId(),
      },
    }),
    ...(host && { host }),
    processes: input.processes.map(({ type, pid, cpu, memory }) => ({
      type,
      pid,
      cpuPercent: tenths(cpu.percentCPUUsage),
      workingSetMb: tenths(memory.workingSetSize / MEGABYTE),
      peakWorkingSetMb: tenths(memory.peakWorkingSetSize / MEGABYTE),
    })),
    main: {
      rssMb: tenths(main.rss / MEGABYTE),
      heapUsedMb: tenths(main.heapUsed / MEGABYTE),
      cpuPercent: tenths(main.cpuPercent),
    },
  }
}

/**
 * `JSON.stringify` without indentation escapes line breaks inside strings, so the result is one
 * line whatever the reason or the URL contains.
 */
export function renderRendererHangForensics(
  record: RendererHangForensics,
  { at, version }: { readonly at: Date; readonly version: string },
): string {
  return JSON.stringify({ at: at.toISOString(), version, ...record })
}

/** Never fails. Any answer shows that the Host is alive, a refusal by its browser gate too. */
export async function probeRendererHost(
  address: string,
  { timeoutMs = DEFAULT_PROBE_TIMEOUT_MS, request = fetch } = {},
): Promise<RendererHangHostProbe> {
  const url = URL.parse(address)
  if (!url) return { reachable: false, latencyMs: 0, detail: 'renderer url is not absolute' }
  // An `about:` address, for one, has the origin `null`, from which no request could be made.
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    return { reachable: false, latencyMs: 0, detail: `renderer url is not http(s): ${url.protocol}` }

  const startedAt = Date.now()
  // Reads the clock when called, so the latency covers the wait up to the answer or the failure.
  const outcome = (reachable: boolean, detail: string) => ({
    reachable,
    latencyMs: Date.now() - startedAt,
    detail,
  })
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    // Only the origin is used, which keeps the page's path and query, login token included, out of
    // the request. A redirect is not followed, as it is already an answer.
    const response = await request(`${url.origin}/`, { method: 'GET', redirect: 'manual', signal })
    // The body is not needed, and cancelling it lets go of the connection. A failure to cancel
    // must not become an unhandled rejection.
    response.body?.cancel().catch(() => {})
    return outcome(true, `HTTP ${response.status}`)
  } catch (cause) {
    // An aborted signal means that the time ran out; other failures, such as a refused connection,
    // keep their own message.
    const detail = signal.aborted ? `no response within ${timeoutMs}ms` : errorMessage(cause)
    // An error with an empty message still gets a text.
    return outcome(false, detail || String(cause))
  }
}

/** The log would mask the token, but take the rest of the line's JSON with it. */
function withoutLoginToken(address: string): string {
  const url = URL.parse(address)
  // An address that cannot be parsed or has no token is returned as it came, not in the normalised
  // form of `href`.
  if (!url?.searchParams.has(DESKTOP_PAGE_MARKERS.loginToken)) return address
  url.searchParams.delete(DESKTOP_PAGE_MARKERS.loginToken)
  return url.href
}

/**
 * Rounds to one decimal: 42.26 becomes 422.6, then 423, then 42.3.
 */
function tenths(value: number): number {
  return Math.round(value * 10) / 10
}
