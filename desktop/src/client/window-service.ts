/*
 * Describes to plugins where the window's native controls and drag band lie.
 * `desktopWindowService` copies the page's environment and adds the geometry that `dragRegionOf`
 * derives from mode and platform. The result is computed once and frozen, and
 * `provideDesktopWindow` then offers it as the `desktopWindow` service.
 */
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import {
  ADVANCED_MACOS_DRAG_REGION_HEIGHT,
  ADVANCED_WINDOWS_TITLEBAR_HEIGHT,
  MACOS_TRAFFIC_LIGHT_SAFE_WIDTH,
  WINDOWS_CAPTION_CONTROLS_WIDTH,
} from '../contracts/window-geometry.ts'
import {
  availableMaterials,
  type DesktopClientEnvironment,
  type DesktopClientMaterial,
} from './environment.ts'
import { provideService } from './page/service.ts'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    desktopWindow: DesktopWindowService
  }
}

export interface DesktopWindowInsets {
  readonly top: number
  readonly right: number
  readonly bottom: number
  readonly left: number
}

/** The band along the top that moves the window. Its insets belong to native controls. */
export interface DesktopWindowDragRegion {
  readonly height: number
  readonly leftInset: number
  readonly rightInset: number
}

/** Where the native chrome lies, in CSS pixels, for plugins that draw near the window's edges. */
export interface DesktopWindowService extends DesktopClientEnvironment {
  readonly availableMaterials: readonly DesktopClientMaterial[]
  readonly safeAreaInsets: DesktopWindowInsets
  readonly dragRegion: DesktopWindowDragRegion
}

function dragRegionOf({ mode, platform }: DesktopClientEnvironment): DesktopWindowDragRegion {
  // Outside advanced mode, and on Linux in any mode, no band is reserved and all the sizes are 0.
  if (mode !== 'advanced' || platform === 'linux') return { height: 0, leftInset: 0, rightInset: 0 }
  // The inset is on the side where the system puts its window buttons: left on macOS, right on
  // Windows.
  return platform === 'darwin'
    ? { height: ADVANCED_MACOS_DRAG_REGION_HEIGHT, leftInset: MACOS_TRAFFIC_LIGHT_SAFE_WIDTH, rightInset: 0 }
    : { height: ADVANCED_WINDOWS_TITLEBAR_HEIGHT, leftInset: 0, rightInset: WINDOWS_CAPTION_CONTROLS_WIDTH }
}

export function desktopWindowService(environment: DesktopClientEnvironment): DesktopWindowService {
  const { version, mode, platform, material, micaSupported } = environment
  const dragRegion = Object.freeze(dragRegionOf(environment))
  // Freezing is shallow, so the nested objects and the list are frozen one by one. The top safe
  // inset equals the band's height. The sides stay 0 because the buttons' widths matter only
  // within that band.
  return Object.freeze({
    version,
    mode,
    platform,
    material,
    micaSupported,
    availableMaterials: Object.freeze(availableMaterials(platform, micaSupported)),
    safeAreaInsets: Object.freeze({ top: dragRegion.height, right: 0, bottom: 0, left: 0 }),
    dragRegion,
  })
}

export function provideDesktopWindow(ctx: ClientContext, service: DesktopWindowService): () => void {
  return provideService(ctx, 'desktopWindow', service)
}
