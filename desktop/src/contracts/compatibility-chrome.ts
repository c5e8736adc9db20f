// The whole bridge between the compatibility chrome's page and the main process.
import type { DesktopLocale } from './locale.ts'
import type { DesktopPlatform, DesktopWindowMaterial } from './presentation.ts'

/**
 * The one list of commands. The type below is derived from it, so a command added here is at once
 * accepted by `invoke`.
 */
const COMPATIBILITY_CHROME_COMMANDS = [
  'state',
  'check-for-updates',
  'terminal',
  'restart',
  'restart-recovery',
  'reload',
  'developer',
  'expand',
  'collapse',
] as const
export type CompatibilityChromeCommand = (typeof COMPATIBILITY_CHROME_COMMANDS)[number]

export const COMPATIBILITY_CHROME_BRIDGE = 'desktopChrome'
/**
 * Both ends of the bridge have to use the same channel names, which is why they are constants
 * here.
 */
export const CHROME_COMMAND_CHANNEL = 'tovu-desktop-chrome:command'
export const CHROME_STATE_CHANNEL = 'tovu-desktop-chrome:state'
export const CHROME_DISMISS_CHANNEL = 'tovu-desktop-chrome:dismiss'

export interface CompatibilityChromeState {
  readonly mode: 'compatibility' | 'extended'
  readonly locale: DesktopLocale
  readonly platform: DesktopPlatform
  readonly version: string
  readonly material: DesktopWindowMaterial
}

export interface CompatibilityChromeBridge {
  /** Only `state` has an answer. */
  invoke(command: CompatibilityChromeCommand): Promise<CompatibilityChromeState | undefined>
  /**
   * A dismissal carries no data, while `subscribe` delivers a whole state each time. Both return
   * the function that ends the listening.
   */
  onDismiss(listener: () => void): () => void
  subscribe(listener: (state: CompatibilityChromeState) => void): () => void
}
