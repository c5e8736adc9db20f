// The frame's column arithmetic, in CSS pixels.
import type { DesktopClientMode, DesktopClientPlatform } from '../environment.ts'

export const SIDEBAR_COLLAPSED = 56
export const MACOS_SIDEBAR_COLLAPSED = 90
export const SIDEBAR_DEFAULT = 280
export const SIDEBAR_MIN = 264
export const SIDEBAR_MAX = 420
export const SIDEBAR_AUTO_COLLAPSE = 1024
export const RIGHTBAR_DEFAULT_RATIO = 0.45
export const RIGHTBAR_MIN = 300
export const RIGHTBAR_MAX_RATIO = 0.7
export const CENTER_MIN = 400

export interface DesktopLayoutSnapshot {
  /** The preferred width; 0 selects the compact rail. */
  readonly sidebar: number
  /** `null` until the user has chosen a width. */
  readonly rightbar: number | null
  readonly rightbarShown: boolean
  /** The right sidebar has a column of its own instead of lying over the conversation. */
  readonly rightbarTrack: boolean
  readonly rightbarFullscreen: boolean
  readonly narrow: boolean
  /** The user has expanded the sidebar of a narrow frame, for as long as it stays narrow. */
  readonly narrowExpanded: boolean
}

export interface DesktopColumns {
  readonly sidebar: number
  readonly center: number
  readonly rightbar: number
}

export function clampWidth(width: number, min: number, max: number): number {
  return Math.min(Math.max(Math.round(width), min), max)
}

export function collapsedSidebarWidth(mode: DesktopClientMode, platform: DesktopClientPlatform): number {
  return mode === 'advanced' && platform === 'darwin' ? MACOS_SIDEBAR_COLLAPSED : SIDEBAR_COLLAPSED
}

/** The right sidebar yields to the conversation's minimum, and disappears once its own does not fit. */
export function computeDesktopColumns(
  viewport: number,
  sidebar: number,
  rightbar: number,
  collapsedWidth = SIDEBAR_COLLAPSED,
): DesktopColumns {
  const left = sidebar === 0 ? collapsedWidth : clampWidth(sidebar, SIDEBAR_MIN, SIDEBAR_MAX)
  const room = viewport - left - CENTER_MIN
  const wanted = clampWidth(rightbar, RIGHTBAR_MIN, viewport * RIGHTBAR_MAX_RATIO)
  const right = rightbar === 0 || room < RIGHTBAR_MIN ? 0 : Math.min(room, wanted)
  return { sidebar: left, center: Math.max(0, viewport - left - right), rightbar: right }
}

export interface FrameGeometry {
  readonly collapsed: boolean
  readonly columns: DesktopColumns
  /** The width that the right sidebar has or would get, whether or not it takes a column. */
  readonly naturalRightbar: number
}

export function frameGeometry(
  state: DesktopLayoutSnapshot,
  viewport: number,
  collapsedWidth: number,
): FrameGeometry {
  const narrow = viewport < SIDEBAR_AUTO_COLLAPSE
  const collapsed = narrow ? !state.narrowExpanded : state.sidebar === 0
  const sidebar = collapsed ? 0 : state.sidebar || SIDEBAR_DEFAULT
  const rightbar = state.rightbar ?? viewport * RIGHTBAR_DEFAULT_RATIO
  // Opening the right sidebar collapses a narrow frame's sidebar, so that room already counts as free.
  const sidebarOnceOpen = narrow && !state.rightbarShown ? 0 : sidebar
  return {
    collapsed,
    columns: computeDesktopColumns(viewport, sidebar, state.rightbarTrack ? rightbar : 0, collapsedWidth),
    naturalRightbar: computeDesktopColumns(viewport, sidebarOnceOpen, rightbar, collapsedWidth).rightbar,
  }
}
