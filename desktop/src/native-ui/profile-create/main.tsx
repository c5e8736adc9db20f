/*
 * Mounts the profile creation page: the locale comes from the page address, is passed to
 * declareLanguage and picks the copy that ProfileCreateApp gets.
 */
import { desktopProfileCreateCopy } from '../../contracts/profile-pages.ts'
import { DesktopFrame } from '../shared/frame.tsx'
import { mountNativePage } from '../shared/mount-page.tsx'
import { addressLocale, declareLanguage } from '../shared/page-address.ts'
import { ProfileCreateApp } from './app.tsx'

const locale = addressLocale()

declareLanguage(locale)
mountNativePage(
  'tovu-profile-create: root element is missing',
  <>
    <DesktopFrame />
    <ProfileCreateApp copy={desktopProfileCreateCopy(locale)} />
  </>,
)
