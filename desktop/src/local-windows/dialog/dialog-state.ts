import {
  DESKTOP_DIALOG_SCHEME,
  type DesktopDialogPresentation,
  type DesktopDialogState,
  type DesktopDialogType,
  MAX_DESKTOP_DIALOG_STATE_LENGTH,
} from '../../contracts/desktop-dialog.ts'
import { desktopError } from '../../contracts/errors.ts'
import { encodePageState, hasOnlyKeys, parsePrivateAddress } from '../private-address.ts'

const MAX_BUTTONS = 4
const ACTION_ROW_HEIGHT = 32

export interface DesktopDialogOptions {
  readonly type?: DesktopDialogType
  readonly title: string
  readonly message: string
  readonly detail?: string
  /** Guidance that must not be scrolled away, shown after the detail. */
  readonly advisory?: string
  readonly heading?: string
  /** Pins the content height, so that repaints never resize the window. */
  readonly fixedHeight?: number
  readonly buttons: readonly string[]
  readonly defaultId?: number
  /** The answer of Escape and of closing the window. */
  readonly cancelId?: number
  readonly presentation?: DesktopDialogPresentation
  /** The window stays after an answer. */
  readonly keepOpen?: boolean
  /** By default shown exactly when there is no parent. */
  readonly windowControls?: boolean
}

/** An omitted field keeps its value. */
export interface DesktopDialogStatePatch
  extends Partial<
    Pick<DesktopDialogState, 'type' | 'title' | 'message' | 'buttons' | 'defaultId' | 'cancelId'>
  > {
  /** `null` removes the detail. */
  readonly detail?: string | null
}

export function initialDialogState(options: DesktopDialogOptions): DesktopDialogState {
  const floor = options.presentation === 'update-progress' ? 0 : 1
  if (options.buttons.length < floor || options.buttons.length > MAX_BUTTONS) {
    throw desktopError(`Desktop dialog requires ${floor}-${MAX_BUTTONS} buttons`)
  }
  return fitIntoAddress(dialogState(options))
}

export function repaintedDialogState(
  state: DesktopDialogState,
  patch: DesktopDialogStatePatch,
): DesktopDialogState {
  return dialogState({
    ...state,
    type: patch.type ?? state.type,
    title: patch.title ?? state.title,
    message: patch.message ?? state.message,
    detail: patch.detail === null ? undefined : (patch.detail ?? state.detail),
    buttons: patch.buttons ?? state.buttons,
    defaultId: patch.defaultId ?? state.defaultId,
    cancelId: patch.cancelId ?? state.cancelId,
  })
}

function dialogState(options: DesktopDialogOptions): DesktopDialogState {
  const {
    type = 'none',
    title,
    heading,
    message,
    detail,
    advisory,
    buttons,
    presentation = 'default',
  } = options
  const buttonOr = (index: number | undefined, fallback: number) =>
    index !== undefined && buttons[index] !== undefined ? index : fallback
  const defaultId = buttonOr(options.defaultId, 0)
  const cancelId = buttonOr(options.cancelId, buttons.length - 1)
  return { type, title, heading, message, detail, advisory, buttons, defaultId, cancelId, presentation }
}

/** A page that refuses its state has no buttons, and a modal dialog without buttons can never be left. */
function fitIntoAddress(state: DesktopDialogState): DesktopDialogState {
  const characters = Array.from(state.detail ?? '')
  let fitted = state
  while (characters.length > 0) {
    const share = MAX_DESKTOP_DIALOG_STATE_LENGTH / encodePageState(fitted).length
    if (share >= 1) break
    characters.length = Math.floor(characters.length * share)
    fitted = { ...state, detail: `${characters.join('')}…` }
  }
  return fitted
}

export function parseDesktopDialogResponse(address: string, buttonCount: number): number | undefined {
  const answer = parsePrivateAddress(address, DESKTOP_DIALOG_SCHEME)
  if (answer?.action !== 'response' || !hasOnlyKeys(answer.query, ['id'])) return undefined
  const id = answer.query.get('id') ?? ''
  return /^(?:0|[1-9]\d*)$/.test(id) && Number(id) < buttonCount ? Number(id) : undefined
}

export function desktopDialogSize(presentation: DesktopDialogPresentation) {
  return presentation === 'diagnostic'
    ? { width: 680, height: 460, minWidth: 560, maxWidth: 860 }
    : { width: 480, height: 300, minWidth: 420, maxWidth: 620 }
}

/** Outside Windows the size that a page reports leaves out its action row. */
export function desktopDialogPreferredHeight(
  reported: number,
  platform: string,
  presentation: DesktopDialogPresentation,
): number {
  return platform === 'win32' || presentation === 'profile-compatibility'
    ? reported
    : reported + ACTION_ROW_HEIGHT
}
