import type { Context } from '@tarnel-ai/korvel'
import { resolveProfileDir } from '@tarnel-ai/tovu-app-boot'
import type { DesktopRuntime } from '../../contracts/runtime.ts'
import { createDesktopWebProfile } from '../../profiles/catalog/creation.ts'
import { canDeleteDesktopProfile, deleteDesktopProfile } from '../../profiles/catalog/deletion.ts'
import { listDesktopProfiles } from '../../profiles/catalog/discovery.ts'
import { selectDesktopProfile } from '../../profiles/catalog/selection.ts'
import { clearDesktopProfilePluginState } from '../../profiles/plugins/disabled-state.ts'
import type { DesktopProfileServiceBootstrap } from '../../profiles/service/profile-service.ts'
import { clearDesktopProfilePreferences } from '../../profiles/state/preferences.ts'
import { clearDesktopProfileUsageHistory } from '../../profiles/state/usage.ts'
import { logFailure } from '../log-failure.ts'
import type { DesktopHostOptions } from '../options.ts'

/** What stands behind the `desktopProfiles` service. */
export function profileOperations(
  ctx: Context,
  options: DesktopHostOptions,
  runtime: DesktopRuntime,
): DesktopProfileServiceBootstrap {
  const { homeDir: home, selectionStatePath, activeProfileName } = options
  const deletion = { home, selectionStatePath, currentProfileName: activeProfileName }
  const clearHistory = (dir: string) => clearDesktopProfileUsageHistory(options.releaseUserDataLocations, dir)

  return {
    current: { name: activeProfileName, dir: options.prepared.profile.dir },
    list: () => listDesktopProfiles(home),
    create(name) {
      const profile = createDesktopWebProfile(home, name)
      // History is kept by folder, so an earlier profile of this name would pass its checkpoints on.
      clearHistory(profile.dir)
      return profile
    },
    canDelete: (name) => canDeleteDesktopProfile(deletion, name),
    async delete(name) {
      const dir = resolveProfileDir(name, home)
      const clearDisabledState = () => clearDesktopProfilePluginState(options.pluginManagementStatePath, name)
      await deleteDesktopProfile(
        { ...deletion, clearDisabledState, clearCheckpoint: () => clearHistory(dir) },
        name,
      )
      try {
        await clearDesktopProfilePreferences(options.marketUserDataDir, dir)
      } catch (cause) {
        logFailure(ctx, 'deleted Profile left stale preference state')(cause)
      }
    },
    persistSelection: (name) => void selectDesktopProfile(selectionStatePath, home, name),
    requestRestart: () => runtime.requestRestart(),
  }
}
