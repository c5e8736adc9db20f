import type { EventEmitter } from 'node:events'
import { unsupported } from '../unsupported.ts'

/**
 * Some of an Electron interface: each member that is present has Electron's type.
 * `Linked` names the members that take or give another stand-in object, which is itself only a subset.
 */
export type Subset<Api, Linked extends keyof Api = never> = Partial<Omit<Api, keyof EventEmitter | Linked>>

/** What `await`, `JSON.stringify` and `inspect` ask of any object. */
const PROBES = new Set(['then', 'toJSON', 'href', 'inspect'])

/** Makes every member that the object, class or prototype lacks throw by name. */
export function complete<T extends object>(name: string, subject: T): T {
  const check = (inherited: object, key: string | symbol) => {
    if (typeof key === 'string' && !(key in inherited) && !PROBES.has(key))
      throw unsupported(`${name}.${key}`)
  }
  const parent = Object.getPrototypeOf(subject)
  // A base class must stay a constructor; a base prototype must stay in the chain, for `instanceof`.
  const guard = new Proxy<object>(typeof parent === 'function' ? parent : Object.create(parent), {
    get(inherited, key, receiver) {
      check(inherited, key)
      return Reflect.get(inherited, key, receiver)
    },
    set(inherited, key, value, receiver) {
      check(inherited, key)
      return Reflect.set(inherited, key, value, receiver)
    },
  })
  return Object.setPrototypeOf(subject, guard)
}

export function completeClass(type: { name: string; prototype: object }): void {
  complete(type.name, type)
  complete(type.name, type.prototype)
}

export function createEvent<Details extends object>(details?: Details): Electron.Event & Partial<Details> {
  const event = {
    defaultPrevented: false,
    preventDefault() {
      event.defaultPrevented = true
    },
  }
  return Object.assign(event, details)
}

/** Emits an event that listeners may prevent, and tells whether its default goes ahead. */
export function emitAllowed(emitter: EventEmitter, name: string, ...args: unknown[]): boolean {
  const event = createEvent()
  emitter.emit(name, event, ...args)
  return !event.defaultPrevented
}

export function destroyedError(): TypeError {
  return new TypeError('Object has been destroyed')
}
