/*
 * Builds the two access parts of a generation from its prepared profile: the browser access, which
 * carries the renderer token, and the LAN HTTPS runtime, which gets the profile's addresses and
 * the certificate callback.
 */
import { desktopBrowserAccessAvailable } from '../../contracts/network-access.ts'
import type { PreparedDesktopProfile } from '../../profiles/composition/prepared-profile.ts'
import type { DesktopLanHttpsCertificateResult } from '../lan/certificate-types.ts'
import { DesktopLanHttpsRuntime } from '../lan/runtime.ts'
import { createDesktopBrowserAccess, type DesktopBrowserAccess } from '../web/browser-access.ts'

/** The two things that decide who reaches a generation. */
export interface GenerationAccess {
  readonly browserAccess: DesktopBrowserAccess
  readonly lanHttps: DesktopLanHttpsRuntime
}

export function generationAccess(
  { mode, openBrowser, lanAddresses }: PreparedDesktopProfile,
  rendererToken: string,
  prepareCertificate: () => Promise<DesktopLanHttpsCertificateResult>,
): GenerationAccess {
  // Browser access needs both conditions: with openBrowser true in a mode that does not offer it,
  // the first argument is still false.
  return {
    browserAccess: createDesktopBrowserAccess(
      desktopBrowserAccessAvailable(mode) && openBrowser,
      rendererToken,
    ),
    lanHttps: new DesktopLanHttpsRuntime({ addresses: lanAddresses, prepareCertificate, requestedPort: 0 }),
  }
}
