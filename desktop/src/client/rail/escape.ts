import { closeDesktopRail } from './store.ts'

/** What closes on Escape by itself, and may lie over the surface, which is a dialog too. */
const LAYERS = [
  '[role="dialog"]:not(.tovuDesktopRailSurface)',
  '.ant-dropdown',
  '.ant-mentions-dropdown',
  '.ant-menu-submenu-popup',
  '.ant-picker-dropdown',
  '.ant-popover',
  '.ant-select-dropdown',
].join()

/** The kit leaves layers in the document that it has closed. */
function isLayerShown(): boolean {
  return [...document.querySelectorAll(LAYERS)].some((layer) => layer.checkVisibility())
}

/** Closes the open surface, unless the key belongs to something in it or over it. Returns what stops that. */
export function closeOnEscape(): () => void {
  let isForSurface = false
  // Capturing, so that this is asked before a layer has closed on the same key.
  const examine = ({ key, isComposing }: KeyboardEvent) => {
    // While an input method is composing, the key only cancels its candidates.
    isForSurface = key === 'Escape' && !isComposing && !isLayerShown()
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
