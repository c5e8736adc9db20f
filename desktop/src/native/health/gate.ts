/*
 * Settles once whether a renderer start worked. The caller gets a promise from `begin` and then
 * feeds in the native mount, the page's reports and failures. Every entry point checks one shared
 * phase, so whatever arrives before `begin` or after the outcome is dropped, and `begin` has to
 * come first. When both pieces of evidence are in, `commitHealthy` runs, and only its success
 * resolves the promise as healthy.
 */
import { Deadline } from '../../base/timer.ts'
import { desktopError } from '../../contracts/errors.ts'
import type { RendererBootReport } from '../../contracts/runtime.ts'

export const RENDERER_BOOT_TIMEOUT_MS = 30_000

export type RendererHealthFailureReason = 'renderer-failed' | 'renderer-timeout'
export type FailedBootReport = Extract<RendererBootReport, { status: 'failed' }>

export type RendererHealthVerdict =
  | { readonly report: Exclude<RendererBootReport, FailedBootReport>; readonly failureReason?: undefined }
  | { readonly report: FailedBootReport; readonly failureReason: RendererHealthFailureReason }

export interface DesktopRendererHealthGateOptions {
  /** Persists every durable mark of a healthy start. */
  commitHealthy(): Promise<void>
}

/**
 * A start is healthy once the window is mounted and its page has reported that every plugin activated.
 * The gate turns that evidence, the failure signals and a deadline into exactly one verdict.
 */
export class DesktopRendererHealthGate {
  readonly #options: DesktopRendererHealthGateOptions
  readonly #verdict = Promise.withResolvers<RendererHealthVerdict>()
  /**
   * Both entries must go, in either order. Since deleting from a set twice changes nothing, a
   * repeated report cannot stand in for the missing mount.
   */
  readonly #missing = new Set(['native-mount', 'healthy-report'] as const)
  readonly #deadline = new Deadline()
  #phase: 'idle' | 'monitoring' | 'committing' | 'settled' | 'stopped' = 'idle'
  #failureReason: RendererHealthFailureReason | undefined

  constructor(options: DesktopRendererHealthGateOptions) {
    this.#options = options
  }

  get failureReason(): RendererHealthFailureReason | undefined {
    return this.#failureReason
  }

  begin(timeoutMs: number): Promise<RendererHealthVerdict> {
    // Checked before the phase changes, so a refused timeout leaves the gate idle and `begin` can
    // still be called with a valid one.
    if (!Number.isSafeInteger(timeoutMs) || timeoutMs <= 0) {
      throw desktopError('renderer boot timeout must be a positive integer')
    }
    if (this.#phase !== 'idle') throw desktopError('renderer boot monitoring already started')
    this.#phase = 'monitoring'
    const overdue = `The Renderer did not report boot health within ${timeoutMs}ms.`
    this.#deadline.start(timeoutMs, () => this.fail('renderer-timeout', overdue))
    return this.#verdict.promise
  }

  report(report: RendererBootReport): void {
    if (report.status === 'healthy') this.#accept('healthy-report')
    if (report.status === 'failed') this.#settleFailure('renderer-failed', report)
  }

  acceptNativeMount(): void {
    this.#accept('native-mount')
  }

  fail(reason: RendererHealthFailureReason, error: string): void {
    this.#settleFailure(reason, { status: 'failed', plugins: [], error })
  }

  stop(cause: unknown = desktopError('renderer health monitoring stopped')): void {
    // A commit under way is not stopped here: it runs on and decides the verdict itself.
    if (this.#phase !== 'monitoring') return
    this.#enter('stopped')
    this.#verdict.reject(cause)
  }

  cancelForSwitch(): void {
    // Unlike `stop`, this also cuts in on a running commit, and it resolves the promise instead of
    // rejecting it.
    if (this.#phase !== 'monitoring' && this.#phase !== 'committing') return
    this.#enter('stopped')
    this.#verdict.resolve({ report: { status: 'cancelled' } })
  }

  #accept(evidence: 'native-mount' | 'healthy-report'): void {
    if (this.#phase !== 'monitoring') return
    this.#missing.delete(evidence)
    if (this.#missing.size > 0) return
    // From here on, trouble in the page is no longer a failed start.
    this.#enter('committing')
    // Calling `commitHealthy` inside `then` turns even a synchronous throw into a rejection, which
    // reaches the verdict through the last handler.
    Promise.resolve()
      .then(() => this.#options.commitHealthy())
      .finally(() => {
        // A switch during the commit has already set `stopped`, which must not be overwritten.
        if (this.#phase === 'committing') this.#enter('settled')
      })
      // After a switch the verdict is already given, and the outcome is dropped.
      .then(() => this.#verdict.resolve({ report: { status: 'healthy' } }), this.#verdict.reject)
  }

  #settleFailure(failureReason: RendererHealthFailureReason, report: FailedBootReport): void {
    if (this.#phase !== 'monitoring') return
    this.#enter('settled')
    this.#failureReason = failureReason
    this.#verdict.resolve({ report, failureReason })
  }

  /**
   * Each way out of monitoring passes through here, so the deadline cannot fire into a decided
   * start.
   */
  #enter(phase: 'committing' | 'settled' | 'stopped'): void {
    this.#phase = phase
    this.#deadline.cancel()
  }
}
