/**
 * Watches the document for popups and asks for an expanded view while at least one exists. A press
 * outside the listed surfaces, or Escape, only calls `dismiss`; the collapse follows when the
 * observer sees that the popup has gone.
 */
const POPUPS = '.tovuHoverCardPositioner, .tovuDesktopActionMenu, .tovuDesktopNativeActionError'
const SURFACES = `${POPUPS}, .tovuDesktopFrameTitlebar`

/** The chrome's view is only as high as its title bar, and must grow over the window while a popup is open. */
export function installChromeOverlay(
  send: (command: 'expand' | 'collapse') => void,
  dismiss: () => void,
): () => void {
  let expanded = false
  const setExpanded = (next: boolean) => {
    // Mutations are frequent, so only a real change is sent.
    if (next === expanded) return
    expanded = next
    send(next ? 'expand' : 'collapse')
  }
  const check = () => setExpanded(document.querySelector(POPUPS) !== null)
  const observer = new MutationObserver(check)
  observer.observe(document.body, { childList: true, subtree: true })
  // The observer reports later changes only, and would miss a popup that is already open.
  check()

  const onPress = ({ target }: MouseEvent) => {
    if (target instanceof Element && !target.closest(SURFACES)) dismiss()
  }
  const onKey = ({ key }: KeyboardEvent) => {
    if (key === 'Escape') dismiss()
  }
  document.addEventListener('mousedown', onPress)
  document.addEventListener('keydown', onKey)

  return () => {
    observer.disconnect()
    document.removeEventListener('mousedown', onPress)
    document.removeEventListener('keydown', onKey)
    setExpanded(false)
  }
}
