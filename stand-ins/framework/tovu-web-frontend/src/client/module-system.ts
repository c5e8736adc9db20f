/**
 * Resolves module ids to values for scripts that register factories instead of importing one
 * another. The loader starts as a queue; `createModuleSystem` switches it to live registration,
 * drains what was queued and returns a `require` that runs a factory on first request and keeps
 * its result.
 */
export type Require = (id: string) => unknown

export interface ModuleRegistration {
  id: string
  factory(require: Require): unknown
}

export interface ModuleSystemOptions {
  staticModules?: Record<string, unknown>
}

/** The page global `__ModuleLoader__`. It starts as a queue, written inline in the page. */
export interface ModuleLoader {
  mode: 'queue' | 'live'
  pending: ModuleRegistration[]
  load(registration: ModuleRegistration): void
  create(options?: ModuleSystemOptions): { require: Require }
}

export function createModuleSystem(
  loader: ModuleLoader,
  options: ModuleSystemOptions = {},
): { require: Require } {
  const modules = new Map(Object.entries(options.staticModules ?? {}))
  const registrations = new Map<string, ModuleRegistration>()
  loader.mode = 'live'
  // Replaced before the queue is drained, because the loop below files the pending entries through
  // `loader.load`. A repeated id overwrites the earlier registration.
  loader.load = (registration) => void registrations.set(registration.id, registration)
  for (const registration of loader.pending.splice(0)) loader.load(registration)

  // With `react-dom/client` in the static modules that id is found whole, while an unlisted
  // `x/client` falls back to `x`.
  const require: Require = (specifier) => {
    // A package registers its `./client` export under its bare name.
    const id = modules.has(specifier) ? specifier : specifier.replace(/\/client$/, '')
    // Tests for the key, not the value, so a factory that returns undefined still runs just once.
    if (!modules.has(id)) {
      const registration = registrations.get(id)
      if (!registration) throw new Error(`"${specifier}" missed the module table`)
      modules.set(id, registration.factory(require))
    }
    return modules.get(id)
  }
  return { require }
}
