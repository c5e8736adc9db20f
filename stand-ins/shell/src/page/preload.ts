/*
 * Runs a bridge script inside a function that supplies its `require`, `process`, `module` and
 * `exports`. Outgoing sends and invokes leave through `send`; the returned receiver feeds events
 * to the registered listeners and settles the invoke that a result names. The script runs to its
 * end before the receiver is returned, so listeners it adds at once are in place for the first
 * message.
 */
import type { MainMessage, Send } from './messages.ts'

type Script = (require: (name: string) => object, process: object, module: object, exports: object) => void
type Listener = (event: object, ...args: unknown[]) => void

/** Runs a bridge script with what a sandboxed one gets, and returns the receiver of the main process's messages. */
export function runPreload(
  script: Script,
  send: Send,
  exposeInMainWorld: Electron.ContextBridge['exposeInMainWorld'],
  platform: string,
): (message: MainMessage) => void {
  const calls = new Map<string, PromiseWithResolvers<unknown>>()
  // Removal replaces this array instead of changing it, so a listener that removes itself during
  // an event does not make the loop skip the next one.
  let listeners: { channel: string; listener: Listener }[] = []

  const complete = (name: string, members: object) =>
    new Proxy(members, {
      get(target, key) {
        // Symbols and `__esModule` are probed by the language and by module interop, so they must
        // read as undefined rather than throw.
        if (typeof key === 'symbol' || key in target || key === '__esModule') return Reflect.get(target, key)
        throw new Error(`The shell stand-in does not implement ${name}.${key}`)
      },
    })

  const off = (channel: string, listener: Listener) => {
    // Drops every registration of this pair, even if the listener was added twice.
    listeners = listeners.filter((entry) => entry.channel !== channel || entry.listener !== listener)
  }
  const ipcRenderer = {
    on: (channel: string, listener: Listener) => void listeners.push({ channel, listener }),
    off,
    removeListener: off,
    send: (channel: string, ...args: unknown[]) => send({ type: 'send', channel, args }),
    invoke(channel: string, ...args: unknown[]) {
      // Random, so that a late answer to an earlier document matches nothing.
      const id = String(Math.random())
      const call = Promise.withResolvers()
      // Stored before sending, so that the answer finds its call however soon it comes.
      calls.set(id, call)
      send({ type: 'invoke', id, channel, args })
      return call.promise
    },
  } satisfies Partial<Record<keyof Electron.IpcRenderer, unknown>>

  const electron = complete('electron', {
    contextBridge: complete('contextBridge', { exposeInMainWorld }),
    ipcRenderer: complete('ipcRenderer', ipcRenderer),
    webUtils: complete('webUtils', {}),
  })
  const require = (name: string) => {
    if (name === 'electron' || name === 'electron/renderer') return electron
    throw new Error(`module not found: ${name}`)
  }
  const exports = {}
  script(require, complete('process', { platform, type: 'renderer' }), { exports }, exports)

  return (message) => {
    if (message.type === 'event') {
      for (const { channel, listener } of listeners)
        if (channel === message.channel) listener({}, ...message.args)
      return
    }
    // An absent error means success, even when the value is undefined. An id that is not waiting
    // is ignored.
    if (message.error === undefined) calls.get(message.id)?.resolve(message.value)
    else calls.get(message.id)?.reject(new Error(message.error))
    calls.delete(message.id)
  }
}
