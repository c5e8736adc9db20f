// The two local pages that the resident window shows while no Host serves one.
import { readFile } from 'node:fs/promises'
import { outputPath, packagePath } from '../base/package-paths.ts'
import type { DesktopLocale } from '../contracts/locale.ts'

export const LOGIN_DOCUMENT = outputPath('native-ui', 'user-login.html')
export const TRANSITION_DOCUMENT = outputPath('native-ui', 'transition.html')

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

/** An unreadable logo is no logo. */
export async function readLoginLogoDataUrl(logoPath: string | undefined): Promise<string | null> {
  const image = logoPath && (await readFile(logoPath, 'base64').catch(() => undefined))
  return image ? `data:image/png;base64,${image}` : null
}
