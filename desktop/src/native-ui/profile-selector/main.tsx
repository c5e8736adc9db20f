/*
 * Starts the profile selector page: it reads the page state under a length limit, settles the
 * locale and mounts the app whether or not a state came back.
 */
import {
  type DesktopProfileSelectionState,
  MAX_PROFILE_SELECTOR_STATE_LENGTH,
} from '../../contracts/profile-pages.ts'
import { desktopRecoveryCopy } from '../../contracts/recovery-texts.ts'
import { DesktopFrame } from '../shared/frame.tsx'
import { mountNativePage } from '../shared/mount-page.tsx'
import { addressLocale, declareLanguage, readTrustedPageState } from '../shared/page-address.ts'
import { ProfileSelectorApp } from './app.tsx'

const state = readTrustedPageState<DesktopProfileSelectionState>(MAX_PROFILE_SELECTOR_STATE_LENGTH)
/**
 * The locale in the state wins; the address is the fallback, so the alert for a missing state
 * still gets its copy.
 */
const locale = state?.locale ?? addressLocale()

declareLanguage(locale)
mountNativePage(
  'tovu-profile-selector: root element is missing',
  <>
    <DesktopFrame />
    <ProfileSelectorApp state={state} copy={desktopRecoveryCopy(locale)} />
  </>,
)
