/*
 * Starts the recovery page: it reads the view model under a length limit, settles locale and copy,
 * and mounts RecoveryApp, or a plain alert when there is no state.
 */
import { type DesktopStartupRecoveryViewModel, MAX_RECOVERY_STATE_LENGTH } from '../../contracts/recovery.ts'
import { desktopRecoveryCopy } from '../../contracts/recovery-texts.ts'
import { DesktopFrame } from '../shared/frame.tsx'
import { Alert } from '../shared/kit/alert.tsx'
import { mountNativePage } from '../shared/mount-page.tsx'
import { addressLocale, declareLanguage, readTrustedPageState } from '../shared/page-address.ts'
import { RecoveryApp } from './app.tsx'

const state = readTrustedPageState<DesktopStartupRecoveryViewModel>(MAX_RECOVERY_STATE_LENGTH)
const locale = state?.locale ?? addressLocale()
/**
 * Worked out before the check for a state, because the fallback alert takes its title and body
 * from the same copy.
 */
const copy = desktopRecoveryCopy(locale)

declareLanguage(locale)
mountNativePage(
  'tovu-recovery: root element is missing',
  <>
    <DesktopFrame />
    {state ? (
      <RecoveryApp state={state} copy={copy} />
    ) : (
      <main className="tovuNativeContent grid h-full place-items-center px-5 pb-5">
        <Alert variant="destructive" title={copy.title} className="max-w-md">
          {copy.fallbackBody}
        </Alert>
      </main>
    )}
  </>,
)
