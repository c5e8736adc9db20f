import { type Context, type Fiber, FiberState, isPlugin, type Plugin, Service } from '@tarnel-ai/korvel'
import { interpolate, isGroup, type Row } from './rows.ts'

export {
  applyPatches,
  type Expression,
  evaluate,
  isExpression,
  isGroup,
  type Patch,
  type Row,
} from './rows.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    loader: Loader
  }
}

/** One enabled row. */
export interface Entry {
  /** The mount's prefix, the ids of enclosing groups and the row's id, joined by colons. */
  readonly id: string
  readonly options: Row & { readonly name: string }
  fiber?: Fiber
  /** Why there is no fiber. */
  error?: unknown
}

export interface ModuleImporter {
  import(specifier: string): Promise<unknown>
}

export class Loader extends Service {
  /** Imports plugins in the Loader's place. Without it they go through the runtime's own resolution. */
  internal: ModuleImporter | undefined
  /** What the names of rows are relative to. */
  baseUrl: string | undefined
  readonly #entries = new Map<string, Entry>()
  readonly #mounts: Promise<unknown>[] = []

  constructor(ctx: Context) {
    super(ctx, 'loader')
  }

  entries(): Iterable<Entry> {
    return this.#entries.values()
  }

  resolve(id: string): Entry | undefined {
    return this.#entries.get(id)
  }

  /** Imports the rows' modules side by side, then mounts them in order. Failures are kept on the entries. */
  mount(rows: readonly Row[], prefix = 'include', ctx: Context = this.ctx): Promise<Entry[]> {
    const mounting = this.#mount(rows, prefix, ctx)
    this.#mounts.push(mounting)
    return mounting
  }

  /** Resolves when every row has got as far as it can, and rejects with the error of the first that failed. */
  async await(): Promise<void> {
    await Promise.allSettled(this.#mounts)
    await this.ctx.fiber.tree.idle()
    for (const entry of this.entries()) if (hasFailed(entry)) throw failureOf(entry)
  }

  async #mount(rows: readonly Row[], prefix: string, ctx: Context): Promise<Entry[]> {
    const entries = enabledEntries(rows, prefix, ctx)
    for (const entry of entries) {
      if (this.#entries.has(entry.id)) throw new Error(`duplicate loader entry id "${entry.id}"`)
      ctx.effect(() => {
        this.#entries.set(entry.id, entry)
        return () => this.#entries.delete(entry.id)
      }, `entry ${entry.id}`)
    }
    const imports = entries.map((entry) => ({ entry, plugin: this.#importPlugin(entry.options.name) }))
    await Promise.allSettled(imports.map(({ plugin }) => plugin))
    for (const { entry, plugin } of imports) {
      try {
        entry.fiber = ctx.plugin(await plugin, interpolate({ ctx }, entry.options.config ?? {}))
      } catch (cause) {
        entry.error = cause
      }
    }
    return entries
  }

  async #importPlugin(name: string): Promise<Plugin<unknown>> {
    if (name.startsWith('korvel:')) throw new Error(`there is no built-in plugin ${name}`)
    const specifier = name.startsWith('.') ? new URL(name, this.baseUrl).href : name
    // Resolve hooks recognise plugins by this module being their importer, so the import has to stay here.
    const module: unknown = await (this.internal ? this.internal.import(specifier) : import(specifier))
    const preferred = typeof module === 'object' && module !== null && 'default' in module && module.default
    if (isPlugin(preferred)) return preferred
    if (isPlugin(module)) return module
    throw new Error(`${name} exports no plugin`)
  }
}

function enabledEntries(rows: readonly Row[], prefix: string, ctx: Context): Entry[] {
  return rows.flatMap((row, index) => {
    const id = `${prefix}:${row.id ?? `#${index}`}`
    if (interpolate({ ctx }, row.disabled)) return []
    if (isGroup(row)) return enabledEntries(row.config, id, ctx)
    if (typeof row.name !== 'string') throw new Error(`loader entry "${id}" names no plugin`)
    return [{ id, options: { ...row, name: row.name } }]
  })
}

export function hasFailed(entry: Entry): boolean {
  return 'error' in entry || entry.fiber?.state === FiberState.failed
}

export function failureOf(entry: Entry): unknown {
  return entry.fiber ? entry.fiber.error : entry.error
}

/** Throws one error that names every failed entry, if there is any. */
export function assertLoaded(name: string, entries: Iterable<Entry>): void {
  const failed = [...entries].filter(hasFailed)
  if (failed[0] === undefined) return
  const reasons = failed.map((entry) => {
    const cause = failureOf(entry)
    return `${entry.options.name} (${entry.id}): ${cause instanceof Error ? cause.message : String(cause)}`
  })
  throw new Error(`${name}: failed to load ${reasons.join('; ')}`, { cause: failureOf(failed[0]) })
}

export default Loader
