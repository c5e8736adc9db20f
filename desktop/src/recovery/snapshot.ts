// What the page may know of a profile's bundles and checkpoints.
import type { DesktopStartupRecoveryBundle, DesktopStartupRecoveryCheckpoint } from '../contracts/recovery.ts'
import type { ProfileCheckpointSlot } from '../profiles/checkpoints/store.ts'
import type { DesktopProfileManifestBundle } from '../profiles/plugins/inventory.ts'

/**
 * `uninstallable` decides before `mutable`: a bundle with both belongs to the profile. One that is
 * only mutable is external, one with neither is core, and those two offer no action.
 */
export function projectBundle(
  { packageName, status, mutable, uninstallable }: DesktopProfileManifestBundle,
  bundleId: string,
): DesktopStartupRecoveryBundle {
  const bundle = { bundleId, packageName, status }
  if (uninstallable) return { ...bundle, owner: 'profile', action: 'uninstall' }
  return { ...bundle, owner: mutable ? 'external' : 'core', action: null }
}

export function projectCheckpoint(slot: ProfileCheckpointSlot): DesktopStartupRecoveryCheckpoint {
  const { slotId, manifest, pluginCount, totalBytes } = slot
  // A slot that lacks either its snapshot or its manifest is shown as empty, without further
  // details.
  if (!slot.snapshotExists || !manifest) return { slotId, status: 'empty' }
  const { capturedAt, appVersion, provider, files } = manifest
  // The manifest also lists files that were absent at capture: three entries with one absent count
  // as two.
  const fileCount = files.filter((file) => file.present).length
  return { slotId, status: 'available', capturedAt, appVersion, provider, fileCount, pluginCount, totalBytes }
}
