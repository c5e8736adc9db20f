/*
 * Runs the watchdog on a fake clock against a page with scripted answers. A check starts 5 s after
 * the last one ended, and two bad results in a row make a failure, so the times in the events
 * follow from the answers. Time moves through the async timer calls because answers come by
 * promise and must settle between two timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { RendererSurfaceWatchdog } from './watchdog.ts'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

/** Once the answers run out, the page no longer answers. */
function watch(answers: unknown[]) {
  const page = { active: true, probes: 0 }
  const events: string[] = []
  const note = (event: string) => events.push(`${event} at ${Date.now() / 1000}`)
  const watchdog = new RendererSurfaceWatchdog({
    active: () => page.active,
    probe() {
      const answer = answers[page.probes++]
      // Thrown before there is a promise, so this also covers a probe that fails synchronously.
      if (answer instanceof Error) throw answer
      return answer === undefined ? new Promise(() => {}) : Promise.resolve(answer)
    },
    healthy: () => note('healthy'),
    hidden: () => note('hidden'),
    failed: (detail, unresponsive) => note(`${detail.split(': ')[1]} (${unresponsive})`),
  })
  watchdog.start()
  return { watchdog, page, events }
}

// With no answers, the checks last from 5 to 15 s and from 20 to 30 s, hence the failure at 30. In
// the last row `null` and the error each clear the count, so it never reaches 2.
test.each<[unknown[], string[]]>([
  [[false, false], ['page has no visible content (false) at 10']],
  [[], ['page did not respond (true) at 30']],
  [
    [false, true, false, 'hidden'],
    ['healthy at 10', 'hidden at 20'],
  ],
  [[false, null, false, new Error('navigated'), false], []],
])('judges the answers %j', async (answers, expected) => {
  const { events } = watch(answers)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(events).toEqual(expected)
})

test('forgets a bad result over a pause, and does not probe during it', async () => {
  const { page, events } = watch([false, false, false])
  // The check at 10 s finds the page inactive and clears the count, so the failure takes two more
  // bad results, at 15 and 20 s.
  for (const active of [true, false, true, true]) {
    page.active = active
    await vi.advanceTimersByTimeAsync(5000)
  }
  expect([page.probes, events]).toEqual([3, ['page has no visible content (false) at 20']])
})

test('does not blame the page for a deadline missed while the machine slept', async () => {
  const { events } = watch([false])
  await vi.advanceTimersByTimeAsync(10_000)
  // Moves the clock without firing a timer. The check begun at 10 s meets its deadline at 140 s,
  // beyond the 20 s a check may take, and so does not become the second bad result.
  vi.setSystemTime(130_000)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(events).toEqual([])
})

test.each(['reset', 'stop'] as const)('ignores an answer that arrives after a %s', async (operation) => {
  const late = Promise.withResolvers()
  const { watchdog, page, events } = watch([late.promise])
  await vi.advanceTimersByTimeAsync(6000)
  watchdog[operation]()
  late.resolve(true)
  await vi.advanceTimersByTimeAsync(5000)
  // After a reset, the one timer left is the deadline of the second probe, begun at 11 s.
  expect([events, page.probes, vi.getTimerCount()]).toEqual(operation === 'reset' ? [[], 2, 1] : [[], 1, 0])
})
