/*
 * Draws the desktop's brand from the branding store and registers occupants for three of the
 * framework's brand slots. The components read the store through one hook, so a new branding
 * redraws them without a new registration. Both sidebar slots get an empty component, while the
 * conversation's hero gets the mark.
 */
import type {} from '@tarnel-ai/tovu-client-ui-conversation/client'
import type {} from '@tarnel-ai/tovu-client-ui-sidebar/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { useSyncExternalStore } from 'react'
import { displayDesktopBrandingName } from '../../contracts/branding.ts'
import builtInMark from './mark.png'
import { desktopBrandingSnapshot, subscribeDesktopBranding } from './store.ts'

/**
 * Width over height of the built-in picture: at a size of 50 it is drawn 63 wide.
 */
export const BUILTIN_MARK_ASPECT = 1.26

/** The framework's brand registers here, and the lowest priority wins a slot. */
export const OFFICIAL_BRAND_PRIORITY = 0

/**
 * React compares snapshots by identity, so the store has to return the same object until the
 * branding changes.
 */
const useBranding = () => useSyncExternalStore(subscribeDesktopBranding, desktopBrandingSnapshot)

/** As an image, where an SVG can run no script and load nothing. */
function svgAddress(svg: string): string {
  // `btoa` throws on characters above U+00FF, so the text becomes UTF-8 first, with one character
  // per byte: "é" turns into two.
  const bytes = Array.from(new TextEncoder().encode(svg), (byte) => String.fromCharCode(byte))
  return `data:image/svg+xml;base64,${btoa(bytes.join(''))}`
}

export function DesktopBrandMark({ size }: { readonly size: number }) {
  const { logoMarkSvg } = useBranding()
  // An absent or empty custom mark falls back to the built-in picture. A custom one gets a square
  // box.
  const picture = logoMarkSvg
    ? { src: svgAddress(logoMarkSvg), width: size }
    : { src: builtInMark, width: Math.round(size * BUILTIN_MARK_ASPECT), className: 'tovuDesktopBrandMark' }
  return <img {...picture} height={size} alt="" draggable={false} />
}

export function DesktopBrandName() {
  return <span className="tovuDesktopBrandName">{displayDesktopBrandingName(useBranding())}</span>
}

const Nothing = () => null

/** The rail shows the brand, so the sidebar shows none. A brand that fails to register must not fail the start. */
export function applyDesktopBrandPresentation({ slots }: ClientContext): void {
  // One below the framework's priority, which makes ours the lowest.
  const priority = OFFICIAL_BRAND_PRIORITY - 1
  const occupy = (name: Parameters<typeof slots.inject>[0], register: () => () => void) =>
    slots.inject(name, () => {
      // A registration that throws still yields a disposer, one that does nothing.
      try {
        const dispose = register()
        console.log(`[brand-slots] registered ${name}${name.endsWith('.mark') ? ` (${typeof dispose})` : ''}`)
        return dispose
      } catch (cause) {
        console.error(`[brand-slots] register ${name} failed`, cause)
        return () => {}
      }
    })
  console.log('[brand-slots] registering desktop brand occupants')
  occupy('sidebar.brand.mark', () => slots.register({ name: 'sidebar.brand.mark', priority }, Nothing))
  occupy('conversation.hero.brand.mark', () =>
    slots.register({ name: 'conversation.hero.brand.mark', priority }, DesktopBrandMark),
  )
  occupy('sidebar.brand.name', () => slots.register({ name: 'sidebar.brand.name', priority }, Nothing))
}
