import { DEFAULT_DESKTOP_BRANDING, type DesktopBranding } from '../contracts/branding.ts'

export { DEFAULT_DESKTOP_BRANDING, displayDesktopBrandingName } from '../contracts/branding.ts'

/** The Host's effective branding. In this edition it is the built-in one, for the whole life of the process. */
export function desktopBrandingSnapshot(): DesktopBranding {
  return DEFAULT_DESKTOP_BRANDING
}
