import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DesktopTrayItem, DesktopTraySubmenuItem } from '../../contracts/runtime.ts'
import type { HostEnd, TrayEntryRecord, TrayId, TrayItemRecord } from '../channel/methods.ts'

const ITEM_INDEX = -1

/** One tray item of the Host: its commands stay here, and the main process gets what to show. */
export class HostTrayItem {
  readonly #rpc: HostEnd
  readonly #id: TrayId
  readonly #item: DesktopTrayItem
  readonly #handlers: (() => void)[] = []

  constructor(rpc: HostEnd, id: TrayId, item: DesktopTrayItem) {
    this.#rpc = rpc
    this.#id = id
    this.#item = item
  }

  /** Sends the item as it is now, and serves its entries in place of the previous ones. */
  publish(): Promise<void> {
    this.#stopServing()
    const { id, group, order, native } = this.#item
    const record: TrayItemRecord = {
      ...this.#serve(this.#item, ITEM_INDEX),
      id,
      group,
      order,
      native,
      submenu: this.#item.submenu?.().map((entry, index) => this.#serve(entry, index)),
    }
    return this.#rpc.call('tray:set', [this.#id, record])
  }

  withdraw(): Promise<void> {
    this.#stopServing()
    return this.#rpc.call('tray:dispose', [this.#id])
  }

  #serve(entry: DesktopTraySubmenuItem, index: number): TrayEntryRecord {
    const method = `${this.#id}:${index}` as const
    const invoke = async () => {
      // A result and this click can arrive in one batch; the code waiting for that result goes first.
      await nextTurn()
      await entry.invoke()
    }
    this.#handlers.push(this.#rpc.handle(method, invoke))
    return {
      label: entry.label(),
      enabled: entry.enabled?.() ?? true,
      checked: entry.checked?.() ?? false,
      type: entry.type,
      method,
    }
  }

  #stopServing(): void {
    for (const unregister of this.#handlers.splice(0)) unregister()
  }
}
