// What the two pages of the resident window share: their address and their brand.
import type { DesktopLocale } from '../../contracts/locale.ts'
import { addressLocale } from './page-address.ts'

export interface ShellPage {
  readonly locale: DesktopLocale
  readonly product: string
  readonly logo: string | null
}

/**
 * Read from the address alone, so a page has its language and brand before its first render,
 * without waiting for a message.
 */
export function readShellPage(): ShellPage {
  const query = new URLSearchParams(location.search)
  return {
    locale: addressLocale(),
    product: query.get('product') ?? '',
    logo: query.get('logo'),
  }
}

/**
 * Draws only what it is given: without a logo or a heading that element is left out.
 */
export function ShellBrand({ logo, heading }: { readonly logo: string | null; readonly heading: string }) {
  return (
    <>
      {logo && <img src={logo} alt="" draggable={false} className="mb-3 h-12 self-center" />}
      {heading && <h1 className="text-center text-xl font-semibold tracking-tight">{heading}</h1>}
    </>
  )
}
