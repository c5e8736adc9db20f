import { useSyncExternalStore } from 'react'

/** A value that is replaced whole and can be watched. Both members work detached from their object. */
export interface Observable<Value> {
  getSnapshot: () => Value
  subscribe: (listener: () => void) => () => void
}

export interface Store<Value> extends Observable<Value> {
  set: (value: Value) => void
}

export function createStore<Value>(initial: Value): Store<Value> {
  let current = initial
  const listeners = new Set<() => void>()
  return {
    getSnapshot: () => current,
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    set(value) {
      if (Object.is(value, current)) return
      current = value
      for (const listener of [...listeners]) listener()
    },
  }
}

export function useObservable<Value>(source: Observable<Value>): Value {
  return useSyncExternalStore(source.subscribe, source.getSnapshot)
}
