import type { ReactNode } from 'react'
import type { Observable } from './store.ts'

/** Slot name to the props that its owner hands to every occupant. Each package adds the slots it owns. */
export interface SlotMap {
  root: object
}

/** Page-wide facts that every occupant can read: `panelInfo` arrives as the hook `usePanelInfo`. */
// biome-ignore lint/suspicious/noEmptyInterface: filled in by the packages that provide a hook
export interface RootHooks {}

/** Locale namespace to the keys of its texts. Each package adds its own. */
// biome-ignore lint/suspicious/noEmptyInterface: filled in by the packages that have texts
export interface LocaleMap {}

export type SlotName = keyof SlotMap
export type LocaleNamespace = keyof LocaleMap
export type Translate<Namespace extends LocaleNamespace> = (key: LocaleMap[Namespace]) => string

export interface SlotDeclaration {
  /** `single` shows the lowest `priority`, `keyed` the entry with the asked `key`, `list` all by `order`. */
  kind: 'single' | 'keyed' | 'list'
  scope: 'root' | 'session'
}

export interface RenderSlotOptions {
  /** Picks the entry of a keyed slot by its `key`, or one entry of a list by its `id`. */
  key?: string
  /** Shown while nothing occupies the slot. */
  fallback?: ReactNode
}

export type RenderSlot = <Name extends SlotName>(
  name: Name,
  props: SlotMap[Name],
  options?: RenderSlotOptions,
) => ReactNode

type HookProps = {
  [Name in keyof RootHooks as `use${Capitalize<Name>}`]: <Picked>(
    select: (value: RootHooks[Name]) => Picked,
  ) => Picked
}

/** What an occupant of the slot receives, besides `t` and its injected values. */
export type SlotProps<Name extends SlotName> = SlotMap[Name] & HookProps & { renderSlot: RenderSlot }

export type LocaleProps<Namespace extends LocaleNamespace> = [Namespace] extends [never]
  ? object
  : { t: Translate<Namespace> }

export interface SlotOptions<Name extends SlotName, Namespace extends LocaleNamespace, Injected> {
  name: Name
  id?: string
  key?: string
  order?: number
  priority?: number
  label?: () => string
  locale?: Namespace
  /** The slots that this occupant renders. A slot has one declarer. */
  children?: Partial<Record<SlotName, SlotDeclaration>>
  /** Called once, at registration. */
  inject?: () => Injected
}

export interface SlotEntry {
  options: SlotOptions<SlotName, LocaleNamespace, object>
}

/** Whatever a plugin registers here ends with that plugin at the latest. */
export interface SlotsService {
  /** Fails while the slot is not declared. */
  register<
    Name extends SlotName,
    Namespace extends LocaleNamespace = never,
    Injected extends object = object,
  >(
    options: SlotOptions<Name, Namespace, Injected>,
    occupant: NoInfer<(props: SlotProps<Name> & LocaleProps<Namespace> & Injected) => ReactNode>,
  ): () => void
  /** Runs `install` whenever the slot becomes declared, and its result when the declaration ends. */
  inject(name: SlotName, install: () => () => void): () => void
  /** In the order shown; the same list until the slot changes. */
  entries(name: SlotName): readonly SlotEntry[]
  subscribe(name: SlotName, listener: () => void): () => void
  provideRoot<Name extends keyof RootHooks>(name: Name, source: Observable<RootHooks[Name]>): () => void
}
