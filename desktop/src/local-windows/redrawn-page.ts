import { setImmediate as nextTask } from 'node:timers/promises'
import type { RecoveryNotice } from '../contracts/recovery.ts'
import { isAbortedLoad } from './aborted-load.ts'

const MAX_ABORTED_LOADS = 3

export interface RedrawnPageOptions {
  isOpen(): boolean
  /** Loads the page with the state as it is now. */
  load(notice: RecoveryNotice | undefined): Promise<void>
}

/**
 * A page that is loaded anew for every change of its state. One load runs at a time, and all the changes made
 * meanwhile share the next, so the page ends up on the newest state and a notice reaches it exactly once.
 */
export class RedrawnPage {
  /** The toast of the next load. */
  notice: RecoveryNotice | undefined
  readonly #options: RedrawnPageOptions
  #previous: Promise<unknown> = Promise.resolve()
  #next: Promise<void> | undefined

  constructor(options: RedrawnPageOptions) {
    this.#options = options
  }

  /** Completes when the page shows a state at least as new as the present one. */
  render(): Promise<void> {
    if (!this.#next) {
      this.#next = this.#loadAfter(this.#previous)
      this.#previous = this.#next.catch(() => {})
    }
    return this.#next
  }

  async #loadAfter(previous: Promise<unknown>): Promise<void> {
    await previous
    // A change that follows at once would otherwise wipe out this load's toast before it is read.
    await nextTask()
    this.#next = undefined
    const { isOpen, load } = this.#options
    // A click on the outgoing page aborts the load of the incoming one.
    for (let aborted = 0; aborted < MAX_ABORTED_LOADS && isOpen(); aborted++) {
      const { notice } = this
      try {
        await load(notice)
        if (this.notice === notice) this.notice = undefined
        return
      } catch (cause) {
        if (isOpen() && !isAbortedLoad(cause)) throw cause
      }
      // The abort is reported inside the click's navigation event, and a load begun there fails.
      await nextTask()
    }
  }
}
