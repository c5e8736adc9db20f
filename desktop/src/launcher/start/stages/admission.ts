/*
 * Holds a start back while the admission check of its profile reports anything but `allow`. Each
 * round shows a warning and acts on the answer: go on anyway, quit, or open the profile selector.
 * The result tells the caller whether to continue, end or relaunch.
 */
import { DESKTOP_PRODUCT_NAME } from '../../../base/identity.ts'
import { showDesktopDialog } from '../../../local-windows/dialog/dialog-window.ts'
import { desktopNativeCopy } from '../../../native/texts/dialog-texts.ts'
import { inspectDesktopProfileChannelAdmission } from '../../../profiles/state/usage.ts'
import type { Start } from '../begin.ts'
import { systemLocale } from '../last-resort.ts'
import type { Profile } from './profile.ts'

/**
 * The dialog answers with an index into this list, so the labels, the default and the cancel
 * button are all derived from it.
 */
const BUTTONS = ['switchProfile', 'useProfileAnyway', 'quit'] as const

/** Warns about a profile whose usage history cannot be read, until the user has decided. */
export async function admitProfile(start: Start, profile: Profile): Promise<'admitted' | 'quit' | 'restart'> {
  // A requested recovery skips the check and its dialog.
  if (start.recoveryRequested) return 'admitted'
  const { releaseLocations, profileDir, profileName } = profile
  while (
    inspectDesktopProfileChannelAdmission(releaseLocations, profileDir, profileName).status !== 'allow'
  ) {
    const answer = await warn(start, profileName)
    if (answer === 'useProfileAnyway') break
    if (answer !== 'switchProfile') return 'quit'
    // A cancelled or unavailable selector leads back to the check, and to the warning again if
    // nothing has changed.
    if ((await start.recovery.openCompatibilityProfileSelector()) === 'restart') return 'restart'
  }
  return 'admitted'
}

async function warn({ appVersion, tovuVersion }: Start, profileName: string) {
  const copy = desktopNativeCopy(systemLocale())
  const { response } = await showDesktopDialog({
    type: 'warning',
    presentation: 'profile-compatibility',
    title: copy.profileCompatibilityTitle,
    message: copy.profileCompatibilityMessage(profileName),
    detail: copy.profileCompatibilityUnknownDetail(DESKTOP_PRODUCT_NAME, appVersion, tovuVersion),
    advisory: copy.profileCompatibilityWarning,
    buttons: BUTTONS.map((key) => copy[key]),
    defaultId: BUTTONS.indexOf('switchProfile'),
    cancelId: BUTTONS.indexOf('quit'),
  })
  return BUTTONS[response]
}
