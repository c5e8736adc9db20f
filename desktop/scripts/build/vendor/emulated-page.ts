import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type DOMWindow, JSDOM } from 'jsdom'

const ignore = () => {}

export function fixture(name: string): string {
  return readFileSync(join(import.meta.dirname, 'fixtures', name), 'utf8')
}

export function addElement(parent: Element, tag: 'script' | 'style', textContent: string): void {
  parent.append(Object.assign(parent.ownerDocument.createElement(tag), { textContent }))
}

/** A page in the loader's queue phase, in which every request is answered with the given vendor core. */
export function emulatedPage(core: string, status = 200): DOMWindow {
  const { window } = new JSDOM('<!doctype html><body><div id="root"></div></body>', {
    url: 'http://127.0.0.1/',
    runScripts: 'dangerously',
  })
  // Roughly one frame at 60 Hz. Handles come from `setTimeout`, which is why cancelling goes
  // through `clearTimeout`.
  window.requestAnimationFrame = (callback) => window.setTimeout(() => callback(window.performance.now()), 16)
  window.cancelAnimationFrame = (handle) => window.clearTimeout(handle)
  Object.assign(window, {
    ResizeObserver:
      window.ResizeObserver ??
      class {
        observe = ignore
        unobserve = ignore
        disconnect = ignore
      },
    matchMedia:
      window.matchMedia ??
      (() => ({ matches: false, addEventListener: ignore, removeEventListener: ignore })),
    XMLHttpRequest: class {
      /**
       * The right-hand side is the function's parameter, not the field, so a caller can pass 404
       * to try a failed load.
       */
      status = status
      responseText = core
      /**
       * Nothing is sent: the answer is in place from construction, as a synchronous request needs.
       */
      open = ignore
      send = ignore
    },
  })
  addElement(window.document.head, 'script', fixture('queue-facade.js'))
  return window
}
