/** A timer with a longer delay fires at once. */
export const MAX_TIMER_DELAY_MS = 2 ** 31 - 1

const DEADLINE_PARTS = 10

/** One pending callback at most. It never keeps the process alive. */
export class Timer {
  #pending: NodeJS.Timeout | undefined

  start(delayMs: number, callback: () => void): void {
    this.cancel()
    this.#pending = setTimeout(callback, delayMs).unref()
  }

  cancel(): void {
    clearTimeout(this.#pending)
    this.#pending = undefined
  }
}

/**
 * Limits how long something may take while the computer is awake. After a sleep every timer may be due at once, so
 * the delay is waited for in parts, of which a sleep can use up only one.
 */
export class Deadline extends Timer {
  override start(delayMs: number, callback: () => void): void {
    let parts = DEADLINE_PARTS
    const next = () => super.start(delayMs / DEADLINE_PARTS, () => (--parts > 0 ? next() : callback()))
    next()
  }
}
