// What the dialog window and its page say to each other.

export const DESKTOP_DIALOG_TYPES = ['none', 'info', 'error', 'question', 'warning'] as const
export type DesktopDialogType = (typeof DESKTOP_DIALOG_TYPES)[number]

export const DESKTOP_DIALOG_PRESENTATIONS = [
  'default',
  'diagnostic',
  'profile-compatibility',
  'update-progress',
] as const
export type DesktopDialogPresentation = (typeof DESKTOP_DIALOG_PRESENTATIONS)[number]

export interface DesktopDialogState {
  readonly type: DesktopDialogType
  readonly title: string
  readonly heading?: string
  readonly message: string
  readonly detail?: string
  readonly advisory?: string
  readonly buttons: readonly string[]
  readonly defaultId: number
  readonly cancelId: number
  readonly presentation: DesktopDialogPresentation
}

export interface DesktopDialogProgress {
  readonly message: string
  readonly detail?: string
  readonly received: number
  /** Absent while the size is unknown. */
  readonly total?: number
}

export const DESKTOP_DIALOG_SCHEME = 'tovu-desktop-dialog:'
export const DESKTOP_DIALOG_REPAINT_EVENT = 'tovu-desktop-dialog-state'
export const DESKTOP_DIALOG_PROGRESS_EVENT = 'tovu-desktop-dialog-progress'
/** The page refuses a longer encoded state. */
export const MAX_DESKTOP_DIALOG_STATE_LENGTH = 64_000
