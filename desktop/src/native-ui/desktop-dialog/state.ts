/*
 * Turns untyped records into dialog state and progress, field by field, so that one bad value
 * costs only its own field. The first state is itself made as a repaint over blank defaults, which
 * lets both go through the same checks. Heading, advisory and presentation are settled then, and
 * no repaint changes them.
 */
import {
  DESKTOP_DIALOG_PRESENTATIONS,
  DESKTOP_DIALOG_TYPES,
  type DesktopDialogProgress,
  type DesktopDialogState,
} from '../../contracts/desktop-dialog.ts'
import { isOneOf, isStringList } from '../../contracts/records.ts'

type Fields = Record<string, unknown>

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
/**
 * NaN passes as a number here; the progress texts treat it as 0.
 */
const number = (value: unknown) => (typeof value === 'number' ? value : undefined)

/**
 * A `cancelId` of -1 matches no button, so none is styled as the cancel button.
 */
export function readDialogState(record: Fields): DesktopDialogState {
  return repainted(record, {
    type: 'none',
    title: '',
    heading: text(record.heading),
    message: '',
    advisory: text(record.advisory),
    buttons: [],
    defaultId: 0,
    cancelId: -1,
    presentation: isOneOf(DESKTOP_DIALOG_PRESENTATIONS, record.presentation)
      ? record.presentation
      : 'default',
  })
}

/** Repaints do not add up: each is laid over the first state, and one without a detail removes it. */
export function repainted(record: Fields, initial: DesktopDialogState): DesktopDialogState {
  // If the first repaint changes the message and the second only the title, the second shows the
  // initial message again.
  return {
    ...initial,
    type: isOneOf(DESKTOP_DIALOG_TYPES, record.type) ? record.type : initial.type,
    title: text(record.title) ?? initial.title,
    message: text(record.message) ?? initial.message,
    detail: text(record.detail),
    buttons: isStringList(record.buttons) ? record.buttons : initial.buttons,
    defaultId: number(record.defaultId) ?? initial.defaultId,
    cancelId: number(record.cancelId) ?? initial.cancelId,
  }
}

/**
 * An absent `total` stays undefined, which means that the size is unknown.
 */
export function readProgress(record: Fields, state: DesktopDialogState): DesktopDialogProgress {
  return {
    message: text(record.message) ?? state.message,
    detail: text(record.detail) ?? state.detail,
    received: number(record.received) ?? 0,
    total: number(record.total),
  }
}
