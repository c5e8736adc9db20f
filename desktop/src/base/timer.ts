/** A timer with a longer delay fires at once. */
export const MAX_TIMER_DELAY_MS = 2 ** 31 - 1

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
