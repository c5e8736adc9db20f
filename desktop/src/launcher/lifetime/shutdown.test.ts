import { expect, test } from 'vitest'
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
