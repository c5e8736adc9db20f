/*
 * Keeps a record of a page's frames, with address, origin and parent, under Chromium's frame ids.
 * `reset` must come first, to tie the main frame's id to the lasting `main` object. Lookups create
 * what they do not know, so events may arrive in any order, and `commit` later fills in the
 * details.
 */
import type { Protocol } from '#devtools-protocol'
import { completeClass, type Subset } from '../api/surface.ts'

export class Frame implements Subset<Electron.WebFrameMain, 'parent' | 'top'> {
  url = ''
  origin = 'null'
  detached = false
  parent: Frame | null

  constructor(parent: Frame | null) {
    this.parent = parent
  }

  get top(): Frame {
    return this.parent?.top ?? this
  }

  isDestroyed(): boolean {
    return this.detached
  }
}

completeClass(Frame)

/** The frames of one page. Its main frame is the same object for as long as the page lives. */
export class FrameTree {
  readonly main = new Frame(null)
  readonly #byId = new Map<string, Frame>()

  reset(mainId: string): void {
    this.#byId.clear()
    this.#byId.set(mainId, this.main)
  }

  /** A frame's first request can be reported before the frame is. */
  get(id: string): Frame {
    // Its parent is taken to be the main frame until `commit` names another.
    const frame = this.#byId.get(id) ?? new Frame(this.main)
    this.#byId.set(id, frame)
    return frame
  }

  withOrigin(origin: string | undefined): Frame | undefined {
    return [...this.#byId.values()].find((frame) => frame.origin === origin)
  }

  commit({
    id,
    parentId,
    url,
    urlFragment = '',
    unreachableUrl,
    securityOrigin,
  }: Protocol.Page.Frame): Frame {
    const frame = this.get(id)
    if (parentId) frame.parent = this.get(parentId)
    // A failed load keeps the address that was wanted, not that of the error page.
    frame.url = unreachableUrl ?? url + urlFragment
    this.setOrigin(id, securityOrigin)
    return frame
  }

  setOrigin(id: string, origin: string): void {
    // Other origins, opaque ones included, become the string `null`.
    this.get(id).origin = /^(https?|file):/.test(origin) ? origin : 'null'
  }

  detach(id: string): void {
    this.get(id).detached = true
    this.#byId.delete(id)
  }
}
