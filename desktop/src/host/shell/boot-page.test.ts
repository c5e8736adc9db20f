/*
 * Checks the recovery panel that the boot page adds to a plugin failure report. The first test
 * looks for the script in the page that a test Host serves. The second runs the script alone in
 * Chromium, on a bare page whose server also records what the button posts. The third uses the
 * whole client page with a plugin that fails to load.
 */
import { text } from 'node:stream/consumers'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startClientPage } from '../../../testing/client-page.ts'
import { bootTestHost } from '../../../testing/host.ts'
import { recordingServer } from '../../../testing/native-shell.ts'
import { requireProgram } from '../../../testing/programs.ts'
import { DESKTOP_BOOT_RECOVERY_SCRIPT } from './boot-page.ts'

test('is part of the boot page that the Host serves', async () => {
  const host = await bootTestHost()
  expect((await host.request('/')).text).toContain(DESKTOP_BOOT_RECOVERY_SCRIPT)
})

test('adds one panel to a failure report, whose button is disabled only by an accepted request', async (context) => {
  const browser = await chromium.launch({ executablePath: requireProgram('chromium', context) })
  onTestFinished(() => browser.close())
  const requests: string[] = []
  const { origin } = await recordingServer(async (request, response) => {
    if (request.method === 'POST') {
      requests.push(`${request.url} ${request.headers['content-type']} ${await text(request)}`)
      // The first post is refused and the second accepted, so one test sees both outcomes of a
      // click.
      response.writeHead(requests.length === 1 ? 403 : 202).end()
    } else {
      response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' })
      response.end(`<main data-tovu-boot></main><script>${DESKTOP_BOOT_RECOVERY_SCRIPT}</script>`)
    }
  })
  const page = await browser.newPage()
  await page.goto(origin)
  const add = (html: string) =>
    page.evaluate(`document.querySelector('main').insertAdjacentHTML('beforeend', '${html}')`)
  const button = page.getByRole('button', { name: 'Open Recovery Mode' })

  // Neither div counts as the title: one has other text, and the other holds its text in a child
  // element.
  await add('<div>Loading</div><div><b>Failed to load plugins</b></div>')
  expect(await button.count()).toBe(0)
  // The spaces around the title check that it is compared after trimming.
  await add('<article><div> Failed to load plugins </div><pre>detail</pre></article>')
  // One more change to the document runs the script's observer again, which must find its panel
  // and add no second one.
  await add('<p>later change</p>')
  expect(await page.locator('article > pre + [data-tovu-desktop-recovery]:last-child').count()).toBe(1)

  await button.click()
  // This click can only happen once the 403 has enabled the button again. The wait is set up
  // together with the click, so that a quick answer is not missed.
  await Promise.all([page.waitForResponse((answer) => answer.status() === 202), button.click()])
  expect(await button.isDisabled()).toBe(true)
  expect(requests).toEqual(Array(2).fill('/api/desktop/restart/recovery application/json {}'))
})

test('a plugin that fails is named at once, whatever else the page asked for in vain', async (context) => {
  const { page, host } = await startClientPage(context)
  // Counts navigations: a page that loaded itself again would bring this to 2.
  let loads = 0
  page.on('request', (request) => {
    if (request.isNavigationRequest()) loads++
  })
  await page.route('**/desktop-shared/vendor.css', (route) => route.abort('blockedbyclient'))
  await page.route('**/plugins/neighbour/client.js', (route) => route.fulfill({ status: 404 }))
  await page.goto(host.spec.url)
  await page.getByText('neighbour: ').and(page.locator('pre')).waitFor()
  await page.getByRole('button', { name: 'Open Recovery Mode' }).waitFor()
  expect(loads).toBe(1)
})
