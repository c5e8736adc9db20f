/*
 * Turns a navigation address of the recovery page into a typed action, or into undefined. The
 * scheme is checked first, then the action name picks which query parameters must be present, and
 * a guard checks each value. These are checks of form only; whether an id or a path is valid is
 * decided where the action is performed.
 */
import { isOneOf } from '../../contracts/records.ts'
import {
  type DesktopStartupRecoveryAction,
  MAX_RECOVERY_PATH_BYTES,
  PARAMETERLESS_RECOVERY_ACTIONS,
  RECOVERY_SCHEME,
} from '../../contracts/recovery.ts'
import { exactParameters, parsePrivateAddress } from '../../local-windows/private-address.ts'
import { DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS } from '../../profiles/checkpoints/format.ts'
import { isPlausibleProfileName } from '../../profiles/windows/addresses.ts'

/** The action that a navigation of the page stands for. Anything else is no action at all. */
export function parseDesktopStartupRecoveryAction(href: string): DesktopStartupRecoveryAction | undefined {
  const address = parsePrivateAddress(href, RECOVERY_SCHEME)
  if (!address) return undefined
  const { action, query } = address
  switch (action) {
    case 'preview-uninstall': {
      const [id] = exactParameters(query, 'id')
      return isOpaqueId(id) ? { action, id } : undefined
    }
    case 'preview-checkpoint':
    case 'open-checkpoint': {
      const [id] = exactParameters(query, 'id')
      // Slots form a fixed set, so the id is compared with the list itself: 'slot-2' passes and
      // 'slot-4' does not.
      return isOneOf(DESKTOP_PROFILE_CHECKPOINT_SLOT_IDS, id) ? { action, id } : undefined
    }
    case 'switch-profile': {
      const [id, name] = exactParameters(query, 'id', 'name')
      return isOpaqueId(id) && isPlausibleProfileName(name) ? { action, id, name } : undefined
    }
    case 'apply-data-directory': {
      const [path] = exactParameters(query, 'path')
      return isPlausiblePath(path) ? { action, path } : undefined
    }
    default:
      // A stray parameter voids the action, so `factory-reset?path=%2F` is not taken as a plain
      // `factory-reset`.
      return isOneOf(PARAMETERLESS_RECOVERY_ACTIONS, action) && query.size === 0 ? { action } : undefined
  }
}

/** Whoever issued the id checks its exact form. */
function isOpaqueId(id: string | undefined): id is string {
  return id !== undefined && id.length >= 8 && id.length <= 160
}

/**
 * The limit counts UTF-8 bytes, not characters: '数据' counts as 6. The path is returned with its
 * outer spaces, although a path of spaces alone is refused.
 */
function isPlausiblePath(path: string | undefined): path is string {
  return !!path?.trim() && !/[\0\r\n]/.test(path) && Buffer.byteLength(path) <= MAX_RECOVERY_PATH_BYTES
}
