import type {
  DesktopRecoveryTab,
  DesktopStartupRecoveryProfile,
  DesktopStartupRecoverySnapshot,
  DesktopStartupRecoveryViewModel,
  RecoveryDiagnosticsState,
  RecoveryNotice,
} from '../../contracts/recovery.ts'
import type { DesktopStartupRecoveryWindowOptions } from '../capabilities.ts'
import { truncateDetail } from '../controller-error.ts'

/** What the user's actions change. */
export interface AssistantState {
  busy: boolean
  restartReady: boolean
  activeTab: DesktopRecoveryTab
  snapshot?: DesktopStartupRecoverySnapshot
  profiles?: readonly DesktopStartupRecoveryProfile[]
  /** Present while the data-directory editor is open. */
  editor?: { readonly draft?: string }
}

/** Capabilities become flags here, and whatever is undefined drops out of the JSON. */
export function recoveryViewModel(
  options: DesktopStartupRecoveryWindowOptions,
  state: AssistantState,
  diagnostics: RecoveryDiagnosticsState,
  notice: RecoveryNotice | undefined,
): DesktopStartupRecoveryViewModel {
  const { configurationPaths, dataActions, profileActions } = options
  return {
    locale: options.locale,
    failureStage: options.failureStage,
    // A state beyond the page's limit would leave a screen without a single action, at every start.
    failureDetail: truncateDetail(options.failureDetail),
    requested: flag(options.requested),
    snapshot: state.snapshot,
    diagnostics,
    notice,
    busy: state.busy,
    restartReady: state.restartReady,
    activeTab: state.activeTab,
    configurationAvailable: configurationPaths !== undefined,
    profileDirectory: configurationPaths?.profileDirectory,
    dataDirectory: dataActions && {
      currentDirectory: dataActions.currentDirectory,
      usingDefaultDirectory: dataActions.usingDefaultDirectory,
      editing: state.editor !== undefined,
      draftDirectory: state.editor?.draft,
    },
    profiles: state.profiles,
    profileActionToken: profileActions?.token,
    terminalAvailable: flag(options.openTerminal),
    profileCreatorAvailable: flag(profileActions),
    safeModeAvailable: flag(options.enterSafeMode),
    safeModeActive: flag(options.safeModeActive),
  }
}

function flag(value: unknown): true | undefined {
  return value ? true : undefined
}
