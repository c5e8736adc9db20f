// @vitest-environment jsdom
import { act } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { renderer } from '../../../testing/render.ts'
import { createStore } from '../page/store.ts'
import { RAIL_SERVICE } from '../rail/store.ts'
import { DesktopUserGate } from './gate.tsx'
import { type DesktopUser, type DesktopUserState, USER_SERVICE } from './identity.ts'

/**
 * One shared object, since the service compares users by identity: an equal copy would count as
 * another user.
 */
const ada = { id: '1', userName: 'ada' }

/**
 * Registers a provider backed by a store of its own. `report` replaces that store's snapshot, as a
 * real provider would announce a change. Disposal runs inside `act` because a mounted gate would
 * redraw on it.
 */
function register(state: DesktopUserState, user: DesktopUser | null = null) {
  const source = createStore({ state, user })
  const dispose = USER_SERVICE.setProvider({
    getState: () => source.getSnapshot().state,
    getUser: () => source.getSnapshot().user,
    subscribe: source.subscribe,
    signOut() {},
    renderLogin: () => 'sign-in form',
    renderPanel: () => null,
  })
  onTestFinished(() => act(dispose))
  return { report: source.set, dispose }
}

test('follows the last provider only, and passes through unregistered between two', () => {
  const seen: string[] = []
  const first = register('authenticated', ada)
  onTestFinished(USER_SERVICE.subscribe(() => seen.push(USER_SERVICE.getState())))
  // A new snapshot with the same state and the same user object, so nothing is announced and
  // `seen` stays empty.
  first.report({ state: 'authenticated', user: ada })
  const second = register('loading')
  // The first provider was detached by the second registration. Neither this report nor the
  // disposal after it may disturb the second.
  first.report({ state: 'anonymous', user: null })
  first.dispose()
  expect(seen).toEqual(['unregistered', 'loading'])
  second.dispose()
  expect(USER_SERVICE.getState()).toBe('unregistered')
})

test.each([
  ['anonymous', undefined],
  ['loading', 'market'],
] as const)('only a fresh sign-in returns to the chat: from %s', (state, active) => {
  // From `anonymous` the sign-in closes the rail, so no entry is active. From `loading` it is a
  // session being confirmed, and `market` stays open.
  const { report } = register(state)
  RAIL_SERVICE.setActiveEntry('market')
  report({ state: 'authenticated', user: ada })
  expect(RAIL_SERVICE.getActiveEntry()).toBe(active)
})

test('a sign-out reaches everybody, though a listener before them fails', () => {
  const { report } = register('authenticated', ada)
  // Cancelling the event marks the error as handled. The test expects the failure as a window
  // error event, not as an exception out of `report`.
  const [heard, failed] = [vi.fn(), vi.fn((event: ErrorEvent) => event.preventDefault())]
  window.addEventListener('error', failed)
  onTestFinished(() => window.removeEventListener('error', failed))
  const failure = new Error('no name to read')
  const unsubscribe = USER_SERVICE.subscribe(() => {
    throw failure
  })
  onTestFinished(unsubscribe)
  onTestFinished(USER_SERVICE.subscribe(() => heard(USER_SERVICE.getUser())))
  report({ state: 'anonymous', user: null })
  expect(heard.mock.calls).toEqual([[null]])
  expect(failed).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ error: failure }))
})

test('the gate stands until somebody is signed in', async () => {
  const { report } = register('loading')
  await renderer()(<DesktopUserGate />)
  // The text is the brand name followed by the state's content. Once the gate renders null there
  // is no element, and the result is undefined.
  const shown = () => document.querySelector('[role=alertdialog]')?.textContent
  expect(shown()).toBe('Calvex智能体正在验证登录状态…')
  act(() => report({ state: 'anonymous', user: null }))
  expect(shown()).toBe('Calvex智能体sign-in form')
  act(() => report({ state: 'authenticated', user: ada }))
  expect(shown()).toBeUndefined()
})
