/*
 * Drives the sign-in from browser page to Host and back: a launcher token, a restart with the kept
 * token, a sign-out, then a refused and an accepted sign-in by someone else. A small desktop
 * plugin shows the form, a route under `/api/desktop` records what the client sends, and a local
 * service plays the ERP. The steps share one home and build on each other, so their order matters.
 */
import { json } from 'node:stream/consumers'
import type {} from '@tarnel-ai/tovu-credentials'
import { startLocalService } from 'stand-in-services/local-service'
import { officialUserToken } from 'tovu-platform-agent-market/host/official-credentials'
import { expect, onTestFinished, test, vi } from 'vitest'
import { clientPluginFiles } from '../../../../desktop/testing/client-plugin.ts'
import { temporaryFolder } from '../../../../desktop/testing/files.ts'
import { bootWebHost, openPage, webClientUrl } from '../../tovu-web-app/testing/web-host.ts'

/** The least of a desktop window: it shows the sign-in form over the page, and leaves the provider in reach. */
const DESKTOP = `{ apply(ctx) {
  const host = Object.assign(document.body.appendChild(document.createElement('div')), { style: 'position: fixed; inset: 0' })
  const root = require('react-dom/client').createRoot(host)
  ctx.provide('desktopRail', { registerEntry: (entry) => (entry.id === 'sign-in' && root.render(entry.render()), () => {}) })
  ctx.provide('desktopUser', { setProvider: (provider) => ((window.provider = provider), () => {}) })
  ctx.provide('desktopChatLaunch', {})
} }`

/**
 * The client decodes only the middle part, so the other two can be plain words. The Chinese name
 * checks that the bytes are read as UTF-8.
 */
function tokenOf(userName: string): string {
  return `header.${Buffer.from(JSON.stringify({ userName, displayName: '测试' })).toString('base64url')}.signature`
}

test("keeps the token of the home's own user across Hosts, and never that of another", async (context) => {
  const home = temporaryFolder(clientPluginFiles('desktop', DESKTOP))
  const page = await openPage(context)
  const received: unknown[] = []
  // Each start uses the same home, so it finds what the Host before it stored.
  const start = async (query = '') => {
    const ctx = await bootWebHost(home, [
      { insert: [{ name: 'tovu-platform-agent-market' }, { name: 'desktop' }] },
    ])
    ctx.webServer.register({
      kind: 'prefix',
      path: '/api/desktop',
      async handler(request, response) {
        // The provider sync carries an authorization header and the session report a JSON body, so
        // the list holds a string for the one and an object for the other.
        const report = request.headers.authorization ?? (await json(request))
        received.push(report)
        // Only Alice's token makes this Host the right one. Bob's report, and a sign-out without a
        // token, are answered with `relaunchRequired: true`.
        response.end(JSON.stringify({ relaunchRequired: !JSON.stringify(report).includes(tokenOf('alice')) }))
      },
    })
    await page.request.get(webClientUrl(ctx))
    await page.goto(new URL(`/${query}`, webClientUrl(ctx)).href)
    return ctx
  }
  const expectReceived = async (...requests: unknown[]) => {
    // The requests arrive some time after the action, hence the polling. Comparing the whole list
    // also catches a request too many or in the wrong order.
    await expect.poll(() => received, { timeout: 30_000 }).toEqual(requests)
    // Emptied so that the next step sees its own requests only.
    received.length = 0
  }
  const report = (userKey: string) => ({
    userKey,
    userName: userKey,
    displayName: '测试',
    signedIn: true,
    token: tokenOf(userKey),
  })

  const fresh = await start(`?tovu-desktop-login-token=${tokenOf('alice')}`)
  await expectReceived(report('alice'), `Bearer ${tokenOf('alice')}`)
  // Disposal clears the token in memory but not the stored one, as the next start shows.
  await fresh.fiber.dispose()
  expect(officialUserToken()).toBeUndefined()

  await start()
  expect(officialUserToken()).toBe(tokenOf('alice'))
  await expectReceived(report('alice'), `Bearer ${tokenOf('alice')}`)
  await page.evaluate('provider.signOut()')
  // JSON drops an undefined field, and `toEqual` treats it as absent.
  await expectReceived({ ...report('alice'), signedIn: false, token: undefined })
  expect(officialUserToken()).toBeUndefined()

  const erp = await startLocalService(({ body }) =>
    String(body).includes('right')
      ? { json: { valid: true, token: tokenOf('bob') } }
      : { status: 401, json: { message: 'Wrong password' } },
  )
  onTestFinished(() => erp.close())
  // Setting this after the Host has started is enough, since the address is read at each sign-in.
  vi.stubEnv('DESKTOP_OFFICIAL_API_BASE_URL', erp.origin)
  await page.getByLabel('Account').fill('bob')
  await page.getByLabel('Password').fill('wrong')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('Wrong password').waitFor()
  await page.getByLabel('Password').fill('right')
  await page.keyboard.press('Enter')
  // There is no bearer entry: told to relaunch, the client stops before it keeps the token or
  // syncs providers.
  await expectReceived(report('bob'))

  await page.reload()
  await page.getByLabel('Account').waitFor()
  // After the reload neither memory nor page knows Bob, and nothing more was sent.
  expect([officialUserToken(), received]).toEqual([undefined, []])
})
