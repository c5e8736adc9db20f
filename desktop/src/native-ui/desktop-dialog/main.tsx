/*
 * Reads the dialog's state once, within a length limit, and mounts either the dialog or a short
 * message when there is no state to read. Single bad fields do not lead to that message, because
 * `readDialogState` replaces them with defaults.
 */
import { MAX_DESKTOP_DIALOG_STATE_LENGTH } from '../../contracts/desktop-dialog.ts'
import { DesktopFrame } from '../shared/frame.tsx'
import { mountNativePage } from '../shared/mount-page.tsx'
import { readPageState } from '../shared/page-address.ts'
import { DesktopDialog } from './dialog.tsx'
import { readDialogState } from './state.ts'

const record = readPageState(MAX_DESKTOP_DIALOG_STATE_LENGTH)

document.documentElement.classList.add('tovuDesktopDialogDocument')
mountNativePage(
  'tovu-desktop-dialog: root element is missing',
  <>
    <DesktopFrame />
    {record ? (
      <DesktopDialog initial={readDialogState(record)} />
    ) : (
      <main className="tovuNativeContent px-5 pb-5 text-center text-sm text-destructive">
        Desktop dialog state is unavailable.
      </main>
    )}
  </>,
)
