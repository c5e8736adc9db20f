/*
 * Turns byte sizes and counts into text for the checkpoint cards.
 */
import type { DesktopLocale } from '../../contracts/locale.ts'
import { FORMAT_LOCALES } from '../../contracts/recovery-texts.ts'

const UNITS = ['KB', 'MB', 'GB']

export function formatCheckpointSize(bytes: number, locale: DesktopLocale): string {
  if (bytes < 1024) return `${bytes} B`
  let value = bytes / 1024
  let unit = 0
  // Stops at GB, so 2 ** 40 bytes reads 1,024 GB. 1280 bytes skips the loop, and 1.25 prints as
  // 1.3 KB.
  for (; value >= 1024 && unit < UNITS.length - 1; unit++) value /= 1024
  return `${value.toLocaleString(FORMAT_LOCALES[locale], { maximumFractionDigits: 1 })} ${UNITS[unit]}`
}

export function formatCount(count: number, locale: DesktopLocale): string {
  return locale === 'zh' ? `${count} 个` : count.toLocaleString(FORMAT_LOCALES.en)
}
