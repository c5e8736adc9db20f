/*
 * Installs the user stylesheet under the key 'user' and returns its disposer.
 */
import { installStyles } from '../page/document.ts'
import styles from './user.scss'

export function installUserChromeStyles(): () => void {
  return installStyles('user', styles)
}
