import type { DesktopPlatform, DesktopShellMode, DesktopWindowMaterial } from './presentation.ts'

/** Where a desktop page runs; fixed for the page's life. */
export interface DesktopClientEnvironment {
  readonly version: string
  readonly mode: DesktopShellMode
  readonly platform: DesktopPlatform
  /** The material in effect behind the page. */
  readonly material: DesktopWindowMaterial
  readonly micaSupported: boolean
}
