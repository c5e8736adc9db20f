import type { Send } from './messages.ts'

/** Reports what the DevTools protocol does not. */
export function observePage(send: Send, reportsSize: boolean, onDisplay: boolean): void {
  // Left alone, Chromium would offer an address of a private scheme, and all that it carries, to the desktop.
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination
    if (/^(https?|file|about|blob|data):/.test(url)) return
    event.preventDefault()
    // After the script that navigated has finished: the answer often closes its window.
    setTimeout(() => send({ type: 'navigation', url }))
  })
  if (window !== top || location.protocol === 'chrome-error:') return

  if (onDisplay) {
    addEventListener('focus', () => send({ type: 'focus', focused: true }))
    addEventListener('blur', () => send({ type: 'focus', focused: false }))
  }

  addEventListener('DOMContentLoaded', () => {
    let title = ''
    const reportTitle = () => {
      if (document.title === title) return
      title = document.title
      send({ type: 'title', title })
    }
    reportTitle()
    const everyChange = { childList: true, subtree: true, characterData: true }
    if (document.head) new MutationObserver(reportTitle).observe(document.head, everyChange)

    if (!reportsSize) return
    new ResizeObserver(() => {
      const { width, height } = document.documentElement.getBoundingClientRect()
      send({ type: 'preferred-size', size: { width: Math.ceil(width), height: Math.ceil(height) } })
    }).observe(document.documentElement)
  })
}

/** A refused `window.open` gives the page nothing. Without an opener, Chromium also holds its request back. */
export function detachOpenedWindows(): void {
  const open = window.open.bind(window)
  window.open = (url, target) => open(url, target, 'noopener')
}
