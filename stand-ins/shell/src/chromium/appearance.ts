import { HAS_DISPLAY } from '../process/environment.ts'
import type { Target } from './browser.ts'

export interface Appearance extends Electron.Size {
  shown: boolean
  zoom: number
  theme: Electron.NativeTheme['themeSource']
  background: string | undefined
}

/** Applies the aspects that `changed` names. Headless, a page is always drawn, in a viewport of its size. */
export async function applyAppearance(
  { browser, channel, id }: Target,
  { width, height, shown, zoom, theme, background }: Appearance,
  changed: Partial<Appearance>,
): Promise<void> {
  const resized = 'width' in changed || 'height' in changed
  if ('theme' in changed) {
    const features = [{ name: 'prefers-color-scheme', value: theme === 'system' ? '' : theme }]
    channel.tell('Emulation.setEmulatedMedia', { features })
  }
  if ('background' in changed) {
    channel.tell('Emulation.setDefaultBackgroundColorOverride', { color: opaqueColor(background) })
  }
  if (!HAS_DISPLAY) {
    if (!resized && !('zoom' in changed)) return
    const viewport = { width: Math.round(width / zoom), height: Math.round(height / zoom) }
    return channel.tell('Emulation.setDeviceMetricsOverride', {
      ...viewport,
      deviceScaleFactor: zoom,
      mobile: false,
    })
  }

  const { root } = browser.connection
  const { windowId } = await root.send('Browser.getWindowForTarget', { targetId: id })
  // The protocol cannot hide a window; minimised is the nearest thing.
  if ('shown' in changed) {
    root.tell('Browser.setWindowBounds', {
      windowId,
      bounds: { windowState: shown ? 'normal' : 'minimized' },
    })
  }
  if (resized) root.tell('Browser.setContentsSize', { windowId, width, height })
}

/** Left to itself, Chromium opens every window in the corner of the screen, where a question is overlooked. */
export async function centreWindow({ browser, channel, id }: Target, size: Electron.Size): Promise<void> {
  const { root } = browser.connection
  const [{ windowId }, { result }] = await Promise.all([
    root.send('Browser.getWindowForTarget', { targetId: id }),
    channel.send('Runtime.evaluate', {
      expression: `({
        left: screen.availLeft + Math.max(0, (screen.availWidth - ${size.width}) >> 1),
        top: screen.availTop + Math.max(0, (screen.availHeight - ${size.height}) >> 1),
      })`,
      returnByValue: true,
    }),
  ])
  root.tell('Browser.setWindowBounds', { windowId, bounds: result.value })
}

/** There is nothing behind a page to shine through, so a translucent colour leaves Chromium's own. */
function opaqueColor(color = ''): { r: number; g: number; b: number } | undefined {
  const digits = /^#(?:ff)?([0-9a-f]{6})$/i.exec(color)?.[1]
  if (!digits) return undefined
  const [r = 0, g = 0, b = 0] = Buffer.from(digits, 'hex')
  return { r, g, b }
}
