// CSS pixels shared by the native windows and the pages, so that a page-drawn frame lines up with the
// system's traffic lights and caption buttons.

/** The frame strip of local pages, and the title band of the compatibility chrome. */
export const DESKTOP_FRAME_HEIGHT = 36
/** Centres the traffic lights in that strip. */
export const DESKTOP_FRAME_MACOS_TRAFFIC_LIGHT_TOP = 12
export const ADVANCED_MACOS_TRAFFIC_LIGHT_TOP = 16
/** Centres the main window's traffic lights on the navigation rail. */
export const MACOS_TRAFFIC_LIGHT_X = 10
export const MACOS_TRAFFIC_LIGHT_SAFE_WIDTH = 80
export const ADVANCED_MACOS_DRAG_REGION_HEIGHT = 32
/** Below the page's body-level overlays. */
export const ADVANCED_MACOS_DRAG_LAYER_Z_INDEX = 20
export const ADVANCED_WINDOWS_TITLEBAR_HEIGHT = 32
export const WINDOWS_CAPTION_CONTROLS_WIDTH = 138
export const EXTENDED_INNER_CORNER_RADIUS = 10
