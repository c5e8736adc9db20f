import { Timer } from '../../base/timer.ts'
import { errorMessage } from '../../contracts/errors.ts'
import type { RendererBootReport } from '../../contracts/runtime.ts'

/** One delay for each reload of the budget. */
export const RETRY_DELAYS_MS: readonly number[] = [0, 1000, 3000]
export const HEALTH_TIMEOUT_MS = 30_000
export const STABLE_PERIOD_MS = 60_000

export type RecoveryPhase = 'idle' | 'scheduled' | 'loading' | 'exhausted' | 'stopped'

export interface RendererRecoveryOptions {
  /** Whether there is still a window to reload. */
  available(): boolean
  reload(): void
  exhausted(): void
  log(message: string): void
  /** Whether a reload must also show content before it counts as healthy. */
  requireSurface?(): boolean
}

type Evidence = 'document-loaded' | 'client-healthy' | 'surface-checked'

/**
 * Decides when a failed page is reloaded and when to give up. The budget counts reloads, not failures, and only
 * a full minute without failure restores it, so a page that keeps dying soon after it loads cannot loop.
 */
export class DesktopRendererRecovery {
  readonly #options: RendererRecoveryOptions
  /** The stable period when idle, the delay when scheduled, the health deadline when loading. */
  readonly #timer = new Timer()
  /** Of the current reload only. */
  readonly #evidence = new Set<Evidence>()
  #phase: RecoveryPhase = 'idle'
  #attempts = 0
  #detail: string | undefined

  constructor(options: RendererRecoveryOptions) {
    this.#options = options
  }

  get exhausted(): boolean {
    return this.#phase === 'exhausted'
  }

  /** The last failure, until a reload has become healthy. */
  get detail(): string | undefined {
    return this.#detail
  }

  get recoveryStage(): RecoveryPhase {
    return this.#phase
  }

  get attemptsCount(): number {
    return this.#attempts
  }

  /** A reload that has not loaded yet must never be judged blank. */
  get canProbeSurface(): boolean {
    return this.#phase === 'idle' || this.#booted
  }

  get #booted(): boolean {
    return (
      this.#phase === 'loading' &&
      this.#evidence.has('document-loaded') &&
      this.#evidence.has('client-healthy')
    )
  }

  fail(detail: string): void {
    if (this.#phase === 'stopped' || !this.#options.available()) return
    this.#detail = detail
    if (this.#phase === 'scheduled' || this.#phase === 'exhausted') return

    const delay = RETRY_DELAYS_MS[this.#attempts]
    if (delay === undefined) {
      this.#enter('exhausted')
      this.#options.log(`automatic renderer recovery exhausted: ${detail}`)
      this.#options.exhausted()
    } else {
      this.#enter('scheduled')
      // Even with no delay: reloading from inside the platform's crash event is not safe.
      this.#timer.start(delay, () => this.#reload())
    }
  }

  loaded(): void {
    this.#observe('document-loaded')
  }

  report(report: RendererBootReport): void {
    if (report.status === 'healthy') this.#observe('client-healthy')
    else if (report.status === 'failed' && this.#phase === 'loading')
      this.fail(`renderer recovery Loader failed: ${report.error || report.plugins.join(', ')}`)
  }

  confirmSurface(): void {
    this.#observe('surface-checked')
  }

  /** A hidden document cannot show content, so none is waited for. */
  surfaceBecameHidden(): void {
    this.#observe('surface-checked')
  }

  visibilityChanged(): void {
    this.#testHealth()
  }

  /** The user's answer to a spent budget: a fresh one. */
  retry(): void {
    if (!this.exhausted) return
    this.#attempts = 0
    this.#enter('idle')
    this.fail(this.#detail ?? '')
  }

  stop(): void {
    this.#enter('stopped')
  }

  #enter(phase: RecoveryPhase): void {
    this.#timer.cancel()
    this.#evidence.clear()
    this.#phase = phase
  }

  #reload(): void {
    if (!this.#options.available()) {
      this.stop()
      return
    }
    this.#enter('loading')
    this.#attempts++
    this.#options.log(`automatic renderer recovery attempt ${this.#attempts}`)
    this.#timer.start(HEALTH_TIMEOUT_MS, () =>
      this.fail('renderer recovery timed out waiting for page load and client health'),
    )
    try {
      this.#options.reload()
    } catch (cause) {
      this.fail(`renderer reload failed: ${errorMessage(cause)}`)
    }
  }

  #observe(evidence: Evidence): void {
    this.#evidence.add(evidence)
    this.#testHealth()
  }

  #testHealth(): void {
    if (!this.#booted || !this.#options.available()) return
    if (this.#options.requireSurface?.() && !this.#evidence.has('surface-checked')) return
    this.#enter('idle')
    this.#detail = undefined
    this.#options.log('automatic renderer recovery healthy')
    this.#timer.start(STABLE_PERIOD_MS, () => {
      this.#attempts = 0
    })
  }
}
