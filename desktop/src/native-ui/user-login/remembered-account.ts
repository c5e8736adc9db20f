// The account name, for a user who asks to be remembered. The form works without the page's storage too.
import { attempt } from '../../contracts/attempt.ts'

const FLAG_KEY = 'tovu-desktop-login-remember-me'
const ACCOUNT_KEY = 'tovu-desktop-login-username'
/** Earlier versions kept the password. */
const PASSWORD_KEY = 'tovu-desktop-login-password'

/** Nothing unless the user chose to be remembered. */
export function recallAccount(): string | undefined {
  return attempt(() => {
    localStorage.removeItem(PASSWORD_KEY)
    return localStorage.getItem(FLAG_KEY) === '1' ? (localStorage.getItem(ACCOUNT_KEY) ?? '') : undefined
  })
}

export function rememberAccount(account: string): void {
  attempt(() => {
    localStorage.setItem(FLAG_KEY, '1')
    localStorage.setItem(ACCOUNT_KEY, account)
  })
}

export function forgetAccount(): void {
  attempt(() => {
    for (const key of [FLAG_KEY, ACCOUNT_KEY, PASSWORD_KEY]) localStorage.removeItem(key)
  })
}
