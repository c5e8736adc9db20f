// What passes between the Recovery Assistant's window and its page: the whole state down, one action up.
import type { DesktopLocale } from './locale.ts'
import type { DesktopStartupFailureStage } from './startup.ts'

export const RECOVERY_SCHEME = 'tovu-recovery:'
export const MAX_RECOVERY_STATE_LENGTH = 512_000
export const MAX_RECOVERY_PATH_BYTES = 32 * 1024

/** In the order shown, which is also the order in which to try them. */
export const DESKTOP_RECOVERY_TABS = [
  'quick',
  'plugins',
  'rollback',
  'profiles',
  'data',
  'diagnostics',
] as const
export type DesktopRecoveryTab = (typeof DESKTOP_RECOVERY_TABS)[number]

export type DesktopStartupRecoveryOperationStage =
  | 'checkpoint-restore'
  | 'dependency-materialization'
  | 'plugin-change'

export type RecoveryNoticeTone = 'info' | 'success' | 'warning' | 'error'

export interface RecoveryNotice {
  readonly tone: RecoveryNoticeTone
  readonly title: string
  readonly body: string
}

export interface DesktopStartupRecoveryBundle {
  /** Opaque, and known only to the controller that issued it. */
  readonly bundleId: string
  readonly packageName: string
  readonly status: 'active' | 'disabled'
  readonly owner: 'core' | 'profile' | 'external'
  readonly action: 'uninstall' | null
}

export type RecoverySlotId = `slot-${1 | 2 | 3}`

export interface DesktopStartupRecoveryCheckpoint {
  readonly slotId: RecoverySlotId
  readonly status: 'available' | 'empty'
  readonly capturedAt?: string
  readonly appVersion?: string
  readonly provider?: string
  readonly fileCount?: number
  readonly pluginCount?: number
  readonly totalBytes?: number
}

/** Holds no path, digest or identity of a checkpoint. */
export interface DesktopStartupRecoverySnapshot {
  readonly profileName: string
  readonly bundles: readonly DesktopStartupRecoveryBundle[]
  readonly checkpoints: readonly DesktopStartupRecoveryCheckpoint[]
}

export interface DesktopStartupRecoveryProfile {
  readonly name: string
  /** The stored selection, which need not be the profile that this process started with. */
  readonly current: boolean
  readonly selectable: boolean
}

export type RecoveryDiagnosticsState =
  | { readonly status: 'saving' | 'failed' }
  | { readonly status: 'saved'; readonly filename: string }

interface RecoveryDataDirectoryState {
  readonly currentDirectory: string
  readonly usingDefaultDirectory: boolean
  readonly editing: boolean
  readonly draftDirectory?: string
}

export interface DesktopStartupRecoveryViewModel {
  readonly locale: DesktopLocale
  readonly failureStage: DesktopStartupFailureStage
  readonly failureDetail: string
  /** The user asked for Recovery Mode, so there is no failure to show. */
  readonly requested?: true
  readonly snapshot?: DesktopStartupRecoverySnapshot
  readonly diagnostics: RecoveryDiagnosticsState
  readonly notice?: RecoveryNotice
  readonly busy: boolean
  /** A change was made that the next start will use. */
  readonly restartReady: boolean
  readonly activeTab: DesktopRecoveryTab
  readonly configurationAvailable: boolean
  readonly profileDirectory?: string
  readonly dataDirectory?: RecoveryDataDirectoryState
  readonly profiles?: readonly DesktopStartupRecoveryProfile[]
  readonly profileActionToken?: string
  readonly terminalAvailable?: true
  readonly profileCreatorAvailable?: true
  readonly safeModeAvailable?: true
  readonly safeModeActive?: true
}

export const PARAMETERLESS_RECOVERY_ACTIONS = [
  'export-diagnostics',
  'show-diagnostics',
  'open-settings-document',
  'open-profile-patch',
  'open-profile-manifest',
  'open-profile-directory',
  'open-terminal',
  'open-profile-creator',
  'enter-safe-mode',
  'begin-change-data-directory',
  'restore-default-data-directory',
  'cancel-change-data-directory',
  'browse-data-directory',
  'factory-reset',
  'restart',
  'quit',
] as const

export type DesktopStartupRecoveryAction =
  | { readonly action: (typeof PARAMETERLESS_RECOVERY_ACTIONS)[number] }
  | { readonly action: 'preview-uninstall'; readonly id: string }
  | { readonly action: 'preview-checkpoint' | 'open-checkpoint'; readonly id: RecoverySlotId }
  | { readonly action: 'switch-profile'; readonly id: string; readonly name: string }
  | { readonly action: 'apply-data-directory'; readonly path: string }
