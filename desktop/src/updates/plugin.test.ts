/*
 * Posts to the update check route of a booted test host while the result panel is held open, and
 * watches when the answer arrives.
 */
import { expect, test } from 'vitest'
import { bootTestHost } from '../../testing/host.ts'
import { useReleaseStorage } from '../../testing/release-storage.ts'
import { DESKTOP_UPDATE_CHECK_PATH } from '../contracts/routes.ts'

test("the page's request runs the manual check, and is answered once the panel has closed", async () => {
  const storage = await useReleaseStorage()
  storage.publish('0.0.1')
  const host = await bootTestHost()
  const { request, showManualCheckResult } = host.runtime.updates
  const panel = Promise.withResolvers<void>()
  // The real fetch lets the check reach the release storage, which counts it.
  request.mockImplementation(fetch)
  showManualCheckResult.mockReturnValue(panel.promise)

  let answered = false
  const answer = host.post(DESKTOP_UPDATE_CHECK_PATH).finally(() => {
    answered = true
  })
  await expect
    .poll(() => showManualCheckResult.mock.calls, { timeout: 30_000 })
    .toMatchObject([[{ status: 'up-to-date', latestVersion: '0.0.1' }]])
  // Without the cookie the request is turned away at once, even while the first is waiting.
  expect(await host.post(DESKTOP_UPDATE_CHECK_PATH, {}, { cookie: '' })).toMatchObject({
    status: 401,
    text: 'unauthorized',
  })
  // The result is on show, yet the first request stays unanswered until the panel closes.
  expect(answered).toBe(false)

  panel.resolve()
  expect(await answer).toMatchObject({ status: 200, text: '{"accepted":true}' })
  expect(storage.requests).toHaveLength(1)
})
