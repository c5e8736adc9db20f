export const DESKTOP_LOCALES = ['en', 'zh'] as const
export type DesktopLocale = (typeof DESKTOP_LOCALES)[number]

export function desktopLocaleFromLanguageTag(tag: string): DesktopLocale {
  return /^zh(?:[-_]|$)/i.test(tag) ? 'zh' : 'en'
}

/** A text table in both languages. The English half sets the keys; a Chinese half that differs does not compile. */
export function pairedTexts<Texts>(tables: {
  en: Texts
  zh: NoInfer<Texts>
}): Readonly<Record<DesktopLocale, Texts>> {
  return tables
}
