import { type Disposer, Fiber, Tree } from './fiber.ts'
import { createLogger, type Logger } from './logger.ts'
import { type Plugin, runPlugin } from './plugin.ts'

/** The type of each service by name. Packages add theirs with `declare module`. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface Services {}

/** The listener of each event by name. Packages add theirs with `declare module`. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface Events {}

type ServiceOf<Name> = Name extends keyof Services ? Services[Name] : unknown
type ArgumentsOf<Name> = Name extends keyof Events
  ? Events[Name] extends (...args: infer Args) => unknown
    ? Args
    : never
  : unknown[]

/** Every provided service is also a property of the context. */
export interface Context extends Readonly<Services> {}

/** A plugin's handle on the application. What it adds through the handle ends with its fiber. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: `provide` defines the merged properties
export class Context {
  readonly root: Context = this
  readonly fiber: Fiber
  readonly logger: Logger
  private readonly overrides: Readonly<Record<string, unknown>> = {}

  /** Makes a root. Every other context comes from a method of its parent, and inherits from it. */
  constructor() {
    const tree = new Tree()
    this.logger = createLogger('root', tree.exporters)
    this.fiber = new Fiber({ tree, logger: this.logger, inject: [], run: () => {} })
    void this.fiber.reconsider()
  }

  /** Services by any name, without their declared types. */
  get reflect(): { get(name: string): unknown; provide(name: string, value: unknown): Disposer } {
    return { get: (name) => this.get(name), provide: (name, value) => this.provide(name, value) }
  }

  /** The service as it is now, whether or not the plugin injects it. */
  get<Name extends string>(name: Name): ServiceOf<Name> | undefined
  get(name: string): unknown {
    return Object.hasOwn(this.overrides, name)
      ? this.overrides[name]
      : this.fiber.tree.services.get(name)?.value
  }

  /** A context in which these services, for every plugin below it too, take the place of the provided ones. */
  withServices(services: Partial<Services>): Context {
    return Object.create(this, { overrides: { value: { ...this.overrides, ...services } } })
  }

  provide<Name extends string>(name: Name, value: ServiceOf<Name>): Disposer {
    const { tree } = this.fiber
    if (tree.services.has(name)) throw new Error(`service "${name}" has already been registered`)
    const service = { value, owner: this.fiber }
    const withdraw = this.effect(() => {
      tree.services.set(name, service)
      return async () => {
        // Dependents may still use the service while they clean up.
        tree.services.set(name, { ...service, leaving: true })
        await tree.reconsider([name])
        tree.services.delete(name)
      }
    }, `service ${name}`)
    if (!(name in this.root)) {
      Object.defineProperty(this.root, name, {
        get(this: Context) {
          return this.get(name)
        },
      })
    }
    void tree.reconsider([name])
    return withdraw
  }

  /** Runs the factory now. The function that it returns runs once: when called, or when the fiber ends. */
  effect(factory: () => (() => unknown) | undefined, label?: string): Disposer
  effect(factory: () => void, label?: string): Disposer
  effect(factory: () => unknown, label?: string): Disposer {
    return this.fiber.effect(factory, label)
  }

  /** Starts the plugin now if its injections are available, and otherwise as soon as they are. */
  plugin(plugin: Plugin & { Config: unknown }, config?: unknown): Fiber
  plugin<Config>(plugin: Plugin<Config>, config?: NoInfer<Config>): Fiber
  plugin(plugin: Plugin, config?: unknown): Fiber {
    const logger = plugin.name ? this.logger(plugin.name) : this.logger
    const run = (): unknown => {
      const child: Context = Object.create(this, { fiber: { value: fiber }, logger: { value: logger } })
      return runPlugin(plugin, child, config)
    }
    const fiber = new Fiber({ tree: this.fiber.tree, logger, inject: plugin.inject ?? [], run })
    try {
      this.effect(() => () => fiber.dispose(), `plugin ${plugin.name ?? ''}`)
    } catch (cause) {
      void fiber.dispose()
      throw cause
    }
    void fiber.reconsider()
    return fiber
  }

  /** Runs the callback with a child context each time all of the services have become available. */
  inject(names: readonly string[], apply: (ctx: Context) => unknown): Fiber {
    return this.plugin({ inject: names, apply })
  }

  on<Name extends string>(name: Name, listener: (...args: ArgumentsOf<Name>) => unknown): () => void
  on(name: string, listener: (...args: never[]) => unknown): () => void {
    const { listeners } = this.fiber.tree
    const named = listeners.get(name) ?? new Set()
    listeners.set(name, named)
    const entry = (...args: never[]): unknown => listener(...args)
    return this.effect(() => {
      named.add(entry)
      return () => named.delete(entry)
    }, `listener of ${name}`)
  }

  /** Calls the listeners now, in order. One that fails is logged and stops nobody. */
  emit<Name extends string>(name: Name, ...args: ArgumentsOf<Name>): void
  emit(name: string, ...args: unknown[]): void {
    const report = (cause: unknown): void => this.logger.error(`a listener of ${name} failed:`, cause)
    for (const listener of [...(this.fiber.tree.listeners.get(name) ?? [])]) {
      try {
        Promise.resolve(Reflect.apply(listener, undefined, args)).catch(report)
      } catch (cause) {
        report(cause)
      }
    }
  }
}
