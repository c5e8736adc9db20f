/// <reference path="./assets.d.ts" />
import type { ClientContext, PerPlugin } from '@tarnel-ai/tovu-web-frontend/types'
import { createRoot } from 'react-dom/client'
import { addStyles } from './primitives.tsx'
import { slotRenderer, type Translations } from './render.tsx'
import { SlotRegistry } from './slot-registry.ts'
import type { SlotsService } from './slot-types.ts'
import styles from './styles.scss'

export * from './primitives.tsx'
export * from './slot-types.ts'
export * from './store.ts'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    slots: SlotsService
    uiRenderer: UiRenderer
  }
}

export interface UiRenderer {
  /** Draws the slot `root` into the element, in place of what it held, and returns the unmounting. */
  mount(element: HTMLElement, translations: Translations): () => void
}

/**
 * Wraps the registry for one plugin. Each call that installs something runs as an effect of `ctx`,
 * which ties its removal to that plugin; the registry itself is shared and knows nothing of
 * plugins.
 */
function slotsFor(registry: SlotRegistry, ctx: ClientContext): SlotsService & PerPlugin<SlotsService> {
  const owned = (install: () => () => void) => {
    const dispose = ctx.effect(install)
    // Lets the caller remove a registration early; `void` drops whatever the disposal returns, to
    // fit the `() => void` signature.
    return () => void dispose()
  }
  return {
    register: (options, occupant) => owned(() => registry.register(options, occupant)),
    inject: (name, install) => owned(() => registry.inject(name, install)),
    // Hands out the store's own list rather than a copy, so its identity can be compared between
    // calls.
    entries: (name) => registry.slot(name).occupants.getSnapshot(),
    subscribe: (name, listener) => owned(() => registry.slot(name).occupants.subscribe(listener)),
    provideRoot: (name, source) => owned(() => registry.provideRoot(name, source)),
    // Same registry, but effects now belong to the given plugin's context.
    forPlugin: (plugin) => slotsFor(registry, plugin),
  }
}

export function apply(ctx: ClientContext): void {
  // Both services below close over this one registry, so whatever plugins register through `slots`
  // is what `mount` draws.
  const registry = new SlotRegistry()
  ctx.effect(() => addStyles(styles))
  ctx.provide('slots', slotsFor(registry, ctx))
  ctx.provide('uiRenderer', {
    mount(element, translations) {
      const root = createRoot(element)
      // The renderer is made once per mount. It defines its own component types, and making it
      // again for a redraw would have React discard the whole tree with its state.
      root.render(slotRenderer(registry, translations)('root', {}))
      return () => root.unmount()
    },
  })
}
