// What the launcher lends to recovery. It grows stage by stage, so an early failure gets fewer of these.
import type { DesktopLocale } from '../contracts/locale.ts'
import type { DesktopStartupFailureStage } from '../contracts/startup.ts'
import type { DesktopStartupRecoveryProfileActions } from '../profiles/windows/selection-window.ts'
import type { DesktopStartupRecoveryController } from './controller.ts'

export interface DesktopStartupRecoveryDataActions {
  readonly currentDirectory: string
  readonly usingDefaultDirectory: boolean
  /** Asked at the click, so that the confirmation says what will be done. */
  defaultDirectoryMissing(): boolean
  changeDirectory(target: string, signal: AbortSignal): Promise<void>
  restoreDefaultDirectory(signal: AbortSignal, createIfMissing: boolean): Promise<void>
  /** Moves the current home to the trash and recreates it empty. */
  resetDirectory(): Promise<void>
}

export interface DesktopStartupRecoveryConfigurationPaths {
  readonly settingsDocument: string
  readonly profilePatch: string
  readonly profileManifest: string
  readonly profileDirectory: string
}

export interface DesktopStartupRecoveryWindowOptions {
  readonly locale: DesktopLocale
  readonly failureStage: DesktopStartupFailureStage
  /** Already masked. */
  readonly failureDetail: string
  readonly requested?: boolean
  readonly safeModeActive?: boolean
  readonly controller?: DesktopStartupRecoveryController
  readonly configurationPaths?: DesktopStartupRecoveryConfigurationPaths
  readonly profileActions?: DesktopStartupRecoveryProfileActions
  readonly dataActions?: DesktopStartupRecoveryDataActions
  /** Completes with the archive's path. */
  exportDiagnostics(signal: AbortSignal): Promise<string>
  openTerminal?(): void | Promise<void>
  /** Prepares the environment; the relaunch into it is the launcher's. */
  enterSafeMode?(): void | Promise<void>
}

export type RecoveryWindowResult = 'restart' | 'safe-mode' | 'quit'
