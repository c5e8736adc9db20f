// Switches a bundle off or on for the next generation. The profile itself is never edited.
import { readDisabledState, withDisabledStateLock, writeDisabledState } from './disabled-state.ts'
import { asPluginsError, DesktopPluginsError } from './errors.ts'
import {
  assertStateBootstrap,
  type DesktopPluginStateBootstrap,
  type DesktopProfileManifestBundle,
  readDesktopProfileBundleInventory,
} from './inventory.ts'
import { desktopPluginBundleMutable, isSafePackageName } from './package-names.ts'

export type BundleAction = 'disable' | 'enable'

export interface DesktopPluginDisableResult {
  readonly packageName: string
}
export type DesktopPluginEnableResult = DesktopPluginDisableResult

/** Runs under the lock before anything is read. Its failure passes through as it is, and nothing is written. */
type Authorize = () => void | Promise<void>

export function disableDesktopProfileBundle(
  bootstrap: DesktopPluginStateBootstrap,
  packageName: string,
  authorize?: Authorize,
): Promise<DesktopPluginDisableResult> {
  return switchBundle('disable', bootstrap, packageName, authorize)
}

export function enableDesktopProfileBundle(
  bootstrap: DesktopPluginStateBootstrap,
  packageName: string,
  authorize?: Authorize,
): Promise<DesktopPluginEnableResult> {
  return switchBundle('enable', bootstrap, packageName, authorize)
}

/**
 * Checks what needs no file, then takes the lock, asks authorize, checks the bundle against the
 * current inventory and writes the new state. Any failure before the write leaves the stored state
 * as it was.
 */
export async function switchBundle(
  action: BundleAction,
  bootstrap: DesktopPluginStateBootstrap,
  packageName: string,
  authorize?: Authorize,
): Promise<DesktopPluginDisableResult> {
  // True only while authorize runs, so that the catch can tell the caller's own refusal from a
  // failure of the switch.
  let authorizing = false
  try {
    assertStateBootstrap(bootstrap)
    // A name that can never be switched is refused before the lock is taken and its folder
    // created.
    if (!isSafePackageName(packageName)) throw targetUnavailable()
    if (!desktopPluginBundleMutable(packageName)) throw targetImmutable(action)
    await withDisabledStateLock(bootstrap.statePath, async () => {
      authorizing = true
      await authorize?.()
      authorizing = false
      // Read after the lock and authorize, since either wait leaves time for the manifest or the
      // state to change.
      const inventory = readDesktopProfileBundleInventory(bootstrap)
      assertSwitchable(
        action,
        inventory.find((bundle) => bundle.packageName === packageName),
      )

      const state = readDisabledState(bootstrap.statePath)
      // Other profiles, and stored names that have left the manifest, stay in the map and are
      // written back.
      const names = state.get(bootstrap.profileName) ?? new Set<string>()
      if (action === 'disable') names.add(packageName)
      else names.delete(packageName)
      // The map's set method returns the map itself. When the last name was removed, the writer
      // leaves out the profile's empty entry.
      await writeDisabledState(bootstrap.statePath, state.set(bootstrap.profileName, names))
    })
    return { packageName }
  } catch (cause) {
    // The refusal of authorize is rethrown as the same object. Elsewhere a DesktopPluginsError
    // keeps its code, and other failures become persistence-failed.
    throw authorizing ? cause : asPluginsError(cause)
  }
}

/**
 * Narrows the bundle for the caller once it returns. A missing bundle is reported first, then an
 * immutable one, then one that already has the wanted status.
 */
export function assertSwitchable(
  action: BundleAction,
  bundle: DesktopProfileManifestBundle | undefined,
): asserts bundle is DesktopProfileManifestBundle {
  if (!bundle) throw targetUnavailable()
  if (!bundle.mutable) throw targetImmutable(action)
  // The wanted status is the refused one: disabling a bundle whose status is disabled fails with
  // the code already-disabled.
  if (bundle.status === (action === 'disable' ? 'disabled' : 'active')) {
    throw new DesktopPluginsError(
      `already-${bundle.status}`,
      `This Desktop bundle is already ${bundle.status}.`,
    )
  }
}

export function targetUnavailable(): DesktopPluginsError {
  return new DesktopPluginsError('invalid-target', 'The Desktop plugin target is no longer available.')
}

function targetImmutable(action: BundleAction): DesktopPluginsError {
  // The appended d completes the verb: disable gives "disabled", enable gives "enabled".
  return new DesktopPluginsError('immutable-target', `This Desktop bundle cannot be ${action}d.`)
}
