/*
 * Turns what earlier stages had to work around into native notifications: skipped optional
 * entries, doubtful Windows volumes, a quarantined cache and Safe Mode. `showNotices` goes through
 * them in a fixed order, and each ends in `notify`, which logs a failure to show it. Where there
 * is a list, a single notification speaks for all of it.
 */
import { orLogFailure } from '../../../base/error-log.ts'
import { pairedTexts } from '../../../contracts/locale.ts'
import { desktopRecoveryCopy } from '../../../contracts/recovery-texts.ts'
import type { DesktopNotification } from '../../../contracts/runtime.ts'
import { desktopNativeCopy } from '../../../native/texts/dialog-texts.ts'
import type { SkippedOptionalEntry } from '../../../profiles/composition/prepared-profile.ts'
import type { Start } from '../begin.ts'
import type { Composed } from './composition.ts'
import type { Home } from './home.ts'

/**
 * Apart from `other`, the keys must match the labels that `inspectVolumes` in `home.ts` gives its
 * paths. Both languages need the same keys.
 */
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
export function showNotices(start: Start, home: Home, { prepared }: Composed): void {
  notifySkippedOptionalEntries(start, prepared.skippedOptionalEntries)
  notifyWindowsVolumeConcerns(start, home.volumeConcerns)
  if (home.cacheQuarantined) notifySessionProjectionCacheRecovery(start)
  if (start.safeMode) notifySafeMode(start)
}

/**
 * Names the first entry and only counts the rest: with three skipped entries the text gets the
 * first one's name and the number 2.
 */
function notifySkippedOptionalEntries(start: Start, [first, ...more]: readonly SkippedOptionalEntry[]): void {
  // An empty list leaves `first` undefined, and then there is nothing to show.
  if (!first) return
  const copy = desktopNativeCopy(start.runtime.locale)
  const body = copy.skippedPluginBody(first.name, more.length)
  notify(start, 'skipped plugin notification', { title: copy.skippedPluginTitle, body })
}

/**
 * Only the first concern is shown. The others can be found in the log, where `inspectVolumes` has
 * written each of them.
 */
function notifyWindowsVolumeConcerns(start: Start, [first]: Home['volumeConcerns']): void {
  if (!first) return
  const { locale } = start.runtime
  const copy = desktopNativeCopy(locale)
  // Widened to string keys because a concern's label is looked up as plain text. In English 'Tovu
  // home' finds its own entry, while a label without one becomes 'A configured path' through the
  // fallback below.
  const labels: Record<string, string> = VOLUME_LABELS[locale]
  const body = copy.unsupportedStorageBody(labels[first.label] ?? VOLUME_LABELS[locale].other)
  notify(start, 'Windows volume warning', { title: copy.unsupportedStorageTitle, body })
}

function notifySessionProjectionCacheRecovery(start: Start): void {
  notify(start, 'session projection cache recovery notification', {
    title: 'Recovered Session Cache',
    body: 'An oversized session projection cache was moved aside and will be rebuilt from session history.',
  })
}

function notifySafeMode(start: Start): void {
  const copy = desktopRecoveryCopy(start.runtime.locale)
  notify(start, 'Safe Mode notification', {
    title: copy.safeModeNotificationTitle,
    body: copy.safeModeNotificationBody,
  })
}

/**
 * `what` completes the log line, as in 'failed to show Safe Mode notification', so it should read
 * as a noun phrase.
 */
function notify({ runtime, logger }: Start, what: string, notification: DesktopNotification): void {
  orLogFailure(logger, `failed to show ${what}`, () => runtime.updates.notify(notification))
}
