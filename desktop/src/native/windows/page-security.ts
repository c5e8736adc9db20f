import type { WebPreferences } from 'electron'

type Safeguard = 'contextIsolation' | 'nodeIntegration' | 'sandbox' | 'webSecurity'

/** What holds for every page of the application. Spelled out, so that none rests on a default. */
export const SANDBOXED_PAGE: Readonly<Required<Pick<WebPreferences, Safeguard>>> = {
  contextIsolation: true,
  nodeIntegration: false,
  sandbox: true,
  webSecurity: true,
}
