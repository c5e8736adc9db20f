export interface ClientLoaderEntry {
  options: { name: string }
  /** Absent while the plugin's module has not loaded. State 2 is active. */
  fiber?: { state: number }
}

export interface ClientLoader {
  /** Settles when every entry is applied; rejects with a failed entry's error. */
  await(): Promise<void>
  entries(): Iterable<ClientLoaderEntry>
}

/**
 * The page's services, to which each client package adds its own. They are declared apart from the Host's,
 * because `loader`, `connection` and `sessions` name different things on the two sides.
 */
export interface ClientServices {
  loader: ClientLoader
}

/** Event name to the listener's arguments. */
// biome-ignore lint/suspicious/noEmptyInterface: filled in by the packages that emit
export interface ClientEvents {}

type Disposer = () => unknown

interface ServiceAccess {
  /** Returns the withdrawal. The service also ends with its plugin. */
  provide<Name extends keyof ClientServices>(
    name: Name,
    service: ClientServices[Name],
  ): () => void | Promise<void>
  get<Name extends keyof ClientServices>(name: Name): ClientServices[Name] | undefined
}

/** The Korvel context of a client plugin. A service is a property only once the plugin injects it. */
export interface ClientContext extends ClientServices, ServiceAccess {
  reflect: ServiceAccess
  /** Runs the factory at once. Disposers run in reverse order when the plugin ends. */
  effect(factory: () => Disposer, label?: string): Disposer
  /** Runs `apply` for as long as the named services exist. `Extra` types services that are not declared above. */
  inject<Extra extends object = object>(names: string[], apply: (ctx: ClientContext & Extra) => void): void
  on<Name extends keyof ClientEvents>(name: Name, listener: (...args: ClientEvents[Name]) => void): Disposer
  emit<Name extends keyof ClientEvents>(name: Name, ...args: ClientEvents[Name]): void
}

/** A service that hands each plugin a view of its own, to tie what the plugin registers to its life. */
export interface PerPlugin<Service> {
  forPlugin(ctx: ClientContext): Service
}
