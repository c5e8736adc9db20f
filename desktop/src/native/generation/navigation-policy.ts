import { type Event, shell, type WebContents } from 'electron'
import type { LogError } from '../../base/error-log.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { listen } from '../listen.ts'

const EXTERNAL_SCHEMES = ['https:', 'http:', 'mailto:']

/** Keeps the product page on the Host's origin, and hands its links to the system instead of opening windows. */
export function installNavigationPolicy(
  renderer: WebContents,
  origin: string,
  logError: LogError,
): () => void {
  renderer.setWindowOpenHandler(({ url }) => {
    const target = URL.parse(url)
    if (target && EXTERNAL_SCHEMES.includes(target.protocol)) {
      shell
        .openExternal(target.href)
        .catch((cause: unknown) => logError(`failed to open external link: ${errorMessage(cause)}`))
    }
    return { action: 'deny' }
  })
  const stayOnOrigin = (event: Event<{ url: string; isMainFrame: boolean }>) => {
    if (event.isMainFrame && URL.parse(event.url)?.origin !== origin) event.preventDefault()
  }
  return listen(renderer, { 'will-navigate': stayOnOrigin, 'will-redirect': stayOnOrigin })
}
