import {
  DEFAULT_DESKTOP_BRANDING,
  type DesktopBranding,
  parseBrandingPayload,
  shouldPersistBranding,
} from '../../contracts/branding.ts'
import { createStore } from '../page/store.ts'

const store = createStore(DEFAULT_DESKTOP_BRANDING)

export const { getSnapshot: desktopBrandingSnapshot, subscribe: subscribeDesktopBranding } = store

/** Takes an untrusted payload as the page's branding, if it is usable and newer. */
export function notifyBrandingIfForward(payload: unknown): DesktopBranding | undefined {
  const branding = parseBrandingPayload(payload)
  if (!branding || !shouldPersistBranding(desktopBrandingSnapshot(), branding)) return undefined
  store.set(branding)
  return branding
}
