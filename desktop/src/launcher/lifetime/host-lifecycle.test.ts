/*
 * Takes one controller through a shared start, a shared stop, a failed start and a retry, and
 * compares the order of the Host calls.
 */
import { expect, test } from 'vitest'
import { HostLifecycleController } from './host-lifecycle.ts'

function hostFactory(events: string[], name: string, failure?: Error) {
  return () => ({
    async start() {
      // Recorded before the failure is thrown, so a failed start still shows up in the list.
      events.push(`start ${name}`)
      if (failure) throw failure
    },
    stop: async () => void events.push(`stop ${name}`),
  })
}

test('shares concurrent calls and starts a replacement only after the stop', async () => {
  const events: string[] = []
  const controller = new HostLifecycleController()
  // The second call receives the promise of the first, and its factory is not called.
  await Promise.all([
    controller.start(hostFactory(events, 'a')),
    controller.start(hostFactory(events, 'unused')),
  ])
  const stops = [controller.stop(), controller.stop()]
  await expect(controller.start(hostFactory(events, 'early'))).rejects.toThrow('Host lifecycle is stopping')
  await Promise.all(stops)
  await expect(controller.start(hostFactory(events, 'b', new Error('no port')))).rejects.toThrow('no port')
  await controller.start(hostFactory(events, 'c'))

  // `stop b` comes from the failed start's own cleanup, since the test does not call `stop` for
  // it.
  expect(events).toEqual(['start a', 'stop a', 'start b', 'stop b', 'start c'])
  expect(controller.current.phase).toBe('ready')
})
