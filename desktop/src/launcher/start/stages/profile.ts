/*
 * Decides which profile this start runs, and points the terminal, the profile directory, the tray
 * and the recovery surface at it. The order carries the logic: existing folders are listed first,
 * the stored selection is handed to the current home, recovery gets its profile actions, and only
 * then is the startup profile determined. What must end with this generation is registered with it
 * for release.
 */
import { resolveProfileDir } from '@tarnel-ai/tovu-app-boot'
import { app } from 'electron'
import type { DesktopTrayItem } from '../../../contracts/runtime.ts'
import { shareInFlight } from '../../../contracts/single-run.ts'
import { desktopTrayLabel } from '../../../plugin-kit/tray-labels.ts'
import { profilesFolderEntries } from '../../../profiles/catalog/discovery.ts'
import { beginDesktopProfileStartup, desktopProfileStatePath } from '../../../profiles/catalog/selection.ts'
import { handSelectionTo } from '../../../profiles/catalog/selection-owner.ts'
import {
  clearDesktopProfileUsageHistory,
  type DesktopReleaseUserDataLocations,
  desktopReleaseUserDataLocations,
} from '../../../profiles/state/usage.ts'
import { recoveryProfileActions, WatchedSelection } from '../../recovery-actions/profile-actions.ts'
import type { Start } from '../begin.ts'
import type { Home } from './home.ts'

export interface Profile {
  readonly profileName: string
  readonly profileDir: string
  readonly homeDir: string
  /**
   * One object shared by the recovery actions, the recovery controller and the Host's options, so
   * that they agree on where the selection is stored.
   */
  readonly selection: WatchedSelection
  readonly releaseLocations: DesktopReleaseUserDataLocations
}

export function selectProfile(start: Start, { dir: homeDir }: Home): Profile {
  const { runtime, recovery } = start
  start.progress.enter('profile-selection')
  const releaseLocations = desktopReleaseUserDataLocations(app.getPath('appData'), start.profileStateDir)
  // Listed before `beginDesktopProfileStartup`, which can create the profile. Listed later, a new
  // folder would look like an old one and keep a stale usage history.
  const earlierEntries = profilesFolderEntries(homeDir).map((entry) => entry.name)

  const statePath = desktopProfileStatePath(start.profileStateDir)
  // Has to come before anything below reads the selection from this path.
  handSelectionTo(statePath, homeDir)

  // Offered before the decision, which fails when the selected profile is gone.
  const selection = new WatchedSelection(statePath)
  // Bound because the method is passed on as a plain function and would otherwise lose its `this`.
  const openCreator = shareInFlight(recovery.openStartupProfileCreator.bind(recovery), () =>
    recovery.showPreHostSurface(),
  )
  recovery.offer({
    profileActions: recoveryProfileActions({ homeDir, selection, releaseLocations, openCreator }),
  })

  const { profileName } = beginDesktopProfileStartup(statePath, homeDir)
  // The name is known only now, although recovery already holds this same object.
  selection.expect(profileName)
  const profileDir = resolveProfileDir(profileName, homeDir)
  // A profile made just now must not inherit the history of an earlier one at the same path. One whose
  // manifest was lost keeps its own, since its checkpoints bring the file back.
  if (!earlierEntries.includes(profileName)) clearDesktopProfileUsageHistory(releaseLocations, profileDir)

  runtime.configureTerminal({ profileName, profileDir, homeDir })
  runtime.configureProfileDirectory(profileDir)
  // The menu bar of macOS outlives a sign-out.
  start.generation.own(() => runtime.configureProfileDirectory(undefined))
  // Offered only after `configureTerminal` has told the terminal which profile to open in.
  recovery.offer({ openTerminal: () => runtime.openTerminal() })

  const trayItem = runtime.registerTrayItem(safeModeTrayItem(start))
  start.generation.own(() => trayItem.dispose())
  return { profileName, profileDir, homeDir, selection, releaseLocations }
}

function safeModeTrayItem({ safeMode, runtime, exit }: Start): DesktopTrayItem {
  // A function, so that the label follows the locale at the time it is asked for.
  const label = () => desktopTrayLabel(runtime.locale, safeMode ? 'exitSafeMode' : 'enterSafeMode')
  // The item is a way out in Safe Mode, as a plain restart, and a way in otherwise.
  return safeMode
    ? { group: 'status', order: -100, label, invoke: () => exit.restart() }
    : { group: 'tools', order: 100, label, invoke: () => runtime.requestSafeModeRestart() }
}
