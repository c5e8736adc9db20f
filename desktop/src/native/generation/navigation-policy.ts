/*
 * Guards the ways out of one page. A request for a new window is denied and its link, if
 * outwardLink gives one, goes to the operating system; main-frame navigations and redirects to
 * another origin are cancelled.
 */
import { type Event, shell, type WebContents } from 'electron'
import type { LogError } from '../../base/error-log.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { listen } from '../../local-windows/listen.ts'
import { outwardLink } from '../../local-windows/page-security.ts'

/** Keeps the product page on the Host's origin, and hands its links to the system instead of opening windows. */
export function installNavigationPolicy(
  renderer: WebContents,
  origin: string,
  logError: LogError,
): () => void {
  renderer.setWindowOpenHandler(({ url }) => {
    const link = outwardLink(url)
    if (link) {
      shell
        .openExternal(link)
        .catch((cause: unknown) => logError(`failed to open external link: ${errorMessage(cause)}`))
    }
    return { action: 'deny' }
  })
  const stayOnOrigin = (event: Event<{ url: string; isMainFrame: boolean }>) => {
    // An address that does not parse yields undefined, which differs from the origin, so it is
    // stopped too.
    if (event.isMainFrame && URL.parse(event.url)?.origin !== origin) event.preventDefault()
  }
  return listen(renderer, { 'will-navigate': stayOnOrigin, 'will-redirect': stayOnOrigin })
}
