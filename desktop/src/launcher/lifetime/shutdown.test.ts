import { expect, onTestFinished, test, vi } from 'vitest'
import { createDesktopExitCoordinator, createDesktopShutdown } from './shutdown.ts'

const disposals = {
  succeeds: async () => {},
  fails: () => Promise.reject(new Error('stuck')),
  hangs: () => new Promise<void>(() => {}),
}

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
  disposed.resolve()
  await ending
  expect(exit.mock.calls).toEqual([[0]])
})
