// @vitest-environment jsdom
import { act } from 'react'
import { expect, test } from 'vitest'
import { renderer } from '../../../testing/render.ts'
import { en } from '../settings/texts.ts'
import { DesktopNativeActions } from './native-actions.tsx'

const buttons = () => [...document.querySelectorAll('button')]
/**
 * Parentheses mark a disabled button, so one list shows order, text and state.
 */
const shown = () =>
  buttons().map(({ textContent, disabled }) => (disabled ? `(${textContent})` : textContent))
const failure = () => document.querySelector('[role="alert"]')?.textContent
/**
 * The open menu follows its toggle in the document and has an entry with the same text, 'Restart'.
 * Taking the last match presses the toggle while the menu is closed and the entry once it is open.
 */
const press = (text: string) =>
  act(async () =>
    buttons()
      .findLast((button) => button.textContent === text)
      ?.click(),
  )

test('runs one action at a time, and shows its failure until the next one starts', async () => {
  const restart = Promise.withResolvers<void>()
  // A promise that never settles keeps its action running, so the busy state can be observed.
  const never = () => new Promise(() => {})
  const api = {
    restart: () => restart.promise,
    openTerminal: never,
    restartToRecovery: never,
    reloadRenderer: never,
    toggleDeveloperTools: never,
  }
  await renderer()(<DesktopNativeActions api={api} t={(key) => en[key]} placement="settings" />)
  await press('Restart')
  expect(shown()).toEqual(['Open Tovu Terminal', 'Restart', 'Reload', 'Restart', 'Restart in Recovery Mode'])

  await press('Restart')
  expect(shown()).toEqual(['(Open Tovu Terminal)', '(Restarting…)'])
  // The alert must show the translated text and not the reason of the rejection.
  await act(async () => restart.reject(new Error('private reason')))
  expect(failure()).toBe(en.restartDesktopError)

  await press('Open Tovu Terminal')
  expect([failure(), ...shown()]).toEqual([undefined, '(Opening…)', '(Restart)'])
})
