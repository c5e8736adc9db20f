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
