/*
 * Checks the gate that decides whether a start was healthy, and the monitor that acts on its
 * verdict. The gate needs both a native mount and a healthy report, then runs commitHealthy before
 * it gives the verdict; a failure, the deadline, a stop or a switch ends the wait differently.
 * Most tests take a gate that has already begun from monitoring, feed it evidence and compare the
 * verdict.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { RendererBootMonitor } from './boot-monitor.ts'
import { DesktopRendererHealthGate } from './gate.ts'

const HEALTHY = { status: 'healthy' } as const
const FAILED = { status: 'failed', plugins: ['a', 'b'], error: 'boom' } as const

function monitoring(commit: () => Promise<void> = async () => {}, timeoutMs = 60_000) {
  const commitHealthy = vi.fn(commit)
  const gate = new DesktopRendererHealthGate({ commitHealthy })
  // Evidence from before the beginning must not count.
  gate.report(HEALTHY)
  gate.acceptNativeMount()
  return { gate, commitHealthy, verdict: gate.begin(timeoutMs) }
}

test.for(['mount first', 'report first'])(
  'commits once both pieces of evidence are in: %s',
  async (order) => {
    const { gate, commitHealthy, verdict } = monitoring()
    const evidence = [() => gate.acceptNativeMount(), () => gate.report(HEALTHY)]
    for (const give of order === 'mount first' ? evidence : evidence.reverse()) {
      // Lets waiting promise callbacks run before the check, so the second turn proves that the
      // first piece alone commits nothing.
      await Promise.resolve()
      expect(commitHealthy).not.toHaveBeenCalled()
      give()
      // Given twice, since a repeated piece must neither stand in for the missing one nor commit
      // again.
      give()
    }
    gate.fail('renderer-failed', 'too late to matter')
    expect(await verdict).toEqual({ report: HEALTHY })
    expect(commitHealthy).toHaveBeenCalledOnce()
    expect(gate.failureReason).toBeUndefined()
  },
)

test('a crash between the report and the mount fails the start', async () => {
  const { gate, commitHealthy, verdict } = monitoring()
  gate.report(HEALTHY)
  gate.fail('renderer-failed', 'gone')
  // The mount completes the evidence, but the failure came first and has to stand.
  gate.acceptNativeMount()
  expect(await verdict).toEqual({
    report: { status: 'failed', plugins: [], error: 'gone' },
    failureReason: 'renderer-failed',
  })
  expect(commitHealthy).not.toHaveBeenCalled()
})

test('silence fails the start at the deadline', async () => {
  // Passing undefined keeps the default commit. The 25 ms really pass, as this test uses no fake
  // timers.
  const { gate, verdict } = monitoring(undefined, 25)
  expect((await verdict).report).toMatchObject({
    error: 'The Renderer did not report boot health within 25ms.',
  })
  expect(gate.failureReason).toBe('renderer-timeout')
})

test('a computer that sleeps while the page boots does not fail the start', async () => {
  // Has to come before monitoring, so that the gate's timers are the fake ones.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { gate, verdict } = monitoring()
  // On waking, whatever has become due runs at once.
  vi.advanceTimersToNextTimer()
  // The evidence arrives after the first timer has run and still counts, so one due timer must not
  // be enough to fail the start.
  gate.report(HEALTHY)
  gate.acceptNativeMount()
  expect(await verdict).toEqual({ report: HEALTHY })
})

test('a stop or a failing commit rejects the verdict, and a switch cancels it even while committing', async () => {
  const stopped = monitoring()
  stopped.gate.stop()
  await expect(stopped.verdict).rejects.toThrow('renderer health monitoring stopped')

  const failing = () => {
    // Throws at once instead of returning a rejected promise, and the verdict must reject all the
    // same.
    throw new Error('disk full')
  }
  const [failed, switched] = [monitoring(failing), monitoring(failing)]
  for (const { gate } of [failed, switched]) {
    gate.report(HEALTHY)
    gate.acceptNativeMount()
  }
  // Both gates share the failing commit, so the cancelled verdict shows that a switch wins over
  // the commit's error.
  switched.gate.cancelForSwitch()
  await expect(failed.verdict).rejects.toThrow('disk full')
  expect(await switched.verdict).toEqual({ report: { status: 'cancelled' } })
})

test.for([
  ['takes charge', (): boolean => true, 0],
  ['returns nothing', (): undefined => undefined, 1],
  ['throws', (): never => expect.unreachable('no evidence'), 1],
] as const)(
  'offers plugin recovery unless the launcher takes charge: it %s',
  async ([, onRendererBoot, offers]) => {
    const [logError, offerPluginRecovery] = [vi.fn(), vi.fn(async () => {})]
    const monitor = new RendererBootMonitor({ logError, offerPluginRecovery, onRendererBoot })
    const verdict = monitor.begin({ commitHealthy: async () => {} })
    // A failed report settles the verdict by itself, without a native mount.
    monitor.gate?.report(FAILED)
    await verdict
    expect(logError).toHaveBeenCalledWith('renderer boot failed (plugins: a, b): boom')
    // The count is final here, because #handle makes the offer before the verdict resolves.
    expect(offerPluginRecovery).toHaveBeenCalledTimes(offers)
    // The gate is kept after its verdict, so the monitor refuses a second begin.
    expect(() => monitor.begin({ commitHealthy: async () => {} })).toThrow('already started')
  },
)
