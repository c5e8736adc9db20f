/*
 * Runs Hosts one after another and lets concurrent callers share one start or stop promise. A
 * start creates an attempt that carries its cancel flag, its Host and its cleanup; it waits for
 * the previous cleanup, then prepares, creates and starts the Host. A stop cancels the current
 * attempt and waits until both cleanup and start have settled. Phase changes go to the listener.
 */
import { errorMessage } from '../../contracts/errors.ts'

export interface HostLifecycleHost {
  start(): Promise<void>
  stop(): Promise<void>
}

export interface HostLifecycleState {
  /** The last phase published: it stays `stopping` after a stop, and `starting` after a failed start. */
  readonly phase: 'idle' | 'starting' | 'ready' | 'stopping'
}

interface Attempt {
  /**
   * A running start cannot be interrupted, so `#run` looks at this flag after its awaits.
   */
  cancelled: boolean
  host?: HostLifecycleHost
  /** The stop of this attempt's Host or, until that has ended, of the previous attempt's. */
  cleanup?: Promise<void>
}

/** Keeps at most one Host alive: a replacement starts only after its predecessor has stopped completely. */
export class HostLifecycleController {
  readonly #listener: (state: HostLifecycleState) => void
  #state: HostLifecycleState = { phase: 'idle' }
  #attempt: Attempt | undefined
  #starting: Promise<void> | undefined
  #stopping: Promise<void> | undefined

  constructor(publish: (state: HostLifecycleState) => void = () => {}) {
    this.#listener = publish
  }

  get current(): HostLifecycleState {
    return this.#state
  }

  start(createHost: () => HostLifecycleHost, prepare: () => Promise<void> = async () => {}): Promise<void> {
    if (this.#stopping) return Promise.reject(new Error('Host lifecycle is stopping'))
    if (this.#starting) return this.#starting
    if (this.#state.phase === 'ready') return Promise.resolve()

    // A failed attempt stays in the field, so that a retry inherits its cleanup and waits for it.
    const attempt: Attempt = { cancelled: false, cleanup: this.#attempt?.cleanup }
    this.#attempt = attempt
    this.#starting = this.#run(attempt, createHost, prepare).finally(() => {
      this.#starting = undefined
    })
    // By now `#starting` is set, so a listener that calls `start` again gets the same promise.
    this.#publish('starting')
    return this.#starting
  }

  stop(): Promise<void> {
    if (this.#stopping) return this.#stopping
    // `allSettled` does not reject, so the fields are cleared even after a failed start or
    // cleanup.
    this.#stopping = Promise.allSettled([this.#attempt && cancel(this.#attempt), this.#starting]).then(() => {
      this.#attempt = undefined
      this.#stopping = undefined
    })
    this.#publish('stopping')
    return this.#stopping
  }

  async #run(
    attempt: Attempt,
    createHost: () => HostLifecycleHost,
    prepare: () => Promise<void>,
  ): Promise<void> {
    try {
      await attempt.cleanup
      // Cleared so that `cancel` stops this attempt's own Host instead of returning the
      // predecessor's promise.
      attempt.cleanup = undefined
      if (!attempt.cancelled) await prepare()
      if (attempt.cancelled) return
      attempt.host = createHost()
      await attempt.host.start()
      // A stop may have come while the Host was starting, and `ready` would then overwrite
      // `stopping`.
      if (!attempt.cancelled) this.#publish('ready')
    } catch (cause) {
      await cancel(attempt)?.catch((cleanupCause) => {
        // Both are the same error when the predecessor's cleanup failed, because `cancel` returns
        // that very promise. It is then rethrown alone.
        if (cleanupCause !== cause)
          throw new AggregateError([cause, cleanupCause], 'Host startup and cleanup failed')
      })
      throw cause
    }
  }

  #publish(phase: HostLifecycleState['phase']): void {
    this.#state = { phase }
    // Without this, a throwing listener would make a successful start count as failed.
    try {
      this.#listener(this.#state)
    } catch (cause) {
      console.error(`Host lifecycle state listener failed: ${errorMessage(cause)}`)
    }
  }
}

function cancel(attempt: Attempt): Promise<void> | undefined {
  attempt.cancelled = true
  // A second cancel reuses the stop already under way. Without a Host there is nothing to stop,
  // and the result is undefined.
  attempt.cleanup ??= attempt.host?.stop()
  return attempt.cleanup
}
