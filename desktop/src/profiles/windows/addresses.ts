// The answers of the two profile pages.
import {
  type DesktopProfileSelectionAction,
  PROFILE_CREATE_SCHEME,
  PROFILE_SELECTOR_SCHEME,
  type ProfileCreateAction,
} from '../../contracts/profile-pages.ts'
import { isOneOf } from '../../contracts/records.ts'
import { exactParameters, parsePrivateAddress } from '../../local-windows/private-address.ts'

const MAX_TYPED_NAME_BYTES = 1024
const MAX_NAME_BYTES = 255

/** A first sieve for a name that comes from a page. The catalog applies the full rule. */
export function isPlausibleProfileName(name: string | undefined): name is string {
  return !!name && Buffer.byteLength(name) <= MAX_NAME_BYTES && !/[/\\\0\r\n]/.test(name)
}

export function parseProfileCreateAction(href: string): ProfileCreateAction | undefined {
  const address = parsePrivateAddress(href, PROFILE_CREATE_SCHEME)
  if (!address) return undefined
  const { action, query } = address
  if (action === 'cancel' && query.size === 0) return { action }
  // A bad name still passes here: the user must hear that it was refused.
  const [name] = exactParameters(query, 'name')
  if (action !== 'submit' || name === undefined) return undefined
  return Buffer.byteLength(name) <= MAX_TYPED_NAME_BYTES ? { action, name } : undefined
}

export function parseDesktopProfileSelectionAction(href: string): DesktopProfileSelectionAction | undefined {
  const address = parsePrivateAddress(href, PROFILE_SELECTOR_SCHEME)
  if (!address) return undefined
  const { action, query } = address
  if (isOneOf(['cancel', 'create', 'restart'], action) && query.size === 0) return { action }
  const [name] = exactParameters(query, 'name')
  return action === 'switch' && isPlausibleProfileName(name) ? { action, name } : undefined
}
