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
