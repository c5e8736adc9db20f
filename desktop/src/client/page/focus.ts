// A control that is disabled or removed drops the focus, and the keyboard's place on the page with it.
import { useEffect, useRef } from 'react'

/** Leaves the focus alone when the user has put it somewhere else meanwhile. */
export function returnFocus(element: Element | null): void {
  if (element instanceof HTMLElement && document.activeElement === document.body)
    element.focus({ preventScroll: true })
}

/** Returns what to call before becoming busy. The control that has the focus then gets it back afterwards. */
export function useFocusKeeper(busy: boolean): () => void {
  const kept = useRef<Element | null>(null)
  useEffect(() => {
    if (busy) return
    returnFocus(kept.current)
    kept.current = null
  }, [busy])
  return () => {
    kept.current = document.activeElement
  }
}
