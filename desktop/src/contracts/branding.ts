/*
 * Checks a branding payload and decides whether it should replace the stored one.
 * `parseBrandingPayload` turns unknown input into a `DesktopBranding` or undefined, and
 * `shouldPersistBranding` then compares versions. An empty product name is kept as empty and
 * becomes the default's only in `displayDesktopBrandingName`.
 */
import { isRecord, isWholeNumber } from './records.ts'

export interface DesktopBranding {
  /** The source's configuration version; 0 means never fetched. */
  readonly version: number
  /** Empty means the default's. */
  readonly productName: string
  readonly productNameEn?: string
  readonly logoMarkSvg?: string
  readonly logoSvg?: string
}

export const DEFAULT_DESKTOP_BRANDING: DesktopBranding = Object.freeze({
  version: 0,
  productName: 'Calvex智能体',
  productNameEn: 'Calvex Agent',
})

export function displayDesktopBrandingName(branding: DesktopBranding): string {
  return branding.productName || DEFAULT_DESKTOP_BRANDING.productName
}

const MAX_NAME_LENGTH = 24
const MAX_ENGLISH_NAME_LENGTH = 48
const MAX_SVG_LENGTH = 65_536
const WHOLE_SVG = /^<svg[\s>].*<\/svg\s*>$/is
/**
 * Matches script and foreignObject elements and inline event handlers such as ` onload=`.
 */
const ACTIVE_CONTENT = /<script|<foreignObject|\son[a-z]+\s*=/i
/**
 * Matches any href whose value is not a quoted SVG data address, so even `href="#a"` gets a logo
 * refused.
 */
const OUTSIDE_REFERENCE =
  /\s(?:xlink:)?href\s*=\s*(?!"data:image\/svg\+xml[^"]*"|'data:image\/svg\+xml[^']*')\S/i

function isInertSvg(text: string): boolean {
  return (
    text.length <= MAX_SVG_LENGTH &&
    WHOLE_SVG.test(text) &&
    !ACTIVE_CONTENT.test(text) &&
    !OUTSIDE_REFERENCE.test(text)
  )
}

/** Never throws: one unusable field makes the whole payload nothing. */
export function parseBrandingPayload(payload: unknown): DesktopBranding | undefined {
  if (!isRecord(payload)) return undefined
  // Defaults replace only undefined, so a null name is refused below. For a logo, null counts as
  // absent.
  const { version, productName = '', productNameEn = '' } = payload
  if (!isWholeNumber(version)) return undefined
  if (typeof productName !== 'string' || typeof productNameEn !== 'string') return undefined

  const logos: { logoMarkSvg?: string; logoSvg?: string } = {}
  for (const field of ['logoMarkSvg', 'logoSvg'] as const) {
    const svg = payload[field] ?? ''
    if (svg === '') continue
    if (typeof svg !== 'string' || !isInertSvg(svg.trim())) return undefined
    logos[field] = svg.trim()
  }
  return {
    version,
    productName: productName.trim().slice(0, MAX_NAME_LENGTH),
    ...(productNameEn !== '' && { productNameEn: productNameEn.trim().slice(0, MAX_ENGLISH_NAME_LENGTH) }),
    ...logos,
  }
}

/** Branding only moves forward. */
export function shouldPersistBranding(
  current: DesktopBranding | undefined,
  fetched: DesktopBranding,
): boolean {
  // With nothing stored the current version counts as 0, so a fetched 0 is not kept. Over a stored
  // 3, another 3 is refused and 4 is taken.
  return fetched.version > (current?.version ?? 0)
}
