// When the computer gets or loses an address, Chromium drops the requests that are waiting, those to this computer
// too. A page that is just loading then lacks scripts or styles for good, so it loads itself again. An answer such
// as 404 stays what it is.
import type { IndexInjection } from '@tarnel-ai/tovu-host-webserver'
import { DESKTOP_BOOT_RELOAD } from '../../contracts/boot-reload.ts'

/** Leaves the last load enough of the 30 s in which a start must hear from its page. */
const PATIENCE_MS = 8000

const SCRIPT = `(() => {
  // Only this script's own reloads find the time of the first one: any other load may be repeated afresh.
  const key = 'tovu-desktop-boot-reload'
  const first = Number(sessionStorage.getItem(key))
  sessionStorage.removeItem(key)

  const isUnanswered = ({ name, responseStatus }) => responseStatus === 0 && name.startsWith(location.origin + '/')
  let reloading = false
  const reload = (requests = performance.getEntriesByType('resource')) => {
    // The clock may be set, either way, when the network arrives.
    if (reloading || (first && Math.abs(Date.now() - first) > ${PATIENCE_MS})) return reloading
    reloading = requests.some(isUnanswered)
    if (reloading) {
      sessionStorage.setItem(key, first || Date.now())
      location.reload()
    }
    return reloading
  }
  window.${DESKTOP_BOOT_RELOAD} = reload
  addEventListener('error', ({ target }) => {
    // Whatever a page loads later, somebody may be at work in it. Other requests may have been given up on purpose.
    if (document.readyState !== 'complete' && /^(SCRIPT|LINK)$/.test(target.tagName))
      reload(performance.getEntriesByName(target.src ?? target.href))
  }, true)
})()`

export function desktopBootReloadInjection(): IndexInjection {
  return { kind: 'script', placement: 'head', text: SCRIPT }
}
