import { DESKTOP_LOCALES, type DesktopLocale } from '../../contracts/locale.ts'
import { isOneOf, isRecord } from '../../contracts/records.ts'

/** The record in the address's `state`, or nothing when it is missing, too long or unreadable. */
export function readPageState(
  maxLength = Number.POSITIVE_INFINITY,
  search = location.search,
): Record<string, unknown> | undefined {
  const encoded = new URLSearchParams(search).get('state')
  if (encoded === null || encoded.length > maxLength) return undefined
  try {
    const binary = atob(encoded.replaceAll('-', '+').replaceAll('_', '/'))
    const state: unknown = JSON.parse(
      new TextDecoder().decode(Uint8Array.from(binary, (byte) => byte.charCodeAt(0))),
    )
    return isRecord(state) ? state : undefined
  } catch {
    return undefined
  }
}

/** For a page whose window is the only writer of its address: a state in a known language is taken as it is. */
export function readTrustedPageState<State extends { readonly locale: DesktopLocale }>(
  maxLength: number,
): State | undefined {
  const isState = (value: unknown): value is State =>
    isRecord(value) && isOneOf(DESKTOP_LOCALES, value.locale)
  const state = readPageState(maxLength)
  return isState(state) ? state : undefined
}

/** The language named in the address, for a page that has no state to take it from. */
export function addressLocale(): DesktopLocale {
  return new URLSearchParams(location.search).get('locale') === 'zh' ? 'zh' : 'en'
}

/** Tells the browser the page's language, which chooses Chinese glyph forms and a screen reader's voice. */
export function declareLanguage(locale: DesktopLocale): void {
  document.documentElement.lang = locale === 'zh' ? 'zh-CN' : 'en'
}
