/*
 * Checks in a real browser when a page loads itself again and when it reports a failure instead.
 * Requests are dropped or answered with 404 through Playwright routes, while the Host's mocked
 * runtime shows whether the boot was reported as healthy. The plugin used here makes a request
 * while it is applied, so a drop can also hit that late stage.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { eventually, startClientPage } from '../../../testing/client-page.ts'
import { clientPluginFiles } from '../../../testing/client-plugin.ts'

/** A plugin that cannot do without the answer to a request of its own. */
const files = clientPluginFiles(
  'neighbour',
  `{ apply: () => fetch('/needed') }`,
  'profiles/desktop/node_modules',
)

/** Drops requests as Chromium does when the network changes, and counts all of them. */
async function dropping(page: Page, path: string, drops: number) {
  let requests = 0
  // The count goes up before the comparison: with one drop, request 1 is aborted and request 2
  // goes through. With infinite drops none gets through.
  await page.route(`**${path}`, (route) =>
    ++requests > drops ? route.continue() : route.abort('connectionfailed'),
  )
  return () => requests
}

test('a page loads itself again when its boot got no answer to a request', async (context) => {
  const { page, host } = await startClientPage(context, { files })
  const { reportRendererBoot } = host.runtime
  const paths = ['/desktop-shared/vendor.css', '/desktop-shared/vendor-core.js', '/needed', '/renderer-boot']
  // Routes from earlier rounds stay in place, but their single drop is used up, so they let later
  // loads pass.
  for (const [index, path] of paths.entries()) {
    const requests = await dropping(page, path, 1)
    await page.goto(host.spec.url, { waitUntil: 'commit' })
    // The mock is not reset between rounds, so its calls add up to one for each path.
    await eventually(() => reportRendererBoot.mock.calls.length).toBe(index + 1)
    // One request was dropped, and one was answered after the reload.
    expect(requests(), path).toBe(2)
  }
  expect(reportRendererBoot.mock.calls.flat()).toEqual(paths.map(() => ({ status: 'healthy' })))
})

test('a script that is missing, or never gets an answer, is still named', async (context) => {
  const { page, host } = await startClientPage(context, { files })
  const script = '/plugins/neighbour/client.js'
  const named = page.getByText('neighbour: ').and(page.locator('pre'))
  const recovery = page.getByRole('button', { name: 'Open Recovery Mode' })

  // Applies to one request only, which leaves the path free for the drops set up below.
  await page.route(`**${script}`, (route) => route.fulfill({ status: 404 }), { times: 1 })
  await page.goto(host.spec.url, { waitUntil: 'commit' })
  await Promise.all([named.waitFor(), recovery.waitFor()])

  const requests = await dropping(page, script, Number.POSITIVE_INFINITY)
  await page.goto(host.spec.url, { waitUntil: 'commit' })
  // The page repeats its load for a while before it gives up and names the script, hence the long
  // waits.
  await Promise.all([named.waitFor({ timeout: 80_000 }), recovery.waitFor({ timeout: 80_000 })])
  expect(requests()).toBeGreaterThan(1)
})
