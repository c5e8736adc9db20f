import { type DesktopLocale, pairedTexts } from '../../../contracts/locale.ts'
import { desktopRecoveryCopy } from '../../../contracts/recovery-texts.ts'
import { desktopNativeCopy } from '../../../native/texts/dialog-texts.ts'
import type { Start } from '../begin.ts'
import { orLogFailure } from '../log-failure.ts'
import type { Composed } from './composition.ts'
import type { Home } from './home.ts'

const VOLUME_LABELS = pairedTexts({
  en: {
    'application install': 'application install',
    'desktop user data': 'desktop user data',
    'Tovu home': 'Tovu home',
    other: 'A configured path',
  },
  zh: {
    'application install': '应用安装目录',
    'desktop user data': '桌面用户数据',
    'Tovu home': 'Tovu 主目录',
    other: '某个配置路径',
  },
})

/** Tells the user what the start worked around. None of it may fail a healthy start. */
export function showNotices({ runtime, logger, safeMode }: Start, home: Home, { prepared }: Composed): void {
  const copy = desktopNativeCopy(runtime.locale)
  const show = (what: string, title: string, body: string) =>
    orLogFailure(logger, `failed to show ${what}`, () => runtime.updates.notify({ title, body }))

  const [skipped, ...moreSkipped] = prepared.skippedOptionalEntries
  if (skipped)
    show(
      'skipped plugin notification',
      copy.skippedPluginTitle,
      copy.skippedPluginBody(skipped.name, moreSkipped.length),
    )

  const [concern] = home.volumeConcerns
  if (concern) {
    show(
      'Windows volume warning',
      copy.unsupportedStorageTitle,
      copy.unsupportedStorageBody(volumeLabel(concern.label, runtime.locale)),
    )
  }
  if (home.cacheQuarantined) {
    show(
      'session projection cache recovery notification',
      'Recovered Session Cache',
      'An oversized session projection cache was moved aside and will be rebuilt from session history.',
    )
  }
  if (safeMode) {
    const { safeModeNotificationTitle, safeModeNotificationBody } = desktopRecoveryCopy(runtime.locale)
    show('Safe Mode notification', safeModeNotificationTitle, safeModeNotificationBody)
  }
}

function volumeLabel(label: string, locale: DesktopLocale): string {
  const labels: Record<string, string> = VOLUME_LABELS[locale]
  return labels[label] ?? VOLUME_LABELS[locale].other
}
