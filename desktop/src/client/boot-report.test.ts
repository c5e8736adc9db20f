/*
 * Checks how a boot report is derived from the loader's entries and its settlement, and how the
 * reporter posts it. The loader is built from bare fiber states, the request is a mock with a
 * fixed status, and fake timers decide when the reporter's zero-delay timer runs.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type RendererBootLoader, rendererBootReport, startRendererBootReporter } from './boot-report.ts'
import type { Fetcher } from './page/fetcher.ts'

/**
 * Names follow the position, so the second state belongs to `p1`. An undefined state gives an
 * entry without a fiber, which must count as not active.
 */
const loaderOf = (
  states: (number | undefined)[],
  settled: () => Promise<void> = async () => {},
): RendererBootLoader => ({
  await: settled,
  entries: () =>
    states.map((state, index) => ({
      options: { name: `p${index}` },
      fiber: state === undefined ? state : { state },
    })),
})
/**
 * The body is null because a `Response` with status 204 may not carry one.
 */
const answering = (status: number) => vi.fn<Fetcher>(async () => new Response(null, { status }))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers().restoreAllMocks())

test.each([
  [loaderOf([2, 2]), '{"status":"healthy"}'],
  [loaderOf([2, 3, undefined]), '{"status":"failed","plugins":["p1","p2"]}'],
  [loaderOf([2], () => Promise.reject(new Error(''))), '{"status":"failed","plugins":[],"error":""}'],
  [loaderOf([0], () => Promise.reject('broken')), '{"status":"failed","plugins":["p0"],"error":"broken"}'],
])('is healthy only when the loader settled and every entry is active (%#)', async (loader, report) => {
  // In the third row every plugin is active and the error text is empty, yet the rejection alone
  // makes the report fail.
  expect(JSON.stringify(await rendererBootReport(loader))).toBe(report)
})

test('a refused report is logged and never sent again', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const request = answering(400)
  startRendererBootReporter(loaderOf([2]), request)
  await vi.runAllTimersAsync()
  expect(request).toHaveBeenCalledOnce()
  expect(logged).toHaveBeenCalledExactlyOnceWith(
    'tovu-plugin-desktop: failed to report renderer boot health',
    new Error('tovu-plugin-desktop: renderer boot report failed with HTTP 400'),
  )
})

test('waits for the current activation, and sends nothing once disposed', async () => {
  const settlement = Promise.withResolvers<void>()
  const settled = vi.fn(() => settlement.promise)
  const request = answering(204)
  const dispose = startRendererBootReporter(loaderOf([2], settled), request)
  expect(settled).not.toHaveBeenCalled()
  await vi.runAllTimersAsync()
  expect(settled).toHaveBeenCalledOnce()
  // The timer has already fired here, so clearing it no longer helps: only the reporter's own flag
  // holds the request back.
  dispose()
  settlement.resolve()
  await vi.runAllTimersAsync()
  expect(request).not.toHaveBeenCalled()
})
