/**
 * One end of the bridge between a page's world and its bridge script's. A DOM event crosses between the two
 * at once and as a copy, so a call can return its result. Functions and promises cross as numbers.
 * Returns the function that defines a global in the other world.
 */
export function connectWorlds(incoming: string, outgoing: string): (name: string, value: unknown) => void {
  type Packed =
    | { kind: 'value'; value: unknown }
    | { kind: 'array'; items: Packed[] }
    | { kind: 'object'; entries: [string, Packed][] }
    | { kind: 'function' | 'promise'; id: number }
  type Message =
    | { type: 'define'; name: string; value: Packed }
    | { type: 'call'; id: number; args: Packed[] }
    | { type: 'return' | 'throw'; value: Packed }

  // An id is an index into this list. Nothing is removed, so an id stays valid for as long as the
  // world lives.
  const lent: CallableFunction[] = []
  // The latest reply from the other end, left here by the listener for the `call` that is waiting
  // in `unpack`.
  let outcome: Message | undefined

  const post = (detail: Message) => dispatchEvent(new CustomEvent(outgoing, { detail }))
  const lend = (callable: CallableFunction) => lent.push(callable) - 1

  function pack(value: unknown): Packed {
    if (typeof value === 'function') return { kind: 'function', id: lend(value) }
    if (value instanceof Promise) {
      // A promise is lent as a function that takes resolve and reject, so following it is an
      // ordinary call across the bridge.
      const follow = (resolve: () => void, reject: () => void) => void value.then(resolve, reject)
      return { kind: 'promise', id: lend(follow) }
    }
    if (Array.isArray(value)) return { kind: 'array', items: value.map(pack) }
    // Only plain objects are taken apart: `{ a: [1] }` becomes an entry `a` holding an array of
    // one value. Class instances, errors among them, go on whole as a value.
    if (value instanceof Object && Object.getPrototypeOf(value) === Object.prototype) {
      return { kind: 'object', entries: Object.entries(value).map(([key, item]) => [key, pack(item)]) }
    }
    return { kind: 'value', value }
  }

  function unpack(packed: Packed): unknown {
    if (packed.kind === 'value') return packed.value
    if (packed.kind === 'array') return packed.items.map(unpack)
    if (packed.kind === 'object')
      return Object.fromEntries(packed.entries.map(([key, item]) => [key, unpack(item)]))
    const call = (...args: unknown[]) => {
      // Dispatch is synchronous: the other end has run the callable and posted its reply before
      // this returns. Nested calls have finished by then too, so `outcome` belongs to this call.
      post({ type: 'call', id: packed.id, args: args.map(pack) })
      if (outcome?.type === 'throw') throw unpack(outcome.value)
      return outcome?.type === 'return' ? unpack(outcome.value) : undefined
    }
    // The Promise constructor passes resolve and reject to `call`, which lends them to the other
    // end in turn.
    return packed.kind === 'function' ? call : new Promise(call)
  }

  addEventListener(incoming, (event) => {
    if (!(event instanceof CustomEvent)) return
    const message: Message = event.detail
    if (message.type === 'define') {
      // Without `writable` or `configurable`, the global can be neither reassigned nor redefined.
      // The freeze covers the top level only.
      Object.defineProperty(window, message.name, {
        value: Object.freeze(unpack(message.value)),
        enumerable: true,
      })
    } else if (message.type === 'call') {
      try {
        const callable = lent[message.id]
        post({
          type: 'return',
          value: pack(callable && Reflect.apply(callable, undefined, message.args.map(unpack))),
        })
      } catch (error) {
        post({ type: 'throw', value: pack(error) })
      }
    } else outcome = message
  })

  return (name, value) => void post({ type: 'define', name, value: pack(value) })
}
