export type DragsAt = (x: number, y: number) => boolean

/**
 * Where the page, as it is laid out now, moves its window. The rectangles apply in document order and the later
 * one wins: what lies on top, what is clipped and how important a rule is play no part.
 */
export function dragAreas(): DragsAt {
  const rectangles = [...document.querySelectorAll('*')].flatMap((element) => {
    const style = getComputedStyle(element)
    const region = style.getPropertyValue('-webkit-app-region')
    const isBox = style.display !== 'inline' || element.matches('img, svg, canvas, video, iframe')
    if (region === 'none' || style.visibility !== 'visible' || !isBox) return []
    return { drags: region === 'drag', box: element.getBoundingClientRect() }
  })
  return (x, y) =>
    rectangles.findLast(({ box }) => x >= box.left && x < box.right && y >= box.top && y < box.bottom)
      ?.drags ?? false
}

/** A press in a drag area belongs to the window, and the page never hears of it. */
export function withholdClicks(areas: () => DragsAt): void {
  if (window !== top) return
  let withheld = false
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const) {
    const withhold = (event: MouseEvent) => {
      // A click by the keyboard or a script has no place.
      if (!event.isTrusted || (type === 'click' && event.detail === 0)) return
      if (type === 'pointerdown') withheld = areas()(event.clientX, event.clientY)
      if (!withheld) return
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    addEventListener(type, withhold, true)
  }
}
