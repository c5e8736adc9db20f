/*
 * Models the content area of a window as an ordered list of views, each with a WebContents of its
 * own. A view keeps its rectangle itself and passes only the size on to its page.
 */
import { EventEmitter } from 'node:events'
import { completeClass, type Subset } from './surface.ts'
import { WebContents } from './web-contents.ts'

/** A window's content area. It keeps the order of its views; each of them is a page of its own. */
export class View {
  children: WebContentsView[] = []

  addChildView(view: WebContentsView, index = this.children.length): void {
    // Removing first makes a second add a move, not a duplicate. The default index is taken before
    // that: re-adding one of three views gives index 3 on a list of two, which splice clamps to
    // the end.
    this.removeChildView(view)
    this.children.splice(index, 0, view)
  }

  removeChildView(view: WebContentsView): void {
    this.children = this.children.filter((child) => child !== view)
  }
}

export class WebContentsView extends EventEmitter implements Subset<Electron.WebContentsView, 'webContents'> {
  readonly webContents: WebContents
  #bounds: Electron.Rectangle = { x: 0, y: 0, width: 0, height: 0 }

  constructor({ webPreferences }: Electron.WebContentsViewConstructorOptions = {}) {
    super()
    this.webContents = new WebContents(webPreferences)
  }

  getBounds(): Electron.Rectangle {
    return { ...this.#bounds }
  }

  setBounds(bounds: Electron.Rectangle): void {
    // Copied here and again in getBounds, so a caller that alters its rectangle cannot change the
    // view without the page being told.
    this.#bounds = { ...bounds }
    this.webContents.page.present({ width: bounds.width, height: bounds.height })
  }

  setBackgroundColor(background: string): void {
    this.webContents.page.present({ background })
  }
}

completeClass(View)
completeClass(WebContentsView)
