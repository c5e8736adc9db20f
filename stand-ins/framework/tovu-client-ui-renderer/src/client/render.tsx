/*
 * Turns the slot registry into React output. `renderSlot` creates a render point, which subscribes
 * to its slot, selects the occupants to show and wraps each in its own error boundary. Every
 * occupant receives `renderSlot` in turn, so the page grows from `root` downwards through the
 * slots that occupants render. Changes to registrations, root hooks or language reach the page
 * through store subscriptions, with no new call to mount.
 */
import { Component, createElement, type FunctionComponent, type ReactNode, useSyncExternalStore } from 'react'
import type { Occupant, SlotRegistry } from './slot-registry.ts'
import type { LocaleNamespace, RenderSlot, RenderSlotOptions } from './slot-types.ts'
import { type Observable, useObservable } from './store.ts'

/** What rendering needs of the locale service. */
export interface Translations {
  language: Observable<string>
  bind(namespace: LocaleNamespace): (key: never) => string
}

/** An occupant that throws goes blank by itself and leaves the rest of the page standing. */
class Containment extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }
  static getDerivedStateFromError = () => ({ failed: true })
  override render = () => (this.state.failed ? null : this.props.children)
}

/**
 * Builds one selector hook per root source, so `panelInfo` becomes `usePanelInfo`. The selected
 * value is compared by identity: a selector that builds a new object on each call would never
 * settle and would make React redraw without end.
 */
function hookProps(hooks: ReadonlyMap<string, Observable<unknown>>): object {
  return Object.fromEntries(
    [...hooks].map(([name, source]) => {
      const useRootHook = (select: (value: unknown) => unknown) =>
        useSyncExternalStore(source.subscribe, () => select(source.getSnapshot()))
      return [`use${name.charAt(0).toUpperCase()}${name.slice(1)}`, useRootHook]
    }),
  )
}

/**
 * The components are defined inside so that they close over the registry and translations. Their
 * identity lasts as long as this one call's result, so call it once per mounted tree.
 */
export function slotRenderer(registry: SlotRegistry, translations: Translations): RenderSlot {
  function OccupantView({ occupant, props }: { occupant: Occupant; props: object }) {
    // The value is not used; subscribing redraws the occupant on a language change, so its calls
    // to `t` run again.
    useObservable(translations.language)
    const hooks = hookProps(useObservable(registry.rootHooks))
    const { locale } = occupant.options
    // Later spreads win: an injected value replaces a slot prop, a hook or `t` of the same name.
    const all = {
      ...props,
      ...hooks,
      renderSlot,
      t: locale && translations.bind(locale),
      ...occupant.injected,
    }
    // `register` has checked the occupant against exactly these props.
    return createElement(occupant.component as FunctionComponent<object>, all)
  }

  function RenderPoint({
    name,
    props,
    options,
  }: {
    name: string
    props: object
    options: RenderSlotOptions
  }) {
    const slot = registry.slot(name)
    // A slot nobody has declared yet counts as not being a list; its stores exist anyway, so this
    // point redraws once it is declared or occupied.
    const isList = useObservable(slot.declaration)?.kind === 'list'
    // The asked key is matched against `id` in a list and `key` elsewhere. Without one, every
    // occupant passes.
    const asked = useObservable(slot.occupants).filter(
      (occupant) => options.key === undefined || options.key === occupant.options[isList ? 'id' : 'key'],
    )
    // Outside a list only the first in showing order is drawn. The serial as key gives a newly
    // registered occupant a fresh boundary, so an earlier crash doesn't blank it.
    const shown = (isList ? asked : asked.slice(0, 1)).map((occupant) => (
      <Containment key={occupant.serial}>
        <OccupantView occupant={occupant} props={props} />
      </Containment>
    ))
    // An occupant that threw still counts as shown, so the fallback does not take its place.
    return <div data-slot={name}>{shown.length > 0 ? shown : options.fallback}</div>
  }

  const renderSlot: RenderSlot = (name, props, options = {}) => (
    <RenderPoint name={name} props={props} options={options} />
  )
  return renderSlot
}
