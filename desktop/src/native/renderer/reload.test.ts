/*
 * Drives the recovery on a fake clock, with plain fields standing for the window and a list of
 * events stamped in seconds. A test makes the page fail, moves time on to the reload, and may then
 * call `boot`, which gives both signals that a load needs. The stamps check delays and order at
 * once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DesktopRendererRecovery } from './reload.ts'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

function supervise() {
  const window = { available: true, visible: false, broken: false }
  const events: string[] = []
  const note = (event: string) => events.push(`${event} ${Date.now() / 1000}`)
  const recovery = new DesktopRendererRecovery({
    available: () => window.available,
    requireSurface: () => window.visible,
    exhausted: () => note('exhausted'),
    log() {},
    reload() {
      // Noted before the throw, so that a reload which fails still shows among the events.
      note('reload')
      if (window.broken) throw new Error('gone')
    },
  })
  const boot = () => {
    recovery.report({ status: 'healthy' })
    recovery.loaded()
  }
  return { recovery, window, events, boot }
}

test('spends its budget on a page that never becomes healthy, then rests', () => {
  const { recovery, events, boot } = supervise()
  recovery.fail('first')
  recovery.fail('second')
  expect([events, recovery.detail]).toEqual([[], 'second'])
  vi.runAllTimers()
  boot()
  recovery.fail('again')
  // Each gap is the 30 s health deadline plus the next delay: 0 + 30 + 1 = 31, then 31 + 30 + 3 =
  // 64, then 64 + 30 = 94 with no delay left. The later `boot` and `fail` add nothing.
  expect(events).toEqual(['reload 0', 'reload 31', 'reload 64', 'exhausted 94'])
  expect([recovery.exhausted, vi.getTimerCount()]).toEqual([true, 0])
})

test.each([
  [59_999, true],
  [60_000, false],
])('with %i ms of health between failures, exhaustion is %s', (stableMs, exhausted) => {
  const { recovery, boot } = supervise()
  // The budget holds three reloads, so the fourth failure decides. After 59,999 ms the attempts
  // still stand at 3; after 60,000 ms each pass starts again from 0.
  for (let failure = 0; failure < 4; failure++) {
    recovery.fail('crashed')
    vi.advanceTimersToNextTimer()
    boot()
    vi.advanceTimersByTime(stableMs)
  }
  expect(recovery.exhausted).toBe(exhausted)
})

test('counts a throwing reload as an attempt, and gives a fresh budget on retry', () => {
  const { recovery, window, events, boot } = supervise()
  window.broken = true
  recovery.fail('crashed')
  vi.runAllTimers()
  expect(recovery.detail).toBe('renderer reload failed: gone')
  window.broken = false
  recovery.retry()
  vi.advanceTimersToNextTimer()
  boot()
  // A throw fails at once instead of after 30 s, so only the delays of 0, 1 and 3 s separate the
  // first reloads.
  expect(events.map((event) => event.replace(/\.\d+/, ''))).toEqual([
    'reload 0',
    'reload 1',
    'reload 4',
    'exhausted 4',
    'reload 4',
  ])
  expect([recovery.recoveryStage, recovery.attemptsCount, recovery.detail]).toEqual(['idle', 1, undefined])
})

test('counts no evidence from before the current reload', () => {
  const { recovery, boot } = supervise()
  recovery.fail('crashed')
  vi.advanceTimersToNextTimer()
  recovery.loaded()
  recovery.report({ status: 'failed', plugins: ['a', 'b'] })
  expect(recovery.detail).toBe('renderer recovery Loader failed: a, b')
  // Both signals arrive while the second reload is only scheduled. Entering `loading` clears them,
  // so the single report that follows is not enough.
  boot()
  vi.advanceTimersByTime(1000)
  recovery.report({ status: 'healthy' })
  expect([recovery.recoveryStage, recovery.canProbeSurface]).toEqual(['loading', false])
})

test.each(['confirmSurface', 'surfaceBecameHidden', 'visibilityChanged'] as const)(
  'waits for content in a visible window, until %s',
  (evidence) => {
    const { recovery, window, boot } = supervise()
    window.visible = true
    recovery.fail('blank')
    vi.advanceTimersToNextTimer()
    boot()
    expect([recovery.recoveryStage, recovery.canProbeSurface]).toEqual(['loading', true])
    // Only `visibilityChanged` needs the window out of sight, which lifts the demand for content.
    window.visible = evidence !== 'visibilityChanged'
    recovery[evidence]()
    expect(recovery.recoveryStage).toBe('idle')
  },
)

test.each(['stopped', 'left without a window'])('drops a pending reload when it is %s', (ending) => {
  const { recovery, window, events } = supervise()
  recovery.fail('crashed')
  if (ending === 'stopped') recovery.stop()
  else window.available = false
  vi.runAllTimers()
  // The recovery has stopped for good by now, so a window that returns does not revive it.
  window.available = true
  recovery.fail('crashed')
  expect([events, vi.getTimerCount()]).toEqual([[], 0])
})
