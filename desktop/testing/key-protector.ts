import type { DesktopLanHttpsPrivateKeyProtector } from '../src/host/lan/certificate-types.ts'

const flip = (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0xff)

/** In place of the system's secret storage: enough to keep a key from being read as text. */
export const testKeyProtector: DesktopLanHttpsPrivateKeyProtector = {
  available: true,
  seal: flip,
  open: flip,
}
