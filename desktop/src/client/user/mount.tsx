/*
 * Puts the sign-in gate on the page together with its body class and stylesheet, and returns one
 * disposer for all three.
 */
import { addBodyClass, disposeAll, installStyles, mountOnBody } from '../page/document.ts'
import { DesktopUserGate } from './gate.tsx'
import styles from './user.scss'

export function installUserChromeStyles(): () => void {
  return installStyles('user', styles)
}

export function mountDesktopUserGate(): () => void {
  return disposeAll(
    addBodyClass('tovu-has-user-gate'),
    installUserChromeStyles(),
    mountOnBody({ role: 'user-gate', className: 'tovuDesktopUserGateHost' }, <DesktopUserGate />),
  )
}
