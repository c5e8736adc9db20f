// Both account routes, on a real Host.
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { startModelGateway } from 'stand-in-services/model-gateway'
import { expect, onTestFinished, test, vi } from 'vitest'
import { clientPluginFiles } from '../../../testing/client-plugin.ts'
import { testErp } from '../../../testing/erp.ts'
import { temporaryFolder } from '../../../testing/files.ts'
import { bootTestHost, type TestHost } from '../../../testing/host.ts'
import { requireProgram } from '../../../testing/programs.ts'
import {
  desktopLoginMemoryStatePath,
  readDesktopLoginMemory,
  userHomeDirectoryPath,
  writeDesktopLoginMemory,
} from '../../account/login-memory.ts'
import { DESKTOP_PAGE_MARKERS } from '../../contracts/page-markers.ts'
import { DESKTOP_PROVIDER_SYNC_PATH, DESKTOP_USER_SESSION_PATH } from '../../contracts/routes.ts'
import { recordDesktopDataDirectoryLocation } from '../../homes/data-directory.ts'
import { readDesktopDataDirectoryState } from '../../homes/locator-file.ts'

/**
 * For polls on work that may end after the answer; the default of one second would be too short
 * for a browser or a model turn.
 */
const SOON = { timeout: 30_000 }
/**
 * An origin other than the test Host's, for the 403 cases.
 */
const FOREIGN = { origin: 'http://127.0.0.1:1' }

const signedIn = (userKey: string) => ({ userKey, userName: userKey, signedIn: true })
/**
 * Reads the stored memory at each call, so a test sees what is on disk now. Undefined means that
 * nobody is remembered.
 */
const remembered = (host: TestHost) => readDesktopLoginMemory(host.userDataDirectory)?.state

/**
 * Merges the HTTP status with the JSON body so that one matcher covers both. It fails on an answer
 * that is not JSON, which is why some tests call host.post directly.
 */
async function report(host: TestHost, body: unknown) {
  const { status, text } = await host.post(DESKTOP_USER_SESSION_PATH, body)
  return { status, ...JSON.parse(text) }
}

/**
 * A Host that runs in Alice's home, remembers her and can switch users. The options come last in
 * the spread, so a test can override these defaults.
 */
async function aliceHost(options: Parameters<typeof bootTestHost>[0] = {}) {
  // Set before any home path is worked out, so that nothing resolved from HOME lands in the real
  // user's folder.
  vi.stubEnv('HOME', temporaryFolder())
  const host = await bootTestHost({
    homeDir: userHomeDirectoryPath('alice'),
    canSwitchUser: true,
    ...options,
  })
  await writeDesktopLoginMemory(host.userDataDirectory, { userKey: 'alice' })
  return host
}

test('switches for another account and for a sign-out, and for nothing else', async () => {
  const host = await aliceHost()
  const bob = signedIn('bob')
  // A key with path characters, a key that trims to a lone dot, and a truthy string where a
  // boolean belongs: each must be refused rather than coerced.
  for (const body of [
    null,
    { ...bob, userKey: '../bob' },
    { ...bob, userKey: ' . ' },
    { ...bob, signedIn: 'no' },
  ])
    expect(await report(host, body)).toMatchObject({ status: 400, message: 'invalid session request' })
  // The token alone has 8192 characters, so the whole body is larger still, and it is turned away
  // before its fields are judged.
  expect(await report(host, { ...bob, token: 'x'.repeat(8192) })).toMatchObject({
    message: 'invalid JSON request',
  })
  expect((await host.request(DESKTOP_USER_SESSION_PATH)).status).toBe(405)
  expect((await host.post(DESKTOP_USER_SESSION_PATH, bob, FOREIGN)).status).toBe(403)
  expect((await host.post(DESKTOP_USER_SESSION_PATH, bob, { cookie: undefined })).status).toBe(401)

  // The outer spaces are trimmed, so this is still Alice: her display name is recorded, but no
  // relaunch is needed.
  expect(await report(host, { ...signedIn(' alice '), displayName: 'Alice' })).toEqual({
    status: 200,
    recorded: true,
    relaunchRequired: false,
  })
  expect(remembered(host)).toMatchObject({ userKey: 'alice', displayName: 'Alice' })

  const homeDir = userHomeDirectoryPath('bob')
  expect(await report(host, { ...bob, token: 'token-of-bob' })).toEqual({
    status: 200,
    recorded: true,
    relaunchRequired: true,
    message: `account switched; entering ${homeDir}`,
  })
  expect(remembered(host)?.userKey).toBe('bob')
  // The answer alone proves little; the data directory state must already name Bob's home, with
  // the running one kept as the previous.
  expect(readDesktopDataDirectoryState(host.userDataDirectory)).toMatchObject({
    activeHome: homeDir,
    previousHome: host.homeDir,
  })

  expect(await report(host, { ...bob, signedIn: false })).toMatchObject({
    status: 200,
    relaunchRequired: true,
  })
  expect(remembered(host)).toBeUndefined()
  // Two calls in this order: Bob's switch with his token, then undefined for the sign-out. Neither
  // the refused reports nor Alice's own may add one.
  await expect
    .poll(() => host.runtime.switchUser.mock.calls.map(([session]) => session), SOON)
    .toEqual([{ userKey: 'bob', token: 'token-of-bob' }, undefined])
  expect(host.log()).not.toContain('token-of-bob')
})

test("never takes the running home for a newcomer's while their switch is under way", async () => {
  const host = await aliceHost()
  // The second, identical report must get the same answer as the first, although Bob is already
  // the remembered user by then.
  for (const attempt of [signedIn('bob'), signedIn('bob')])
    expect(await report(host, attempt)).toMatchObject({ status: 200, relaunchRequired: true })
  // The launcher would drop this switch, and a kill would leave Alice remembered in Bob's place.
  expect(await report(host, signedIn('alice'))).toMatchObject({ status: 409, recorded: false })
  // The refused report must not have put Alice back into the memory.
  expect(remembered(host)?.userKey).toBe('bob')
})

test("lets the next user in when the running home's disk is gone", async () => {
  const host = await aliceHost()
  const location = { homeDir: host.homeDir, previousHome: null, generation: 0, source: 'desktop' } as const
  await recordDesktopDataDirectoryLocation(host.userDataDirectory, location)
  // After the rename the recorded path of the running home no longer exists, as with a disk that
  // was pulled out.
  renameSync(host.homeDir, `${host.homeDir} unplugged`)
  expect(await report(host, signedIn('bob'))).toMatchObject({ status: 200, relaunchRequired: true })
})

test('no sign-in report undoes a sign-out, whether it overlaps or follows it', async () => {
  const host = await aliceHost()
  const alice = signedIn('alice')
  // Sent together, so the sign-out may be handled before, between or after the sign-ins. The
  // checks below must hold for each order.
  await Promise.all([alice, alice, { ...alice, signedIn: false }, alice].map((body) => report(host, body)))
  // A later sign-in gets a 409 even for the same account, because the sign-out has already been
  // taken.
  expect(await report(host, alice)).toMatchObject({ status: 409, recorded: false })
  expect(remembered(host)).toBeUndefined()
  // Exactly one call, with undefined: the sign-ins were for the account already running, so they
  // ask for no switch.
  await expect.poll(() => host.runtime.switchUser.mock.calls, SOON).toEqual([[undefined]])
})

test('never reports as recorded what was not', async () => {
  const host = await aliceHost()
  // A folder stands where the state file belongs, so the file cannot be written and recording the
  // new home fails.
  mkdirSync(join(host.userDataDirectory, 'data-directory', 'state.json'), { recursive: true })
  // Twice: the retry must not take Alice's running home for Bob's.
  for (const attempt of [signedIn('bob'), signedIn('bob')])
    expect(await report(host, attempt)).toMatchObject({ status: 500, recorded: false })
  // The failed attempts must leave the old memory in place, in step with the home that is still
  // running.
  expect(remembered(host)?.userKey).toBe('alice')

  const memory = desktopLoginMemoryStatePath(host.userDataDirectory)
  // The same trick for the login memory. The file has to go first, since mkdirSync fails on an
  // existing one.
  rmSync(memory)
  mkdirSync(memory)
  expect(await report(host, { ...signedIn('alice'), signedIn: false })).toMatchObject({
    status: 500,
    recorded: false,
  })
  // A sign-out goes through even though it could not be recorded. Once in total also proves that
  // Bob's two failed attempts switched nothing.
  await expect.poll(() => host.runtime.switchUser, SOON).toHaveBeenCalledOnce()
  expect(host.log()).toContain('failed to record the user session')
})

test('writes nothing in a start that has neither a user switch nor an ERP', async () => {
  const host = await aliceHost({ canSwitchUser: false })
  // Posted directly, because this answer is plain text and `report` would fail to parse it.
  expect(await host.post(DESKTOP_USER_SESSION_PATH, signedIn('bob'))).toMatchObject({
    status: 500,
    text: 'user session unavailable',
  })
  // Neither the memory nor the data directory state may have changed.
  expect(remembered(host)?.userKey).toBe('alice')
  expect(readDesktopDataDirectoryState(host.userDataDirectory)).toBeUndefined()

  const sync = await host.post(DESKTOP_PROVIDER_SYNC_PATH, {}, { authorization: 'Bearer t' })
  expect([sync.status, JSON.parse(sync.text).error]).toEqual([500, 'provider sync unavailable'])
  // The logged text says that no API address is configured for the model provider.
  expect(host.log()).toContain('未配置模型供应商 API 地址')
})

test('asks the ERP for providers only with the token of a trusted page', async () => {
  const gateway = { baseURL: 'https://gateway.test/v1', apiKey: 'gateway-secret', model: 'm' }
  const erp = await testErp({ gateway })
  // The trailing slash is deliberate input: the ERP must be reached with it as well as without it,
  // as in the market test below.
  const host = await bootTestHost({ environment: { DESKTOP_OFFICIAL_API_BASE_URL: `${erp.root}/` } })
  const authorization = `Bearer ${erp.issueToken('alice')}`
  // The body is 20,000 characters that are not JSON. The last call succeeds with it, so the route
  // depends on the header and not on the body.
  const sync = (headers: Record<string, string>) =>
    host.post(DESKTOP_PROVIDER_SYNC_PATH, 'x'.repeat(20_000), headers)

  expect(await host.request(DESKTOP_PROVIDER_SYNC_PATH)).toMatchObject({
    status: 405,
    headers: { allow: 'POST' },
  })
  expect((await sync({ authorization, ...FOREIGN })).status).toBe(403)
  // An empty header, a scheme without a token, a lower-case scheme and a token with a space in it
  // are all refused.
  for (const value of ['', 'Bearer', 'bearer t', 'Bearer a b'])
    expect((await sync({ authorization: value })).status).toBe(401)
  // Checked before the next calls: none of the refusals above may have caused a request to the
  // ERP.
  expect(erp.requests).toEqual([])

  // Well formed but unknown, so it does reach the ERP. The ERP's 401 comes back as a 502, which
  // keeps it apart from the route's own 401.
  expect(await sync({ authorization: 'Bearer forged' })).toMatchObject({
    status: 502,
    text: '{"ok":false,"version":0,"routes":[],"error":"provider config fetch failed: HTTP 401"}',
  })
  expect(await sync({ authorization })).toMatchObject({
    status: 200,
    text: '{"ok":true,"version":1,"routes":["erp-local"]}',
  })
  expect(host.log()).toContain('tovu-plugin-desktop: provider sync route: ok (v1, routes [erp-local])')
})

/** The least that the market needs of the desktop's page, with its sign-in provider left in reach. */
const MARKET_SURROUNDINGS = `{ apply(ctx) {
  ctx.provide('desktopRail', { registerEntry: () => () => {} })
  ctx.provide('desktopUser', { setProvider: (provider) => ((window.provider = provider), () => {}) })
  ctx.provide('desktopChatLaunch', {})
} }`

// Runs the whole path in a real browser: sign-in, provider sync, one completed turn with its audit
// record, then a sign-out while a second turn hangs. The order matters, as the last part relies on
// services that have stopped answering.
test("the market gets the user's providers, a turn on them reaches the audit, and a sign-out loses no record", async (context) => {
  const gateway = await startModelGateway()
  onTestFinished(() => gateway.close())
  const erp = await testErp({ gateway })
  // Like a remembered user's Host, this one has no token until the market hands it over.
  const host = await aliceHost({
    environment: { DESKTOP_OFFICIAL_API_BASE_URL: erp.root },
    files: {
      'korvel.patch.yml': '[{ insert: [{ id: surroundings, name: surroundings }] }]',
      ...clientPluginFiles('surroundings', MARKET_SURROUNDINGS, 'profiles/desktop/node_modules'),
    },
  })
  const browser = await chromium.launch({ executablePath: requireProgram('chromium', context) })
  onTestFinished(() => browser.close())
  const page = await browser.newPage({ locale: 'en-US', extraHTTPHeaders: host.rendererHeader })
  // page.request shares its cookies with the page, so this visit authenticates the navigation that
  // follows.
  await page.request.get(host.spec.authenticationUrl)
  // Waiting starts before the navigation; started afterwards, it could miss a quick response.
  const synced = page.waitForResponse(host.origin + DESKTOP_PROVIDER_SYNC_PATH)
  await page.goto(`${host.origin}/?${DESKTOP_PAGE_MARKERS.loginToken}=${erp.issueToken('alice')}`)
  expect((await synced).status()).toBe(200)
  expect(remembered(host)).toMatchObject({ userKey: 'alice', displayName: '陈晓雯' })

  await page.getByRole('textbox', { name: 'Message' }).fill('quarterly figures')
  await page.keyboard.press('Enter')
  await expect.poll(() => erp.auditEvents.at(-1)?.record.attributes['event.type'], SOON).toBe('turn/end')
  expect(gateway.chats).toHaveLength(1)
  expect(
    erp.auditEvents.find(({ record }) => JSON.stringify(record).includes('quarterly figures')),
  ).toMatchObject({
    userName: 'alice',
    record: { attributes: { 'session.agent_preset': expect.any(String) } },
  })
  // The gateway's key may appear neither in the settings file nor in the log.
  expect(readFileSync(join(host.homeDir, 'settings.yaml'), 'utf8') + host.log()).not.toContain(gateway.apiKey)

  // With both services hanging, the next turn cannot finish and its audit records cannot be
  // delivered.
  erp.fail('hang')
  gateway.fail('hang')
  await page.getByRole('textbox', { name: 'Message' }).fill('last words')
  await page.keyboard.press('Enter')
  // One request from the first turn and one from this one. Waiting for the second makes sure that
  // the turn is running before the sign-out.
  await expect.poll(() => gateway.requests, SOON).toHaveLength(2)
  // `provider` is the page global that MARKET_SURROUNDINGS set when the market registered its
  // sign-in provider.
  await page.evaluate('provider.signOut()')
  await expect.poll(() => host.runtime.switchUser, SOON).toHaveBeenCalledOnce()
  expect(remembered(host)).toBeUndefined()
  // The spool is read only after the stop, because the stop is what ends the turn and leaves its
  // last record.
  await host.stop()
  const spool = join(host.homeDir, 'agent-audit-spool')
  // Sorted by file name to give a fixed order. The dot in the pattern does not cross line breaks,
  // so the prompt, the turn's end and the abort must follow each other within one line.
  const spooled = readdirSync(spool)
    .sort()
    .map((name) => readFileSync(join(spool, name), 'utf8'))
  // The turn was still running, and the stop itself ended it.
  expect(spooled.join()).toMatch(/last words.*"turn\/end".*"aborted"/)
})
