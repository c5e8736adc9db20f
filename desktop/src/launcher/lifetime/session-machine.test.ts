/*
 * Drives the machine through sign-outs and sign-ins with steps that only record their order, while
 * each drain fails.
 */
import { expect, test, vi } from 'vitest'
import { ShellSessionMachine } from './session-machine.ts'

test('covers the window before draining, drops a second sign-in but no sign-out, and survives a failed drain', async () => {
  const events: string[] = []
  const machine = new ShellSessionMachine({
    window: { isDestroyed: () => false },
    logger: { error() {} },
    showTransition: () => events.push('cover'),
    cancelBootMonitoring() {},
    async drain() {
      events.push('drain')
      throw new Error('stuck')
    },
    showLogin: () => events.push('login'),
    boot: async ({ userKey }) =>
      void events.push(`boot ${userKey} with ${process.env.TOVU_DESKTOP_LOGIN_TOKEN}`),
  })
  // The recorded `with undefined` proves that this token is gone before the next user boots.
  vi.stubEnv('TOVU_DESKTOP_LOGIN_TOKEN', 'of the previous user')

  // The first call runs synchronously as far as the drain, so the second finds a switch in
  // progress and is dropped.
  await Promise.all([machine.switchUser(), machine.switchUser({ userKey: 'dropped' })])
  expect(machine.current).toBe('login')
  await machine.switchUser({ userKey: 'next' })
  expect(events).toEqual(['cover', 'drain', 'login', 'cover', 'drain', 'boot next with undefined'])

  // The sign-out also returns early, but leaves a mark that sends the first call to the sign-in
  // page after its drain.
  await Promise.all([machine.switchUser({ userKey: 'signed out at once' }), machine.switchUser()])
  expect(events.slice(6)).toEqual(['cover', 'drain', 'login'])
})
