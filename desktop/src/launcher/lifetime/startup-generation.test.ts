/*
 * Checks how a generation releases its Host and the other things it owns, and how that release
 * works together with an earlier stop for recovery. The Host is a bare `dispose` function, so each
 * case decides when and how it ends.
 */
import { expect, test, vi } from 'vitest'
import { DesktopStartupGeneration } from './startup-generation.ts'

function generationWith(dispose: () => Promise<void>) {
  const log: string[] = []
  const generation = new DesktopStartupGeneration({
    logger: { error: (line) => log.push(line) },
    quiesceTimeoutMs: 25,
  })
  generation.bindHost({ fiber: { dispose } })
  return { generation, log }
}

test('releases the Host, then everything else in reverse, once, and reports the first failure', async () => {
  const order: string[] = []
  const { generation } = generationWith(async () => void order.push('host'))
  for (const name of ['first', 'second']) {
    generation.own(() => {
      order.push(name)
      // Both releasers throw, which shows that one failure does not keep the next from running.
      // `second` runs first, so its error is the one reported.
      throw new Error(name)
    })
  }
  // `own` returns a function that releases early. It is called at once here, and `early` is not
  // repeated at the release.
  generation.own(() => order.push('early'))()

  const releases = [generation.release(), generation.release()]
  // Nothing has been awaited yet, so ownership is refused from the call of `release` on, not from
  // its end.
  expect(() => generation.own(() => {})).toThrow('already released')
  for (const release of releases) await expect(release).rejects.toThrow('second')
  expect(order).toEqual(['early', 'host', 'second', 'first'])
  expect(await generation.quiesceForRecovery()).toBe(false)
})

test('waits at release for a recovery stop that was overdue, instead of stopping twice', async () => {
  const stopped = Promise.withResolvers<void>()
  const dispose = vi.fn(() => stopped.promise)
  const { generation, log } = generationWith(dispose)

  // The disposal is still pending when the 25 ms are over.
  expect(await generation.quiesceForRecovery()).toBe(false)
  expect(log).toEqual([expect.stringContaining('did not stop in time')])
  const release = generation.release()
  // Resolved only after `release` was called, so the release has to wait for the disposal already
  // running.
  stopped.resolve()
  await release
  expect(dispose).toHaveBeenCalledOnce()
})

test('gives a Host that failed to stop for recovery a second try', async () => {
  // Only the first call rejects; later ones use the successful implementation.
  const dispose = vi.fn(async () => {}).mockRejectedValueOnce(new Error('stuck'))
  const { generation } = generationWith(dispose)
  // A new object counts as another Host even though it shares the same `dispose`.
  expect(() => generation.bindHost({ fiber: { dispose } })).toThrow('another Host')
  expect(await generation.quiesceForRecovery()).toBe(false)
  await generation.release()
  // One call comes from the recovery stop and the other from the release.
  expect(dispose).toHaveBeenCalledTimes(2)
})
