import type { Exporter, Logger } from './logger.ts'

export const FiberState = { pending: 0, starting: 1, active: 2, failed: 3, stopping: 4, disposed: 5 } as const
export type FiberState = (typeof FiberState)[keyof typeof FiberState]

export type Disposer = () => void | Promise<void>

/** What all fibers below one root share. */
export class Tree {
  readonly services = new Map<string, { readonly value: unknown; readonly owner: Fiber; leaving?: true }>()
  readonly listeners = new Map<string, Set<(...args: never[]) => unknown>>()
  readonly exporters = new Set<Exporter>()
  readonly fibers = new Set<Fiber>()

  /** A service can be injected once its provider has finished starting, and until it begins to stop. */
  isAvailable(name: string): boolean {
    const service = this.services.get(name)
    return service !== undefined && !service.leaving && service.owner.state === FiberState.active
  }

  /** Starts or stops the fibers that inject one of these services. */
  reconsider(names: readonly string[]): Promise<unknown> {
    const dependents = [...this.fibers].filter((fiber) => fiber.inject.some((name) => names.includes(name)))
    return Promise.all(dependents.map((fiber) => fiber.reconsider()))
  }

  /** Resolves once no fiber is starting or stopping. */
  async idle(): Promise<void> {
    for (;;) {
      const transitions = [...this.fibers].flatMap((fiber) => fiber.transition ?? [])
      if (transitions.length === 0) return
      await Promise.all(transitions)
    }
  }
}

interface FiberOptions {
  readonly tree: Tree
  readonly logger: Logger
  readonly inject: readonly string[]
  readonly run: () => unknown
}

/** The life of one plugin. Awaiting it waits for a start under way, and throws if the start failed. */
export class Fiber implements PromiseLike<void> {
  readonly tree: Tree
  readonly inject: readonly string[]
  state: FiberState = FiberState.pending
  error: unknown
  /** The asynchronous start or the stop that is under way. Never rejects. */
  transition: Promise<void> | undefined
  readonly #options: FiberOptions
  readonly #disposers = new Set<Disposer>()
  #ended = false

  constructor(options: FiberOptions) {
    this.#options = options
    this.tree = options.tree
    this.inject = options.inject
    this.tree.fibers.add(this)
  }

  /** The injected services that the fiber is waiting for. */
  get missing(): string[] {
    return this.inject.filter((name) => !this.tree.isAvailable(name))
  }

  effect(factory: () => unknown, label = 'effect'): Disposer {
    if (this.state !== FiberState.starting && this.state !== FiberState.active) {
      throw new Error(`cannot add "${label}" to a context that has ended`)
    }
    const cleanUp = factory()
    const dispose = (): void | Promise<void> => {
      if (this.#disposers.delete(dispose) && typeof cleanUp === 'function') return cleanUp()
    }
    this.#disposers.add(Object.defineProperty(dispose, 'name', { value: label }))
    return dispose
  }

  /** Ends the fiber for good: its dependents stop first, then its effects are undone, newest first. */
  async dispose(): Promise<void> {
    this.#ended = true
    await this.reconsider()
  }

  /** Moves to the state that the fiber's injections call for, and resolves on arrival. */
  async reconsider(): Promise<void> {
    do {
      if (this.transition) await this.transition
      this.#step()
    } while (this.transition)
  }

  // biome-ignore lint/suspicious/noThenProperty: mounting a plugin can be awaited
  then<A = void, B = never>(
    onStarted?: (() => A | PromiseLike<A>) | ((value: undefined) => A | PromiseLike<A>) | null,
    onFailed?: ((cause: unknown) => B | PromiseLike<B>) | null,
  ): Promise<A | B> {
    const outcome = this.reconsider().then(() => {
      if (this.state === FiberState.failed) throw this.error
      return undefined
    })
    return outcome.then(onStarted, onFailed)
  }

  #step(): void {
    if (this.transition || this.state === FiberState.starting) return
    const wanted = !this.#ended && this.missing.length === 0
    if (this.state === FiberState.active && !wanted) this.#track(this.#stop(FiberState.pending))
    else if (this.state === FiberState.pending && wanted) this.#start()
    else if (this.#ended) {
      this.state = FiberState.disposed
      this.tree.fibers.delete(this)
    }
  }

  #track(transition: Promise<void>): void {
    this.transition = transition.then(() => {
      this.transition = undefined
      this.#step()
    })
  }

  #start(): void {
    this.state = FiberState.starting
    const started = (): void => {
      this.state = FiberState.active
      if (!this.#ended) void this.tree.reconsider(this.#provided())
    }
    const failed = (cause: unknown): Promise<void> => {
      this.error = cause
      this.#options.logger.error(cause)
      return this.#stop(FiberState.failed)
    }
    try {
      const result = this.#options.run()
      if (result instanceof Promise) this.#track(result.then(started, failed))
      else started()
    } catch (cause) {
      this.#track(failed(cause))
    }
  }

  async #stop(next: FiberState): Promise<void> {
    this.state = FiberState.stopping
    // Yields first, so that a disposer which reaches back here finds the transition already recorded.
    await undefined
    await this.tree.reconsider(this.#provided())
    for (const dispose of [...this.#disposers].reverse()) {
      try {
        await dispose()
      } catch (cause) {
        this.#options.logger.error(`failed to undo "${dispose.name}":`, cause)
      }
    }
    this.state = next
  }

  #provided(): string[] {
    return [...this.tree.services].filter(([, service]) => service.owner === this).map(([name]) => name)
  }
}
