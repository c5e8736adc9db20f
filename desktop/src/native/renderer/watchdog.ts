import { Timer } from '../../base/timer.ts'

const CHECK_PERIOD_MS = 5000
const ANSWER_DEADLINE_MS = 10_000
/** A check that took longer than this saw the machine sleep, and says nothing about the page. */
const STALE_CHECK_MS = 20_000
const BAD_RESULTS_PER_FAILURE = 2

const MISSED_DEADLINE = Symbol('missed deadline')

export interface RendererSurfaceWatchdogOptions {
  /** Whether the page may be judged now. */
  active(): boolean
  /** Evaluates `RENDERER_SURFACE_PROBE` in the page. */
  probe(): Promise<unknown>
  healthy(): void
  hidden?(): void
  failed(detail: string, unresponsive: boolean): void
}

/** Finds the failures that the platform never reports: a page that is blank, and one that is stuck. */
export class RendererSurfaceWatchdog {
  readonly #options: RendererSurfaceWatchdogOptions
  /** The pause between two checks, or the deadline of the one in flight. */
  readonly #timer = new Timer()
  #running = false
  /** Advances whenever an answer that is still on its way stops counting. */
  #epoch = 0
  #badResults = 0

  constructor(options: RendererSurfaceWatchdogOptions) {
    this.#options = options
  }

  start(): void {
    if (this.#running) return
    this.#running = true
    this.reset()
  }

  /** Forgets the check in flight and the bad results so far. */
  reset(): void {
    this.#badResults = 0
    this.#pause()
  }

  stop(): void {
    this.#running = false
    this.reset()
  }

  #pause(): void {
    this.#epoch++
    if (this.#running) this.#timer.start(CHECK_PERIOD_MS, () => this.#check())
    else this.#timer.cancel()
  }

  #check(): void {
    if (!this.#options.active()) {
      this.reset()
      return
    }
    const epoch = this.#epoch
    const startedAt = Date.now()
    const finish = (result: unknown) => {
      if (epoch !== this.#epoch) return
      // First, so that a callback which resets or stops the watchdog has the last word.
      this.#pause()
      const conclusive = this.#options.active() && Date.now() - startedAt <= STALE_CHECK_MS
      this.#judge(conclusive ? result : null)
    }
    this.#timer.start(ANSWER_DEADLINE_MS, () => finish(MISSED_DEADLINE))
    // A probe fails when the page navigates away under it, which is no fault of the page.
    new Promise((resolve) => resolve(this.#options.probe())).then(finish, () => finish(null))
  }

  #judge(result: unknown): void {
    const bad = result !== true && result !== 'hidden' && result !== null
    this.#badResults = bad ? this.#badResults + 1 : 0
    if (result === true) this.#options.healthy()
    if (result === 'hidden') this.#options.hidden?.()
    if (this.#badResults < BAD_RESULTS_PER_FAILURE) return

    this.#badResults = 0
    const unresponsive = result === MISSED_DEADLINE
    const finding = unresponsive ? 'page did not respond' : 'page has no visible content'
    this.#options.failed(`renderer surface watchdog: ${finding}`, unresponsive)
  }
}
