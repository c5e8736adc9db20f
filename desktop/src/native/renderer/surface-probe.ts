const MAX_EXAMINED_ELEMENTS = 2048

/**
 * Runs in the product page. It yields whether anything meaningful is on screen, `'hidden'` for a hidden
 * document, and `null` when it cannot tell: while loading, or on a page too large to finish cheaply.
 */
export const RENDERER_SURFACE_PROBE = `(() => {
  if (document.visibilityState !== 'visible') return 'hidden'
  if (document.readyState !== 'complete') return null
  const root = document.getElementById('root')
  if (!root) return false

  const isMeaningful = (element) =>
    element.matches('button, input, textarea, select, img, svg, canvas, [contenteditable="true"]') ||
    [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.data.trim() !== '')
  const isOnScreen = (element) => {
    if (!element.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true })) return false
    const { width, height, top, right, bottom, left } = element.getBoundingClientRect()
    return width > 0 && height > 0 && bottom > 0 && right > 0 && top < innerHeight && left < innerWidth
  }

  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT)
  for (let element = root, examined = 0; element; element = walker.nextNode(), examined++) {
    if (examined === ${MAX_EXAMINED_ELEMENTS}) return null
    if (isMeaningful(element) && isOnScreen(element)) return true
  }
  return false
})()`
