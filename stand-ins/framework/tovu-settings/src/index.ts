import { isDeepStrictEqual } from 'node:util'
import { type Context, Service } from '@tarnel-ai/korvel'
import { BUILT_IN_NAMESPACES, type BuiltInSettings } from './namespaces.ts'
import { applyOperation, isSection, overlay, type Section, type SettingsPathOp } from './operations.ts'

export { isSection, type Section, type SettingsPathOp } from './operations.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    settings: SettingsService
  }
  interface Events {
    'settings/updated'(ns: string, value: unknown, previous: unknown): void
  }
}

/** The value of each namespace by name. Packages add theirs with `declare module`. */
export interface SettingsNamespaces extends BuiltInSettings {}

export interface SettingsOptions<T> {
  readonly applies?: 'live' | 'restart'
  /** What the composition sets: above the schema's defaults, below the user's layer. */
  readonly base?: Partial<T>
  /** Throws to refuse a complete candidate value. */
  readonly validate?: (value: T) => void
}

export interface SettingsScope<T> {
  get(): T
  /** Hears every committed change. Returns its remover. */
  watch(listener: (value: T, previous: T) => unknown): () => void
  update(patch: Partial<T>): Promise<void>
  replace(section: Partial<T>): Promise<void>
}

export interface SettingsDescriptor {
  readonly ns: string
  readonly applies: 'live' | 'restart'
  readonly base?: unknown
  /** The stored layer as it is, without defaults. */
  readonly user?: unknown
  readonly value: unknown
}

interface Namespace {
  describe(): Omit<SettingsDescriptor, 'ns' | 'user'>
  /** Throws when the layer is refused; otherwise returns the step that makes it current. */
  prepare(user: unknown): () => void
}

export abstract class SettingsService extends Service {
  readonly #namespaces = new Map<string, Namespace>()
  #document: Section = {}
  #queue: Promise<unknown> = Promise.resolve()

  constructor(ctx: Context) {
    super(ctx, 'settings')
    ctx.effect(() => () => this.#queue, 'pending settings writes')
  }

  protected abstract read(): Promise<Section>
  /** Stores what `change` makes of the namespace's stored layer, and returns the whole new document. */
  protected abstract write(ns: string, change: (stored: unknown) => Section): Promise<Section>

  override async onStart(): Promise<void> {
    await this.reload()
    for (const [ns, schema] of Object.entries(BUILT_IN_NAMESPACES)) this.register<unknown>(ns, schema)
  }

  /** A row that activates again registers again, which replaces its earlier registration. */
  register<T>(ns: string, schema: (input: unknown) => T, options: SettingsOptions<T> = {}): SettingsScope<T> {
    const { base, validate, applies = 'live' } = options
    const watchers = new Set<(value: T, previous: T) => unknown>()
    const resolve = (user: unknown): T => {
      const candidate = schema(overlay(base, user) ?? {})
      validate?.(candidate)
      return candidate
    }
    let value = this.#unlessRefused(ns, () => resolve(this.#document[ns])) ?? schema(base ?? {})
    const commit = (next: T): void => {
      const previous = value
      if (isDeepStrictEqual(next, previous)) return
      value = next
      for (const watcher of [...watchers]) {
        Promise.resolve()
          .then(() => watchers.has(watcher) && watcher(next, previous))
          .catch((cause: unknown) => this.ctx.logger.error(`a watcher of ${ns} failed:`, cause))
      }
      this.ctx.emit('settings/updated', ns, next, previous)
    }
    this.#namespaces.set(ns, {
      describe: () => ({ applies, value, ...(base && { base }) }),
      prepare: (user) => commit.bind(undefined, resolve(user)),
    })
    return {
      get: () => value,
      watch(listener) {
        watchers.add(listener)
        return () => void watchers.delete(listener)
      },
      update: (patch) => this.update(ns, patch),
      replace: (section) => this.replace(ns, section),
    }
  }

  get<Name extends string>(
    ns: Name,
  ): (Name extends keyof SettingsNamespaces ? SettingsNamespaces[Name] : unknown) | undefined
  get(ns: string): unknown {
    return this.#namespaces.get(ns)?.describe().value
  }

  describe(): SettingsDescriptor[] {
    return [...this.#namespaces].map(([ns, entry]) => ({ ns, ...entry.describe(), user: this.#document[ns] }))
  }

  /** Sets the given keys of the user's layer; an undefined value removes its key. */
  update(ns: string, patch: object): Promise<void> {
    return this.#change(ns, (stored) => ({ ...stored, ...patch }))
  }

  replace(ns: string, section: object): Promise<void> {
    return this.#change(ns, () => ({ ...section }))
  }

  /** One write: either every operation takes effect or none does. */
  mutate(ns: string, operations: readonly SettingsPathOp[]): Promise<void> {
    return this.#change(ns, (stored) => operations.reduce(applyOperation, stored))
  }

  protected reload(): Promise<void> {
    return this.#adopt(() => this.read())
  }

  async #change(ns: string, change: (stored: Section) => Section): Promise<void> {
    const namespace = this.#namespaces.get(ns)
    if (!namespace) throw new Error(`settings namespace "${ns}" is not registered`)
    await this.#adopt(() =>
      this.write(ns, (stored) => {
        const next: Section = JSON.parse(JSON.stringify(change(isSection(stored) ? stored : {})))
        namespace.prepare(next)
        return next
      }),
    )
  }

  /** Reads and writes take turns, so that an older document never replaces a newer one. */
  #adopt(obtain: () => Promise<Section>): Promise<void> {
    const turn = this.#queue.then(obtain).then((document) => {
      const previous = this.#document
      this.#document = document
      for (const [ns, namespace] of this.#namespaces) {
        if (isDeepStrictEqual(document[ns], previous[ns])) continue
        this.#unlessRefused(ns, () => namespace.prepare(document[ns]))?.()
      }
    })
    this.#queue = turn.catch(() => {})
    return turn
  }

  #unlessRefused<T>(ns: string, resolve: () => T): T | undefined {
    try {
      return resolve()
    } catch (cause) {
      this.ctx.logger.warn(`the stored settings of ${ns} are refused: ${String(cause)}`)
      return undefined
    }
  }
}
