/*
 * Mounts the title bar with the bridge found on `window`, which has to be there before this module
 * runs, because it is read just once.
 */
import {
  COMPATIBILITY_CHROME_BRIDGE,
  type CompatibilityChromeBridge,
} from '../../contracts/compatibility-chrome.ts'
import { mountNativePage } from '../shared/mount-page.tsx'
import { CompatibilityChrome } from './chrome.tsx'

declare global {
  interface Window {
    readonly [COMPATIBILITY_CHROME_BRIDGE]: CompatibilityChromeBridge
  }
}

mountNativePage(
  'tovu-desktop: missing chrome root',
  <CompatibilityChrome bridge={window[COMPATIBILITY_CHROME_BRIDGE]} />,
)
