import { useCallback, useSyncExternalStore } from 'react'

/** A value that is replaced whole, so that React can compare it by identity. */
export interface Observable<Value> {
  getSnapshot(): Value
  subscribe(listener: () => void): () => void
}

/** Listeners run in the order in which they were added, before `set` returns. One that fails stops nobody. */
export function createStore<Value>(initial: Value) {
  let current = initial
  const listeners = new Set<() => void>()
  return {
    getSnapshot: () => current,
    subscribe(listener: () => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    set(value: Value): void {
      current = value
      for (const listener of [...listeners]) {
        try {
          listener()
        } catch (cause) {
          reportError(cause)
        }
      }
    },
  }
}

export function useStore<Value>(source: Observable<Value>): Value {
  const subscribe = useCallback((listener: () => void) => source.subscribe(listener), [source])
  return useSyncExternalStore(subscribe, () => source.getSnapshot())
}
