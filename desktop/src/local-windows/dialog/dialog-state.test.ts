/*
 * Checks the rules of dialog state without opening a window: which addresses count as an answer,
 * how button indexes are kept in range, how many buttons are allowed, and how a long detail is cut
 * to fit the page's address.
 */
import { expect, test } from 'vitest'
import { MAX_DESKTOP_DIALOG_STATE_LENGTH } from '../../contracts/desktop-dialog.ts'
import { encodePageState } from '../private-address.ts'
import { initialDialogState, parseDesktopDialogResponse, repaintedDialogState } from './dialog-state.ts'

const OPTIONS = { title: 'T', message: 'M', buttons: ['Continue', 'Cancel'] }

test('takes only an exact answer that names a button', () => {
  expect(parseDesktopDialogResponse('tovu-desktop-dialog://response?id=1', 2)).toBe(1)
  // With two buttons only 0 and 1 are answers, so 2 is the first index too many. `01` and `1.0`
  // equal 1 as numbers, but are refused for their spelling.
  const forged = [
    '?id=2',
    '?id=-1',
    '?id=01',
    '?id=1.0',
    '?id=',
    '',
    '?id=1&x=1',
    '/?id=1',
    ':80?id=1',
    '?id=1#x',
  ]
    .map((rest) => `tovu-desktop-dialog://response${rest}`)
    .concat(
      'https://response?id=1',
      'tovu-desktop-dialog://me@response?id=1',
      'tovu-desktop-dialog://other?id=1',
      '::',
    )
  expect(forged.filter((address) => parseDesktopDialogResponse(address, 2) !== undefined)).toEqual([])
})

test('keeps the default and cancel buttons within the buttons shown', () => {
  // No button sits at 0.5, so cancel falls back to the last one, index 1. Without buttons the same
  // fallbacks give 0 and -1.
  const state = initialDialogState({ ...OPTIONS, heading: 'H', detail: 'D', defaultId: 1, cancelId: 0.5 })
  expect(state).toMatchObject({ defaultId: 1, cancelId: 1 })
  expect(repaintedDialogState(state, { buttons: [], detail: null })).toMatchObject({
    heading: 'H',
    detail: undefined,
    defaultId: 0,
    cancelId: -1,
  })
})

test('only the progress panel may have no buttons', () => {
  expect(() => initialDialogState({ ...OPTIONS, buttons: [] })).toThrow('requires 1-4 buttons')
  expect(() =>
    initialDialogState({ ...OPTIONS, presentation: 'update-progress', buttons: [...'abcde'] }),
  ).toThrow('0-4')
})

test.for(['x', '错', '😀', '\u0001'])(
  'shortens a long detail of %j just enough for the page to accept it',
  (character) => {
    const state = initialDialogState({ ...OPTIONS, detail: character.repeat(100_000) })
    expect(encodePageState(state).length).toBeLessThanOrEqual(MAX_DESKTOP_DIALOG_STATE_LENGTH)
    // The lower bound catches a cut that throws away more than it must.
    expect(encodePageState(state).length).toBeGreaterThan(MAX_DESKTOP_DIALOG_STATE_LENGTH - 100)
    expect(state.detail?.endsWith(`${character}…`)).toBe(true)
  },
)
