import type { WebContents, WebPreferences } from 'electron'

type Safeguard = 'contextIsolation' | 'nodeIntegration' | 'sandbox' | 'webSecurity'

/** What holds for every page of the application. Spelled out, so that none rests on a default. */
export const SANDBOXED_PAGE: Readonly<Required<Pick<WebPreferences, Safeguard>>> = {
  contextIsolation: true,
  nodeIntegration: false,
  sandbox: true,
  webSecurity: true,
}

const OUTWARD_SCHEMES = ['https:', 'http:', 'mailto:']

/** The address in its normal form, if it is one that a page may hand to the system. */
export function outwardLink(address: string): string | undefined {
  const url = URL.parse(address)
  return url && OUTWARD_SCHEMES.includes(url.protocol) ? url.href : undefined
}

/** Takes from a page two powers that Electron gives it by default. */
export function restrainPage(page: WebContents): void {
  // An objection in `beforeunload` would silently refuse a reload, or keep a user's page up after their sign-out.
  page.on('will-prevent-unload', (event) => event.preventDefault())
  // Any frame could start any of the system's handlers, by navigating to its scheme.
  page.session.setPermissionRequestHandler((_page, permission, answer, details) => {
    if (permission !== 'openExternal') return answer(true)
    answer('externalURL' in details && outwardLink(details.externalURL ?? '') !== undefined)
  })
}
