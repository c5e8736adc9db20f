/*
 * Drives `RedrawnPage` with a mocked load and checks which notice each load was given, in order.
 * One test holds the first load open so that later renders pile up behind it; the other makes
 * loads reject.
 */
import { expect, test, vi } from 'vitest'
import { RedrawnPage } from './redrawn-page.ts'

const NOTICE = { tone: 'success', title: 'Done', body: '' } as const

test('lets all changes made during a load share the next one, with the notice raised meanwhile', async () => {
  const first = Promise.withResolvers<void>()
  const load = vi.fn(() => first.promise)
  const page = new RedrawnPage({ isOpen: () => true, load })
  const renderings = [page.render()]
  // `render` puts off its load by a task, so a notice set before this point would go out with the
  // first load.
  await vi.waitFor(() => expect(load).toHaveBeenCalled())
  page.notice = NOTICE
  // Both calls get the same pending promise, so three renders make two loads.
  renderings.push(page.render(), page.render())
  first.resolve()
  await Promise.all(renderings)
  await page.render()
  expect(load.mock.calls).toEqual([[undefined], [NOTICE], [undefined]])
})

test('repeats an aborted load, reports a failed one, and loses the notice to neither', async () => {
  const load = vi
    .fn(async () => {})
    .mockRejectedValueOnce(new Error('missing'))
    .mockRejectedValueOnce(Object.assign(new Error('aborted'), { errno: -3, code: '' }))
  const page = new RedrawnPage({ isOpen: () => true, load })
  page.notice = NOTICE
  await expect(page.render()).rejects.toThrow('missing')
  await page.render()
  // The failed render made one call. The second render made two: the aborted load and its repeat,
  // which succeeded and cleared the notice.
  expect([load.mock.calls, page.notice]).toEqual([[[NOTICE], [NOTICE], [NOTICE]], undefined])
})
