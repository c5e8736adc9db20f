/*
 * Feeds handmade answers to the settings parser, to the client and to the function that follows a
 * starting LAN edge. The cases vary one valid view, so that the error text tells which check
 * refused it. The client gets a fetcher that returns a finished `Response`, and time is faked, so
 * the tests need neither a Host nor real waiting.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { desktopLanBrowserUrls, desktopLoopbackBrowserUrl } from '../../contracts/network-access.ts'
import { parseDesktopSettingsView } from './answers.ts'
import { createDesktopSettingsApi } from './api.ts'
import { readDesktopSettingsUntilLanSettled } from './network-access.ts'

/**
 * Has the 43 characters that the parser's token pattern demands.
 */
const TOKEN = `?token=${'a'.repeat(43)}`
/**
 * Ends in a slash, so that the token query and the certificate path can simply be appended.
 */
const LAN = 'https://192.168.1.2:8443/'
const CA = `${LAN}.well-known/tovu-desktop-ca.crt`
const profile = { name: 'desktop', exists: true, webCapable: true, selectable: true, deletable: false }
const market = { requested: 'community-market', effective: 'disabled', legacyDefaulted: false }
const web = {
  localUrl: `http://127.0.0.1:4000/${TOKEN}`,
  lanUrls: [LAN + TOKEN],
  lanState: 'ready',
  lanError: null,
  lanCaFingerprint: 'f'.repeat(64),
  lanCaUrls: [CA],
}
/**
 * Leaves out `fr`, so that the parser has to fill in its default.
 */
const view = { current: 'desktop', profiles: [profile], market, web }
/**
 * Replaces single fields of `web` and keeps the others valid.
 */
const withWeb = (changes: object) => ({ ...view, web: { ...web, ...changes } })

test('keeps only the known fields of a view', () => {
  // `dir` in the profile and `extra` at the top are dropped without an error.
  expect(parseDesktopSettingsView({ ...view, profiles: [{ ...profile, dir: '/home' }], extra: 1 })).toEqual({
    ...view,
    fr: { requested: false, effective: false },
  })
})

test('accepts the addresses of ports 80 and 443, which a URL leaves out', () => {
  // The parser refuses a default port that is written out, so the helpers must leave it out for
  // these two ports.
  const changed = withWeb({
    localUrl: desktopLoopbackBrowserUrl(80) + TOKEN,
    lanUrls: desktopLanBrowserUrls(443, ['192.168.1.2']).map((url) => url + TOKEN),
  })
  expect(parseDesktopSettingsView(changed)).toMatchObject(changed)
})

// The order of the checks decides some messages. `/etc/ssl` comes with the state `ready`, but
// fails on its form before the state is compared; `EADDRINUSE` has a valid form, and so gets as
// far as the inconsistency. The 257 profiles are one more than allowed.
test.each([
  [{ ...view, fr: null }, 'invalid Desktop settings response'],
  [{ ...view, profiles: Array(257).fill(profile) }, 'invalid Desktop settings response'],
  [{ ...view, market: { ...market, requested: 'other' } }, 'invalid Desktop settings response'],
  [withWeb({ extra: 1 }), 'invalid Desktop settings response'],
  [{ ...view, profiles: [{ ...profile, exists: 1 }] }, 'invalid profile settings response'],
  [{ ...view, profiles: [profile, profile] }, 'duplicate profile'],
  ...[
    `http://localhost:4000/${TOKEN}`,
    `http://127.0.0.1:80/${TOKEN}`,
    `http://user@127.0.0.1:4000/${TOKEN}`,
    `http://127.0.0.1:4000/a${TOKEN}`,
    `${web.localUrl}#`,
    `${web.localUrl}&next=a`,
  ].map((localUrl): [object, string] => [withWeb({ localUrl }), 'invalid browser URL']),
  [withWeb({ lanUrls: [`https://127.0.0.2:8443/${TOKEN}`] }), 'invalid browser URL'],
  [withWeb({ lanUrls: [`http://192.168.1.2:8443/${TOKEN}`] }), 'invalid browser URL'],
  [withWeb({ lanCaUrls: [`${CA}?a`] }), 'invalid LAN CA URL'],
  [withWeb({ lanError: '/etc/ssl' }), 'invalid LAN HTTPS error'],
  [withWeb({ lanCaFingerprint: 'F'.repeat(64) }), 'invalid LAN CA fingerprint'],
  [withWeb({ lanCaUrls: [CA, CA] }), 'duplicate LAN URL'],
  [withWeb({ lanUrls: [] }), 'inconsistent LAN HTTPS state'],
  [withWeb({ lanError: 'EADDRINUSE' }), 'inconsistent LAN HTTPS error'],
])('refuses a faulty view (%#)', (value, message) => {
  expect(() => parseDesktopSettingsView(value)).toThrow(`tovu-plugin-desktop: ${message}`)
})

// The same body can suit one operation and not another: `{ accepted: true }` is all that `restart`
// needs, whereas `selectProfile` also wants `restartRequired`. In the first row the Host's
// `/secret` must not appear in the error.
test.each([
  ['restart', Response.json({ error: '/secret' }, { status: 400 }), 'Desktop settings request failed (400)'],
  ['restart', new Response('<html>'), 'Desktop settings response was not JSON'],
  ['restart', Response.json({ accepted: true, more: 1 }), 'invalid Desktop action response'],
  ['selectProfile', Response.json({ accepted: true }), 'invalid Desktop restart response'],
] as const)('%s fails with a text of its own (%#)', async (operation, response, message) => {
  // `restart` takes no argument and ignores the name that is passed to both operations.
  const api = createDesktopSettingsApi(async () => response)
  await expect(api[operation]('work')).rejects.toEqual(new Error(`tovu-plugin-desktop: ${message}`))
})

test('follows a starting LAN edge for a bounded time, and leaves no timer when aborted', async () => {
  // Has to precede the first `follow`, so that its timers are fake ones. The hook restores the
  // real ones even if an expectation fails.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // `read` answers `starting` until `startingReads` views have been shown. With 2, the first two
  // reads give `starting` and the third gives `ready`.
  const follow = (startingReads: number, signal = new AbortController().signal) => {
    const shown: string[] = []
    const read = async () =>
      parseDesktopSettingsView(
        shown.length < startingReads ? withWeb({ lanState: 'starting', lanUrls: [] }) : view,
      )
    return readDesktopSettingsUntilLanSettled({ read }, ({ web }) => shown.push(web.lanState), signal).then(
      () => shown,
    )
  }
  // Both are under way before the clock moves, so one run of the timers finishes both.
  const [brief, endless] = [follow(2), follow(Infinity)]
  await vi.runAllTimersAsync()
  expect(await brief).toEqual(['starting', 'starting', 'ready'])
  // An edge that never settles ends the following without an error, after 21 views.
  expect(await endless).toHaveLength(21)

  const leaving = new AbortController()
  const left = follow(Infinity, leaving.signal)
  // Lets the following get under way, so that the abort interrupts it midway.
  await vi.advanceTimersByTimeAsync(300)
  leaving.abort()
  await expect(left).rejects.toMatchObject({ name: 'AbortError' })
  // Counts all fake timers, so the two finished runs must have left none either.
  expect(vi.getTimerCount()).toBe(0)
})
