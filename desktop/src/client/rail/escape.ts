import { closeDesktopRail } from './store.ts'

/** What closes on Escape by itself. The surface is a dialog too. */
const LAYERS = '[role="dialog"], .ant-dropdown, .ant-select-dropdown, .ant-picker-dropdown, .ant-popover'

/** The kit leaves layers in the document that it has closed. */
function shownLayers(): number {
  return [...document.querySelectorAll(LAYERS)].filter((layer) => layer.checkVisibility()).length
}

/** Closes the open surface, unless the key belongs to something in it or over it. Returns what stops that. */
export function closeOnEscape(): () => void {
  let isForSurface = false
  // Capturing, so that the count is taken before a layer has closed on the same key.
  const examine = ({ key, isComposing }: KeyboardEvent) => {
    // While an input method is composing, the key only cancels its candidates.
    isForSurface = key === 'Escape' && !isComposing && shownLayers() <= 1
  }
  // Not capturing, so that a drop-down list can keep the key to itself.
  const close = () => {
    if (isForSurface) closeDesktopRail()
  }
  document.addEventListener('keydown', examine, true)
  document.addEventListener('keydown', close)
  return () => {
    document.removeEventListener('keydown', examine, true)
    document.removeEventListener('keydown', close)
  }
}
