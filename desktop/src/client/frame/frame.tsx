/*
 * Lays out the page as a grid of sidebar, conversation and right sidebar, with an overlay and
 * handles for resizing. The measured width and the layout store's state go through
 * `frameGeometry`, which yields the columns for each render. Dragging a handle writes to the
 * store, and the store's change renders the frame again. Advanced and extended mode share all of
 * this and differ only in the mode they pass.
 */
import type { SlotProps } from '@tarnel-ai/tovu-client-ui-renderer/client'
import { type RefObject, useLayoutEffect, useRef, useState } from 'react'
import type { DesktopClientPlatform } from '../environment.ts'
import {
  collapsedSidebarWidth,
  frameGeometry,
  SIDEBAR_AUTO_COLLAPSE,
  SIDEBAR_COLLAPSED,
} from '../layout/columns.ts'
import type { DesktopLayoutState } from '../layout/state.ts'
import { useStore } from '../page/store.ts'
import { ResizeHandle } from './resize-handle.tsx'

/**
 * Supplied by whoever registers the frame, on top of what the framework's root slot passes in.
 */
export interface AdvancedFrameInjected {
  readonly layout: DesktopLayoutState
  readonly platform: DesktopClientPlatform
}

export type AdvancedFrameProps = SlotProps<'root'> & AdvancedFrameInjected

export interface DesktopSidebarOwnerProps {
  readonly collapsed: boolean
  readonly width: number
}

/** Follows the element's width, at most once per animation frame. A hidden element keeps its last width. */
function useWidth(ref: RefObject<HTMLElement>): number {
  // The window's width serves as a first guess until the element itself can be measured.
  const [width, setWidth] = useState(window.innerWidth)
  useLayoutEffect(() => {
    const element = ref.current
    if (!element) return
    let frame: number | undefined
    const measure = () => {
      // Cleared first, so that a later size change can ask for a new frame.
      frame = undefined
      const measured = element.getBoundingClientRect().width
      if (measured > 0) setWidth(measured)
    }
    const observer = new ResizeObserver(() => {
      // While a frame is pending, further notices add nothing; the measurement reads the latest
      // width anyway.
      frame ??= requestAnimationFrame(measure)
    })
    // Measured inside the layout effect, so that the corrected width is rendered before the
    // browser paints.
    measure()
    observer.observe(element)
    // A frame still pending would otherwise measure after the element has gone.
    return () => {
      observer.disconnect()
      if (frame !== undefined) cancelAnimationFrame(frame)
    }
  }, [ref])
  return width
}

/** Sidebar, conversation and right sidebar. The framework fills the slots; the desktop decides where they go. */
export function DesktopOwnedFrame({
  mode,
  layout,
  platform,
  renderSlot,
  usePanelInfo,
}: AdvancedFrameProps & { readonly mode: 'advanced' | 'extended' }) {
  const element = useRef<HTMLDivElement>(null)
  const viewport = useWidth(element)
  const state = useStore(layout)
  const panel = usePanelInfo((info) => info.activePanelId) ?? 'conversation'
  const [dragging, setDragging] = useState(false)

  const narrow = viewport < SIDEBAR_AUTO_COLLAPSE
  // The store is told in an effect, because it must not be written while rendering. The effect
  // runs again only when the width crosses the threshold or the store is replaced, not at every
  // pixel.
  useLayoutEffect(() => layout.setNarrow(narrow), [layout, narrow])

  const { collapsed, columns, naturalRightbar } = frameGeometry(
    state,
    viewport,
    collapsedSidebarWidth(mode, platform),
  )
  // The collapsed content is told a fixed width, while the grid goes on using `columns.sidebar`;
  // the two need not be equal.
  const sidebar: DesktopSidebarOwnerProps = {
    collapsed,
    width: collapsed ? SIDEBAR_COLLAPSED : columns.sidebar,
  }
  // Judged by the natural width and not by the column, whose width can be 0 although there is room
  // to show the bar.
  const canShow = naturalRightbar > 0

  // A false flag becomes undefined, which makes React leave the attribute out, so a style can test
  // for its mere presence. The right handle sits at the bar's left edge: with a viewport of 1400
  // and a bar of 400 that is 1000. It is missing in fullscreen, where there is no edge to drag.
  return (
    <div
      ref={element}
      className="tovuDesktopFrame"
      style={{ gridTemplateColumns: `${columns.sidebar}px minmax(0, 1fr) ${columns.rightbar}px` }}
      data-desktop-mode={mode}
      data-desktop-platform={platform}
      data-sidebar-collapsed={collapsed || undefined}
      data-rightbar-collapsed={columns.rightbar === 0 || undefined}
      data-rightbar-fullscreen={state.rightbarFullscreen || undefined}
      data-dragging={dragging || undefined}
    >
      <aside className="tovuDesktopSidebarSurface">
        <div className="tovuDesktopUpstreamSidebar">{renderSlot('sidebar', sidebar)}</div>
      </aside>
      <main className="tovuDesktopConversationSurface">{renderSlot('main', {}, { key: panel })}</main>
      <aside className="tovuDesktopRightbarSurface" data-rightbar-col>
        {renderSlot('rightbar', { width: naturalRightbar, viewportWidth: viewport, canShow })}
      </aside>
      <div className="tovuDesktopOverlay" data-shell-overlay>
        {renderSlot('shell.overlay', {})}
      </div>
      {!collapsed && (
        <ResizeHandle
          side="sidebar"
          position={columns.sidebar}
          width={columns.sidebar}
          onResize={(width) => layout.setSidebar(width)}
          onDraggingChange={setDragging}
        />
      )}
      {state.rightbarShown && canShow && !state.rightbarFullscreen && (
        <ResizeHandle
          side="rightbar"
          position={viewport - naturalRightbar}
          width={naturalRightbar}
          onResize={(width) => layout.setRightbar(width, viewport)}
          onDraggingChange={setDragging}
        />
      )}
    </div>
  )
}

/**
 * `mode` comes after the spread, so nothing among the props can override it.
 */
export function AdvancedFrame(props: AdvancedFrameProps) {
  return <DesktopOwnedFrame {...props} mode="advanced" />
}

export function ExtendedFrame(props: AdvancedFrameProps) {
  return <DesktopOwnedFrame {...props} mode="extended" />
}
