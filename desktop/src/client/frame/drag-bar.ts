const CLASS_NAME = 'tovuDesktopTopDragBar'

/** Lies outside every rendered root, so that the window can be moved whatever the page shows. */
export function installDesktopTopDragBar(): () => void {
  document.querySelector(`.${CLASS_NAME}`)?.remove()
  const strip = Object.assign(document.createElement('div'), { className: CLASS_NAME })
  strip.dataset.testid = 'window-drag-region'
  strip.setAttribute('aria-hidden', 'true')
  // After all that the body may yet be given: a later layer that does not drag would cancel the strip.
  document.body.after(strip)
  return () => strip.remove()
}
