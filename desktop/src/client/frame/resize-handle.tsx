import { type PointerEvent, useEffect, useRef, useState } from 'react'

export interface ResizeHandleProps {
  readonly side: 'sidebar' | 'rightbar'
  /** From the frame's left edge. */
  readonly position: number
  /** The column's width now. */
  readonly width: number
  onResize(width: number): void
  onDraggingChange(dragging: boolean): void
}

interface Gesture {
  readonly origin: number
  readonly startWidth: number
  latest: number
  frame?: number
}

export function ResizeHandle({ side, position, width, onResize, onDraggingChange }: ResizeHandleProps) {
  const [dragging, setDragging] = useState(false)
  const gesture = useRef<Gesture>()

  // The clean-up also runs when the handle disappears under the pointer, as when the frame turns narrow.
  useEffect(() => {
    if (!dragging) return
    onDraggingChange(true)
    return () => onDraggingChange(false)
  }, [dragging, onDraggingChange])

  function report(held: Gesture): void {
    if (held.frame !== undefined) cancelAnimationFrame(held.frame)
    held.frame = undefined
    const distance = held.latest - held.origin
    onResize(held.startWidth + (side === 'sidebar' ? distance : -distance))
  }

  function begin(event: PointerEvent): void {
    // A context menu would swallow the release that ends the gesture.
    if (event.button !== 0) return
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    gesture.current = { origin: event.clientX, latest: event.clientX, startWidth: width }
    setDragging(true)
  }

  function move(event: PointerEvent): void {
    const held = gesture.current
    if (!held) return
    held.latest = event.clientX
    held.frame ??= requestAnimationFrame(() => report(held))
  }

  // The browser releases the capture by itself. A cancelled pointer has no position, so the last one stands.
  function end(event: PointerEvent): void {
    const held = gesture.current
    if (!held) return
    if (event.type === 'pointerup') held.latest = event.clientX
    gesture.current = undefined
    report(held)
    setDragging(false)
  }

  return (
    <div
      className="tovuDesktopResizeHandle"
      data-side={side}
      data-dragging={dragging || undefined}
      style={{ left: position }}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
    />
  )
}
