// What an application shows outside its windows. Nothing is drawn: the control socket reports and clicks it.
import { EventEmitter } from 'node:events'
import { app } from './app.ts'
import type { Menu } from './menu.ts'
import { records } from './records.ts'
import { completeClass, destroyedError, type Subset } from './surface.ts'

export class Tray extends EventEmitter implements Subset<Electron.Tray, 'setContextMenu'> {
  menu: Menu | null = null

  constructor(image: Electron.NativeImage | string) {
    super()
    app.assertReady('Tray')
    // This must precede setImage, whose #assertAlive treats a tray as alive only while
    // records.trays holds it. In the other order the constructor would throw the destroyed error
    // on itself.
    records.trays.push(this)
    this.setImage(image)
  }

  setImage(image: Electron.NativeImage | string): void {
    this.#assertAlive()
    records.settings.trayImage = image
  }

  setToolTip(toolTip: string): void {
    this.#assertAlive()
    records.settings.trayToolTip = toolTip
  }

  setContextMenu(menu: Menu | null): void {
    this.#assertAlive()
    this.menu = menu
  }

  destroy(): void {
    // The list is the only mark of life: once filtered out, the setters throw and isDestroyed
    // gives true. A second call finds nothing to remove and does not throw.
    records.trays = records.trays.filter((tray) => tray !== this)
  }

  isDestroyed(): boolean {
    return !records.trays.includes(this)
  }

  #assertAlive(): void {
    if (this.isDestroyed()) throw destroyedError()
  }
}

export class Notification extends EventEmitter implements Subset<Electron.Notification> {
  title: string
  body: string

  static isSupported(): boolean {
    return true
  }

  constructor({ title = '', body = '' }: Electron.NotificationConstructorOptions = {}) {
    super()
    app.assertReady('Notification')
    this.title = title
    this.body = body
  }

  show(): void {
    // Recording comes first, so a 'show' listener already finds this notification in the records.
    // Showing it twice records it twice, and close leaves the entries in place.
    records.notifications.push(this)
    this.emit('show')
  }

  close(): void {
    this.emit('close')
  }
}

completeClass(Tray)
completeClass(Notification)
