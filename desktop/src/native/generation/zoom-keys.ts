import type { Input, WebContents } from 'electron'
import { listen } from '../../local-windows/listen.ts'

const MIN_ZOOM_LEVEL = -4
const MAX_ZOOM_LEVEL = 4

/** The level that a key asks for, or nothing when it is no zoom shortcut. */
function zoomLevelAfterKey(
  input: Pick<Input, 'type' | 'key' | 'control' | 'meta' | 'alt'>,
  level: number,
): number | undefined {
  if (input.type !== 'keyDown' || input.alt || !(input.control || input.meta)) return undefined
  if (input.key === '0') return 0
  if (input.key === '+' || input.key === '=') return clampedZoomLevel(level + 1)
  if (input.key === '-' || input.key === '_') return clampedZoomLevel(level - 1)
  return undefined
}

function clampedZoomLevel(level: number): number {
  return Math.min(MAX_ZOOM_LEVEL, Math.max(MIN_ZOOM_LEVEL, level))
}

/** Whichever page has the keyboard, it is the product page that zooms. */
export function installZoomKeys(keyboard: WebContents, renderer: WebContents): () => void {
  return listen(keyboard, {
    'before-input-event'(event, input) {
      const level = zoomLevelAfterKey(input, renderer.getZoomLevel())
      if (level === undefined) return
      event.preventDefault()
      renderer.setZoomLevel(level)
    },
  })
}
