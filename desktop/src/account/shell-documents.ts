// The two local pages that the resident window shows while no Host serves one.
import { readFile } from 'node:fs/promises'
import { outputPath, packagePath } from '../base/package-paths.ts'
import type { DesktopLocale } from '../contracts/locale.ts'

export const LOGIN_DOCUMENT = outputPath('native-ui', 'user-login.html')
export const TRANSITION_DOCUMENT = outputPath('native-ui', 'transition.html')

/** The logo travels in the page's address, and Chromium refuses to load one of more than 2 MiB. */
const MAX_LOGO_QUERY_LENGTH = 1024 * 1024

export function shellDocumentQuery(
  productName: string,
  logoDataUrl: string | null | undefined,
  locale: DesktopLocale,
): Record<string, string> {
  return { locale, ...(productName && { product: productName }), ...(logoDataUrl && { logo: logoDataUrl }) }
}

export function loginDocumentQuery(
  locale: DesktopLocale,
  productName: string,
  logoDataUrl: string | null,
  customFrame: boolean,
): Record<string, string> {
  const frame = { platform: process.platform, frame: String(customFrame) }
  return { locale, ...frame, ...shellDocumentQuery(productName, logoDataUrl, locale) }
}

export function userLoginLogoPath(): string {
  return packagePath('build', 'app-icon.png')
}

/** A logo that is unreadable, or so large that it would keep everyone from signing in, is no logo. */
export async function readLoginLogoDataUrl(logoPath: string | undefined): Promise<string | null> {
  const image = logoPath && (await readFile(logoPath, 'base64').catch(() => undefined))
  if (!image || encodeURIComponent(image).length > MAX_LOGO_QUERY_LENGTH) return null
  return `data:image/png;base64,${image}`
}
