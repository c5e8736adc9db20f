/*
 * Joins the exit coordinator to a shutdown and records relaunches and exit codes in the order they
 * happen. One table varies how the disposal ends, the other which relaunch arguments win; between
 * them, a case with fake timers covers a sleeping computer.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createDesktopExitCoordinator, createDesktopShutdown } from './shutdown.ts'

const disposals = {
  succeeds: async () => {},
  fails: () => Promise.reject(new Error('stuck')),
  // Never settles, so only the deadline or a second request can end the shutdown.
  hangs: () => new Promise<void>(() => {}),
}

// A failure turns code 0 into 1, which also prevents the restart, but 130 is kept. A second
// request exits at once with its own code, so a second 0 still relaunches.
test.for([
  ['succeeds', [0], ['relaunch', 0]],
  ['fails', [0], [1]],
  ['fails', [130], [130]],
  ['hangs', [0], [1]],
  ['hangs', [0, 130], [130]],
  ['succeeds', [0, 0], ['relaunch', 0]],
] as const)(
  'a restart whose disposal %s, requested with %j, ends as %j',
  async ([disposal, requests, expected]) => {
    const events: unknown[] = []
    const native = {
      prepareToQuit() {},
      relaunch: () => events.push('relaunch'),
      exit: (code: number) => events.push(code),
    }
    const exit = createDesktopExitCoordinator(native, () => {})
    // The 25 ms deadline keeps the hanging rows short.
    const shutdown = createDesktopShutdown(disposals[disposal], exit.finish, 25)

    exit.requestRelaunch()
    for (const code of requests) void shutdown.request(code)
    await expect.poll(() => events).toEqual(expected)
  },
)

test('a computer that sleeps during a shutdown leaves the disposal its time', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const disposed = Promise.withResolvers<void>()
  const exit = vi.fn()
  const ending = createDesktopShutdown(() => disposed.promise, exit).request(0)
  // On waking, whatever has become due runs at once.
  vi.advanceTimersToNextTimer()
  // The disposal ends only after a first timer has fired. Exit code 0 shows that this timer did
  // not end the shutdown, since a timeout would have given 1.
  disposed.resolve()
  await ending
  expect(exit.mock.calls).toEqual([[0]])
})

test.for([
  { what: 'a launch while it ends', requests: [], code: 0, expected: ['--first'] },
  { what: 'a launch while it fails', requests: ['restart'], code: 1, expected: ['--first'] },
  { what: 'a launch during a restart', requests: ['restart'], code: 0, expected: ['--restart'] },
  { what: 'a launch before an installer', requests: ['restart', 'installer'], code: 0, expected: undefined },
] as const)('$what is followed by $expected', ({ requests, code, expected }) => {
  const relaunch = vi.fn()
  const exit = createDesktopExitCoordinator({ prepareToQuit() {}, relaunch, exit() {} }, () => {})
  // Both launches come before the other requests, and only the first is remembered.
  for (const launch of ['--first', '--second']) exit.launchAfterwards([launch])
  for (const request of requests)
    request === 'restart' ? exit.requestRelaunch(['--restart']) : exit.endForGood()
  // With code 1 the restart's arguments are passed over and the user's launch is used instead.
  // After `endForGood` neither counts.
  exit.finish(code)
  expect(relaunch.mock.calls).toEqual(expected ? [[expected]] : [])
})
