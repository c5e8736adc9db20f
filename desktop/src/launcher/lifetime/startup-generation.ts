import { randomUUID } from 'node:crypto'
import { logFailure } from '../../base/error-log.ts'
import { Deadline } from '../../base/timer.ts'
import { desktopError } from '../../contracts/errors.ts'
import { once } from '../../contracts/single-run.ts'

const DEFAULT_QUIESCE_TIMEOUT_MS = 5_000

export interface DesktopStartupGenerationHost {
  readonly fiber: { dispose(): unknown }
}

export interface DesktopStartupGenerationLogger {
  error(message: string): void
}

export interface DesktopStartupGenerationOptions {
  readonly logger: DesktopStartupGenerationLogger
  readonly quiesceTimeoutMs?: number
}

/** Owns what one start creates. However the start ends, the Host goes first and the rest in reverse order. */
export class DesktopStartupGeneration {
  readonly id: string = randomUUID()
  readonly #logger: DesktopStartupGenerationLogger
  readonly #quiesceTimeoutMs: number
  readonly #releases: (() => unknown)[] = []
  #host: DesktopStartupGenerationHost | undefined
  #recoveryStop: Promise<boolean> | undefined
  #release: Promise<void> | undefined

  constructor({ logger, quiesceTimeoutMs = DEFAULT_QUIESCE_TIMEOUT_MS }: DesktopStartupGenerationOptions) {
    if (!Number.isInteger(quiesceTimeoutMs) || quiesceTimeoutMs < 1) {
      throw desktopError('startup generation quiesce timeout must be a positive integer')
    }
    this.#logger = logger
    this.#quiesceTimeoutMs = quiesceTimeoutMs
  }

  bindHost(host: DesktopStartupGenerationHost): void {
    this.#assertOpen()
    if (this.#host && this.#host !== host) throw desktopError('startup generation already owns another Host')
    this.#host = host
  }

  /** The result releases the resource early; either way it is released once. */
  own(release: () => unknown): () => void {
    this.#assertOpen()
    const releaseOnce = once(release)
    this.#releases.push(releaseOnce)
    return releaseOnce
  }

  /** Work that must not outlive this start: the release aborts it, and waits until it has ended. */
  run<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    this.#assertOpen()
    const controller = new AbortController()
    const running = work(controller.signal)
    this.own(() => {
      controller.abort()
      return Promise.allSettled([running])
    })
    return running
  }

  /** Stops the Host alone. Only after `true` is it safe to change the profile under it. */
  async quiesceForRecovery(): Promise<boolean> {
    if (this.#release) return false
    if (!this.#host) return true
    this.#recoveryStop ??= this.#disposeHost().then(
      () => true,
      (cause) => {
        logFailure(this.#logger, 'failed to stop the plugin Host before recovery')(cause)
        return false
      },
    )
    const overdue = Promise.withResolvers<boolean>()
    const deadline = new Deadline()
    deadline.start(this.#quiesceTimeoutMs, () => {
      this.#logger.error(
        'tovu-plugin-desktop: plugin Host did not stop in time; mutating recovery actions are unavailable',
      )
      overdue.resolve(false)
    })
    return Promise.race([this.#recoveryStop, overdue.promise]).finally(() => deadline.cancel())
  }

  /** Releases everything even when something fails, and then fails with the first failure. */
  release(): Promise<void> {
    this.#release ??= this.#releaseAll()
    return this.#release
  }

  async #releaseAll(): Promise<void> {
    // A stop that is still running is awaited, so that the Host is not disposed twice.
    await this.#recoveryStop
    const failures: unknown[] = []
    await this.#disposeHost().catch((cause) => failures.push(cause))
    for (const release of this.#releases.toReversed()) {
      try {
        await release()
      } catch (cause) {
        failures.push(cause)
      }
    }
    if (failures.length > 0) throw failures[0]
  }

  async #disposeHost(): Promise<void> {
    await this.#host?.fiber.dispose()
    this.#host = undefined
  }

  #assertOpen(): void {
    if (this.#release) throw desktopError('startup generation is already released')
  }
}
