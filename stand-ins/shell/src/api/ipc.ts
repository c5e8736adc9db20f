/*
 * Keeps at most one request handler per channel, in a map that other code can read, beside the
 * ordinary events of the emitter.
 */
import { EventEmitter } from 'node:events'
import { completeClass, type Subset } from './surface.ts'

type Handler = (event: object, ...args: unknown[]) => unknown

export class IpcMain extends EventEmitter implements Subset<Electron.IpcMain, 'handle'> {
  readonly handlers = new Map<string, Handler>()

  handle(channel: string, handler: Handler): void {
    // To replace a handler, call `removeHandler` first.
    if (this.handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    this.handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    this.handlers.delete(channel)
  }
}

completeClass(IpcMain)
export const ipcMain = new IpcMain()
