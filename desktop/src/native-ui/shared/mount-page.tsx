import './theme.css'
import { CSPProvider } from '@base-ui/react/csp-provider'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'

const DRAG_BAR_CLASS = 'tovuDesktopTopDragBar'

/** Gives the page a top edge to drag the window by, also where it draws no frame. */
export function mountNativeDragBar(): void {
  if (document.querySelector(`.${DRAG_BAR_CLASS}`)) return
  const bar = document.createElement('div')
  bar.className = DRAG_BAR_CLASS
  bar.ariaHidden = 'true'
  // First: where a drag area and a control overlap, the later in the document wins, whichever lies on top.
  document.body.prepend(bar)
}

/** The start of every local page. */
export function mountNativePage(missingRootMessage: string, page: ReactNode): void {
  mountNativeDragBar()
  const root = document.getElementById('root')
  if (!root) throw new Error(missingRootMessage)
  // At once, so that the page is listening by the time its window hears that it has loaded.
  // The content security policy admits no inserted style elements.
  flushSync(() => createRoot(root).render(<CSPProvider disableStyleElements>{page}</CSPProvider>))
}
