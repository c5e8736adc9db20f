// When the computer gets or loses an address, Chromium drops the requests that are waiting, those to this computer
// too. A page that is just loading then lacks scripts or styles for good, so it loads itself again. An answer such
// as 404 stays what it is.
import type { IndexInjection } from '@tarnel-ai/tovu-host-webserver'
import { DESKTOP_BOOT_RELOAD } from '../../contracts/boot-reload.ts'

const MAX_RELOADS = 8

const SCRIPT = `(() => {
  // Only this script's own reloads find a count: with any other load the budget is whole again.
  const key = 'tovu-desktop-boot-reloads'
  const reloads = Number(sessionStorage.getItem(key))
  sessionStorage.removeItem(key)

  const isUnanswered = ({ name, responseStatus }) => responseStatus === 0 && name.startsWith(location.origin + '/')
  let reloading = false
  const reload = () => {
    if (reloading || reloads >= ${MAX_RELOADS}) return reloading
    reloading = performance.getEntriesByType('resource').some(isUnanswered)
    if (reloading) {
      sessionStorage.setItem(key, reloads + 1)
      location.reload()
    }
    return reloading
  }
  window.${DESKTOP_BOOT_RELOAD} = reload
  addEventListener('error', ({ target }) => {
    // Whatever a page loads later, somebody may be at work in it.
    if (document.readyState !== 'complete' && /^(SCRIPT|LINK)$/.test(target.tagName)) reload()
  }, true)
})()`

export function desktopBootReloadInjection(): IndexInjection {
  return { kind: 'script', placement: 'head', text: SCRIPT }
}
