/*
 * Keeps track of which slots exist, who occupies them and which root hooks are provided. An
 * occupant can only enter a declared slot, and registering it declares its child slots in turn, so
 * the declarations form a tree under `root`. Removing an occupant ends its children's
 * declarations, and code installed through `inject` follows those changes. State sits in
 * observable stores and is replaced rather than mutated, which lets subscribers notice changes by
 * identity.
 */
import type { ReactNode } from 'react'
import type { SlotDeclaration, SlotEntry, SlotName } from './slot-types.ts'
import { createStore, type Observable, type Store } from './store.ts'

export interface Occupant extends SlotEntry {
  serial: number
  component: (props: never) => ReactNode
  injected: object | undefined
}

interface Slot {
  declaration: Store<SlotDeclaration | undefined>
  occupants: Store<readonly Occupant[]>
}

/**
 * Priority decides first and order only breaks ties: priority 0 with order 5 comes before priority
 * 1 with order 0. Full ties keep their registration order, since the sort is stable.
 */
function showingOrder({ options: a }: Occupant, { options: b }: Occupant): number {
  return (a.priority ?? 0) - (b.priority ?? 0) || (a.order ?? 0) - (b.order ?? 0)
}

export class SlotRegistry {
  readonly rootHooks = createStore<ReadonlyMap<string, Observable<unknown>>>(new Map())
  private readonly slots = new Map<string, Slot>()
  private serial = 0

  constructor() {
    // No occupant declares `root`, so without this the first registration would throw.
    this.slot('root').declaration.set({ kind: 'single', scope: 'root' })
  }

  /**
   * Creates the slot on first request, declared or not, so that others can subscribe before its
   * owner arrives. Later calls return the same stores.
   */
  slot(name: string): Slot {
    const slot: Slot = this.slots.get(name) ?? {
      declaration: createStore<SlotDeclaration | undefined>(undefined),
      occupants: createStore<readonly Occupant[]>([]),
    }
    this.slots.set(name, slot)
    return slot
  }

  register(options: SlotEntry['options'], component: Occupant['component']): () => void {
    const { declaration, occupants } = this.slot(options.name)
    if (!declaration.getSnapshot()) throw new Error(`slots: "${options.name}" is not declared`)
    const children = Object.entries(options.children ?? {})
    // Checked before anything is stored, so a registration that throws leaves the occupants and
    // declarations as they were.
    const taken = children.find(([name]) => this.slot(name).declaration.getSnapshot())
    if (taken) throw new Error(`slots: "${taken[0]}" is already declared`)

    // `inject` runs here once, and its result is reused for each drawing of the occupant.
    const occupant = { options, component, injected: options.inject?.(), serial: ++this.serial }
    occupants.set([...occupants.getSnapshot(), occupant].sort(showingOrder))
    for (const [name, child] of children) this.slot(name).declaration.set(child)
    return () => {
      // Makes a second removal harmless: by then another occupant may have declared the same
      // children, and clearing them would take away its slots.
      if (!occupants.getSnapshot().includes(occupant)) return
      occupants.set(occupants.getSnapshot().filter((other) => other !== occupant))
      for (const [name] of children) this.slot(name).declaration.set(undefined)
    }
  }

  inject(name: SlotName, install: () => () => void): () => void {
    const { declaration } = this.slot(name)
    let remove: (() => void) | undefined
    // Undoes the previous install before deciding on a new one, so at most one is in force. When
    // the declaration ends, `remove` becomes undefined and can't run twice.
    const follow = () => {
      remove?.()
      remove = declaration.getSnapshot() ? install() : undefined
    }
    // Covers a slot that is already declared; the subscription only reports later changes.
    follow()
    const unsubscribe = declaration.subscribe(follow)
    return () => {
      unsubscribe()
      remove?.()
      remove = undefined
    }
  }

  provideRoot(name: string, source: Observable<unknown>): () => void {
    const { getSnapshot: hooks, set } = this.rootHooks
    if (hooks().has(name)) throw new Error(`slots: root hook "${name}" is already provided`)
    set(new Map(hooks()).set(name, source))
    // Filters by source rather than by name, so a late removal doesn't take out another source
    // provided under the same name since.
    return () => set(new Map([...hooks()].filter(([, other]) => other !== source)))
  }
}
