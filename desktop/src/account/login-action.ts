import {
  type DesktopLoginCredentials,
  MAX_CREDENTIAL_BYTES,
  USER_LOGIN_SCHEME,
} from '../contracts/user-login.ts'
import { parsePrivateAddress } from '../local-windows/private-address.ts'

export interface UserLoginAction extends DesktopLoginCredentials {
  readonly action: 'submit'
}

/** What the sign-in page submitted, or nothing when the address is not exactly such a submission. */
export function parseUserLoginAction(href: string): UserLoginAction | undefined {
  const address = parsePrivateAddress(href, USER_LOGIN_SCHEME)
  if (address?.action !== 'submit') return undefined
  const [first, second, ...others] = address.query
  if (first?.[0] !== 'username' || second?.[0] !== 'password' || others.length > 0) return undefined
  const [username, password] = [first[1], second[1]]
  return isCredential(username) && isCredential(password)
    ? { action: 'submit', username, password }
    : undefined
}

function isCredential(value: string): boolean {
  return value !== '' && Buffer.byteLength(value) <= MAX_CREDENTIAL_BYTES && !/[\0\r\n]/.test(value)
}
