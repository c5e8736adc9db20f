/*
 * Supplies the callbacks that the profile service runs on, all bound to one home directory and to
 * the profile that this generation started with. Selecting a profile only stores the choice; the
 * restart is a call of its own. Deleting runs in two stages, and only the first can fail the
 * operation.
 */
import type { Context } from '@tarnel-ai/korvel'
import { resolveProfileDir } from '@tarnel-ai/tovu-app-boot'
import { logFailure } from '../../base/error-log.ts'
import type { DesktopRuntime } from '../../contracts/runtime.ts'
import { canDeleteDesktopProfile, deleteDesktopProfile } from '../../profiles/catalog/deletion.ts'
import { listDesktopProfiles } from '../../profiles/catalog/discovery.ts'
import { selectDesktopProfile } from '../../profiles/catalog/selection.ts'
import { clearDesktopProfilePluginState } from '../../profiles/plugins/disabled-state.ts'
import type { DesktopProfileServiceBootstrap } from '../../profiles/service/profile-service.ts'
import { createFreshDesktopProfile } from '../../profiles/state/fresh-profile.ts'
import { clearDesktopProfilePreferences } from '../../profiles/state/preferences.ts'
import { clearDesktopProfileUsageHistory } from '../../profiles/state/usage.ts'
import type { DesktopHostOptions } from '../options.ts'

/** What stands behind the `desktopProfiles` service. */
export function profileOperations(
  ctx: Context,
  options: DesktopHostOptions,
  runtime: DesktopRuntime,
): DesktopProfileServiceBootstrap {
  const { homeDir: home, selectionStatePath, activeProfileName, releaseUserDataLocations } = options
  // Shared by canDelete and delete, so that both judge by the same home, selection file and
  // running profile.
  const deletion = { home, selectionStatePath, currentProfileName: activeProfileName }

  return {
    current: { name: activeProfileName, dir: options.prepared.profile.dir },
    list: () => listDesktopProfiles(home),
    create: (name) => createFreshDesktopProfile(home, name, releaseUserDataLocations),
    canDelete: (name) => canDeleteDesktopProfile(deletion, name),
    async delete(name) {
      const dir = resolveProfileDir(name, home)
      // Neither clean-up runs here; both are handed over, and deleteDesktopProfile decides when to
      // call them.
      const clearDisabledState = () => clearDesktopProfilePluginState(options.pluginManagementStatePath, name)
      const clearCheckpoint = () => clearDesktopProfileUsageHistory(releaseUserDataLocations, dir)
      await deleteDesktopProfile({ ...deletion, clearDisabledState, clearCheckpoint }, name)
      // The profile is already gone, so a failure here is only logged; rejecting would report a
      // finished deletion as failed. A rejection from the deletion itself skips this step and
      // reaches the caller.
      try {
        await clearDesktopProfilePreferences(options.marketUserDataDir, dir)
      } catch (cause) {
        logFailure(ctx.logger, 'deleted Profile left stale preference state')(cause)
      }
    },
    persistSelection: (name) => void selectDesktopProfile(selectionStatePath, home, name),
    requestRestart: () => runtime.requestRestart(),
  }
}
