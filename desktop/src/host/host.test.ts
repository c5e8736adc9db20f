// A whole Host in its child process, as the main window and a browser meet it.
import { mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { writeFiles } from '../../testing/files.ts'
import { bootTestHost, connectToHost, type TestHost, testHostStart, withPlugin } from '../../testing/host.ts'
import { type Answer, send } from '../../testing/http.ts'
import { testKeyProtector } from '../../testing/key-protector.ts'
import * as paths from '../contracts/routes.ts'
import { readDesktopProfileState } from '../profiles/catalog/selection.ts'
import { readDesktopProfilePreferences } from '../profiles/state/preferences.ts'
import { createLanHttpsCertificate } from './lan/authority/certificate.ts'
import { startIsolatedDesktopHost } from './process/supervisor.ts'

/**
 * Matches what lies under `/_tovu/desktop/` or `/api/desktop/`, unless the next part starts with
 * one of the three names in the lookahead. So `/api/desktop/updates/x` does not match.
 */
const OWN_PRIVATE_ROUTE = /^\/(?:_tovu|api)\/desktop\/(?!updates|user-session|provider-sync)/

const json = ({ status, text }: Answer) => [status, JSON.parse(text)]
/**
 * For effects that follow the HTTP answer, such as a call that still has to cross from the child
 * process. `read` runs again at every attempt, so it must fetch the current value and not close
 * over an old one.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 })
const view = async (host: TestHost) => JSON.parse((await host.request(paths.DESKTOP_SETTINGS_PATH)).text)
/**
 * Reads the file that the Host writes from its own process, so a fresh change may need polling.
 * The result can be undefined.
 */
const storedPreferences = ({ host }: TestHost) =>
  readDesktopProfilePreferences(host.marketUserDataDir, host.prepared.profile.dir)

/** Lets a test change settings inside the Host, as any client could. */
const SETTINGS_ROUTE = withPlugin(
  `ctx.webServer.register({ kind: 'exact', path: '/set', async handler(request, response) {
    const [namespace, patch] = JSON.parse(Buffer.concat(await request.toArray()))
    response.end(await ctx.settings.update(namespace, patch).then(() => '', (error) => error.message))
  } })`,
  ['webServer', 'settings'],
)
/**
 * An empty text means that the update was stored; otherwise it is the message of the refusal.
 */
const set = async (host: TestHost, namespace: string, patch: object) =>
  (await host.post('/set', [namespace, patch])).text

it('describes its window, serves it the Web client, and refuses everybody else', async () => {
  // The blanks around the token are there to be trimmed. The one inside must survive, and appears
  // as `a+b` in the address.
  const environment = { TOVU_DESKTOP_LOGIN_TOKEN: ' a b ', DESKTOP_OFFICIAL_API_BASE_URL: ' ' }
  const settings = { 'tovu-desktop': { windowsMaterial: 'mica' }, locale: { preference: 'zh' } }
  const host = await bootTestHost({ platform: 'win32', environment, settings })
  const { search } = new URL(host.spec.url)
  // Removing the common prefix keeps the expected query short: `tovu-desktop-mode` is compared as
  // `mode`.
  expect(search.replaceAll('tovu-desktop-', '')).toBe(
    `?mode=advanced&platform=win32&version=${host.runtime.updates.currentVersion}&material=mica&login-token=a+b&mica=1`,
  )
  expect(host.spec).toMatchObject({ width: 1280, minHeight: 640, windowTitle: 'Calvex智能体' })
  // The language comes from the settings above, while the theme was not set and falls back to
  // `system`.
  expect([host.spec.readLocalePreference(), host.spec.readThemeSource()]).toEqual(['zh', 'system'])
  // The `s` flag lets the dot cross line ends, so both keys must be in the file, in this order.
  expect(readFileSync(join(host.homeDir, 'settings.yaml'), 'utf8')).toMatch(
    /welcomeNoticeVersion.*transcriptView/s,
  )
  expect(await host.request(`/${search}`)).toMatchObject({
    status: 200,
    text: expect.stringContaining('vendor.js'),
  })

  // Taken from the route module itself, so a private route added there is covered without touching
  // this test.
  const fenced = Object.values(paths)
    .filter((path) => typeof path === 'string')
    .filter((path) => OWN_PRIVATE_ROUTE.test(path))
  for (const path of fenced) {
    // The bare `send` carries the cookie but not the main window's header, and the cookie alone is
    // not enough.
    expect(await send(host.origin + path, { headers: { cookie: host.cookie } }), path).toMatchObject({
      status: 403,
    })
    // The opposite case: an undefined header is left out, so this request has the window's header
    // but no cookie.
    expect(await host.post(path, {}, { cookie: undefined }), path).toMatchObject({
      status: 401,
      text: 'unauthorized',
    })
  }
  expect((await send(host.spec.authenticationUrl)).status).toBe(403)
  // Answers 503 and not 401, so this route asks for no cookie; there is just no certificate to
  // give.
  expect(
    (await host.request(paths.DESKTOP_LAN_HTTPS_CA_PATH, { headers: { cookie: undefined } })).status,
  ).toBe(503)
  expect(host.prepareCertificate).not.toHaveBeenCalled()
})

it('outlives malformed, oversized and abruptly reset requests', async () => {
  const host = await bootTestHost({ platform: 'win32' })
  const { host: authority, port } = new URL(host.origin)
  // With the headers of a genuine window request, the broken ones are not turned away early and
  // get as far as the reading of their bodies.
  const trusted = { host: authority, origin: host.origin, cookie: host.cookie, ...host.rendererHeader }
  const headers = Object.entries(trusted)
    .map(([name, value]) => `${name}: ${value}\r\n`)
    .join('')
  // In turn: a body that ends after 5 of its 99 announced bytes, a chunk announced as 0xfffff
  // (1,048,575) bytes of which 70,000 come, a chunk size that is no number, and an upgrade to a
  // WebSocket.
  const endings = [
    'content-type: application/json\r\ncontent-length: 99\r\n\r\n{"cut',
    `content-type: application/json\r\ntransfer-encoding: chunked\r\n\r\nfffff\r\n${'x'.repeat(70_000)}`,
    'content-type: application/json\r\ntransfer-encoding: chunked\r\n\r\nnonsense',
    'connection: upgrade\r\nupgrade: websocket\r\n\r\n',
  ]
  // The three additions are hard to parse as addresses: an empty authority, an unclosed bracket
  // and an incomplete percent escape.
  const targets = [...Object.values(paths).filter((path) => typeof path === 'string'), '//', 'http://[', '/%']
  for (const target of targets) {
    for (const ending of endings) {
      // The Host may reset the connection first, and a socket error without a listener would end
      // the test process.
      const socket = connect(Number(port), '127.0.0.1').on('error', () => {})
      // Waits until the bytes are written, since resetting sooner could discard the request before
      // it leaves.
      await new Promise((resolve) => socket.write(`POST ${target} HTTP/1.1\r\n${headers}${ending}`, resolve))
      // Sends a reset rather than an orderly end, so the Host meets a connection error and not the
      // end of a stream.
      socket.resetAndDestroy()
    }
  }
  // One ordinary request afterwards shows that the same Host still works.
  expect((await view(host)).current).toBe('desktop')
  expect(host.onFailure).not.toHaveBeenCalled()
})

it('creates, deletes and selects profiles, and tells the page no path', async () => {
  const host = await bootTestHost()
  // Compared with `toEqual`, so any further field in the answer, such as a directory, would fail
  // the test.
  const profile = (name: string, deletable: boolean) => ({
    name,
    exists: true,
    webCapable: true,
    selectable: true,
    deletable,
  })
  const web = { lanUrls: [], lanState: 'inactive', lanError: null, lanCaFingerprint: null, lanCaUrls: [] }
  expect(json(await host.post(paths.DESKTOP_PROFILE_CREATE_PATH, { name: 'work' }))).toEqual([
    201,
    {
      current: 'desktop',
      profiles: [profile('desktop', false), profile('work', true)],
      fr: { requested: false, effective: false },
      market: { requested: 'disabled', effective: 'disabled', legacyDefaulted: false },
      web: { localUrl: expect.stringMatching(/^http:\/\/127\.0\.0\.1:\d+\/\?token=[\w-]{43}$/), ...web },
    },
  ])

  // The steps build on each other and must stay in this order. `spare` is created, then deleted,
  // and for that reason cannot be selected. `desktop` is already running, so selecting it needs no
  // restart; `work` comes last because it does.
  const steps: [path: string, name: string, status: number, answer: object][] = [
    [paths.DESKTOP_PROFILE_CREATE_PATH, 'work', 409, { error: 'profile could not be created' }],
    [paths.DESKTOP_PROFILE_CREATE_PATH, '../escape', 400, { error: 'invalid profile creation request' }],
    [paths.DESKTOP_PROFILE_CREATE_PATH, 'spare', 201, { current: 'desktop' }],
    [paths.DESKTOP_PROFILE_DELETE_PATH, 'desktop', 409, { error: 'profile could not be deleted' }],
    [paths.DESKTOP_PROFILE_DELETE_PATH, 'spare', 200, { profiles: [{ name: 'desktop' }, { name: 'work' }] }],
    [paths.DESKTOP_PROFILE_SELECT_PATH, 'spare', 409, { error: 'profile could not be selected' }],
    [paths.DESKTOP_PROFILE_SELECT_PATH, 'desktop', 200, { restartRequired: false }],
    [paths.DESKTOP_PROFILE_SELECT_PATH, 'work', 202, { restartRequired: true }],
  ]
  for (const [path, name, status, answer] of steps) {
    // Fields that are not listed may differ, but an array must match in length, so after the
    // deletion exactly two profiles are left.
    expect(json(await host.post(path, { name })), `${path} ${name}`).toMatchObject([status, answer])
  }
  // Of the three selections only the last may ask for a restart.
  await eventually(() => host.runtime.requestRestart).toHaveBeenCalledOnce()
  expect(readDesktopProfileState(host.host.selectionStatePath).active).toBe('work')
  // The page was told only that the profile could not be created; the cause goes to the log.
  expect(host.log()).toContain('failed to create profile: tovu-plugin-desktop: profile "work" already exists')
})

it('carries each action to the native runtime, and none that comes with a parameter', async () => {
  const host = await bootTestHost()
  const { runtime } = host
  const actions = [
    [paths.DESKTOP_TERMINAL_OPEN_PATH, {}, 200, runtime.openTerminal],
    [paths.DESKTOP_RESTART_PATH, {}, 202, runtime.requestRestart],
    [paths.DESKTOP_RECOVERY_RESTART_PATH, {}, 202, runtime.requestRecoveryRestart],
    [paths.DESKTOP_RENDERER_RELOAD_PATH, {}, 202, runtime.reloadRenderer],
    [paths.DESKTOP_DEVELOPER_TOOLS_TOGGLE_PATH, {}, 200, runtime.toggleDeveloperTools],
    [paths.DESKTOP_DIAGNOSTICS_EXPORT_PATH, {}, 200, runtime.exportDiagnostics],
    [paths.DESKTOP_MENU_ACTION_PATH, { action: 'copy', source: 'strip' }, 200, runtime.runMenuAction],
  ] as const
  for (const [path, body, status, operation] of actions) {
    // Sent to every route first. Those without parameters refuse any field, and the menu route
    // refuses an action it does not know. The single call expected below then proves that the
    // refused request did not reach the runtime.
    expect((await host.post(path, { action: 'exec' })).status, path).toBe(400)
    expect(json(await host.post(path, body)), path).toEqual([status, { accepted: true }])
    await eventually(() => operation).toHaveBeenCalledOnce()
  }
  // `source` is accepted in the request but not handed on.
  expect(runtime.runMenuAction).toHaveBeenCalledWith('copy')
})

it('stores the bridge opt-in at every change, and restarts only when it differs from what runs', async () => {
  const host = await bootTestHost()
  const select = async (enabled: unknown) => json(await host.post(paths.DESKTOP_FR_SELECT_PATH, { enabled }))
  // The text `true` is not taken for the boolean.
  expect(await select('true')).toEqual([400, { error: 'invalid FR selection request' }])
  expect(await select(false)).toEqual([200, { accepted: true, restartRequired: false }])
  expect(await select(true)).toEqual([202, { accepted: true, restartRequired: true }])
  // The request is stored at once, while `effective` keeps describing the Host that is still
  // running.
  expect([(await view(host)).fr, storedPreferences(host)?.frEnabled]).toEqual([
    { requested: true, effective: false },
    true,
  ])

  const market = async (provider: string) =>
    (await host.post(paths.DESKTOP_MARKET_SELECT_PATH, { provider })).status
  expect([await market('community-market'), await market('other-market')]).toEqual([200, 400])
  // The one restart belongs to the change to true; storing false, which matched what was running,
  // asked for none.
  await eventually(() => host.runtime.requestRestart).toHaveBeenCalledOnce()
})

it('passes on only a well-formed boot report from its own page', async () => {
  const host = await bootTestHost()
  // The given headers override the window's own, and an undefined one removes it.
  const report = async (body: object, headers = {}) =>
    (await host.post(paths.RENDERER_BOOT_REPORT_PATH, body, headers)).status
  const failed = { status: 'failed', plugins: ['a'], error: 'why' }
  // The refusals cover an unknown status, a body that is too long, a list of 65 plugins, an empty
  // name, a name of 513 characters, a plain text instead of a list, and an error that is null or
  // has 12,289 characters.
  const malformed = [
    { status: 'cancelled' },
    { status: 'healthy', padding: 'x'.repeat(16_384) },
    ...[Array(65).fill('a'), [''], ['a'.repeat(513)], 'a'].map((plugins) => ({ ...failed, plugins })),
    ...[null, 'e'.repeat(12_289)].map((error) => ({ ...failed, error })),
  ]
  for (const body of malformed) expect(await report(body)).toBe(400)
  expect([
    await report(failed, { origin: undefined }),
    await report(failed, { 'content-type': 'text/plain' }),
  ]).toEqual([403, 415])
  // Unknown fields are tolerated, so the padded report above was refused for its length and not
  // for the extra field.
  expect([await report({ ...failed, extra: 1 }), await report({ status: 'healthy', extra: 1 })]).toEqual([
    204, 204,
  ])
  // The whole list of calls is compared: `extra` has been dropped, and none of the refused reports
  // came through.
  await eventually(() => host.runtime.reportRendererBoot.mock.calls).toEqual([
    [failed],
    [{ status: 'healthy' }],
  ])
})

it('offers the folder chooser and the volume check on Windows', async () => {
  const host = await bootTestHost({ platform: 'win32' })
  const pick = async (headers = {}) => json(await host.post(paths.DESKTOP_DIRECTORY_PICKER_PATH, {}, headers))
  const validate = async (path: unknown) =>
    json(await host.post(paths.DESKTOP_DIRECTORY_VALIDATOR_PATH, { path }))
  // The queue is used up in order: the first accepted request gets the folder, the second the
  // failure, and the third falls back to the mock's default, which gives a null path. The
  // forbidden request must not consume an entry.
  host.runtime.pickDirectory.mockResolvedValueOnce('C:\\Work').mockRejectedValueOnce(new Error('no shell'))
  host.runtime.validateDirectory.mockResolvedValue(false)

  expect(await pick({ origin: undefined })).toEqual([403, { error: 'forbidden' }])
  expect(await pick()).toEqual([200, { path: 'C:\\Work' }])
  expect(await pick()).toEqual([500, { error: 'native directory picker failed' }])
  expect(await pick()).toEqual([200, { path: null }])
  // A blank path, a number, and a text that makes the body too large.
  for (const path of [' ', 5, 'x'.repeat(16_384)]) expect((await validate(path))[0]).toBe(400)
  expect(await validate(' E:\\ ')).toEqual([200, { allowed: false }])
  // The path arrives with its blanks, exactly as sent, and the three refused requests never got
  // this far.
  expect(host.runtime.validateDirectory.mock.calls).toEqual([[' E:\\ ']])
  expect(host.log()).toMatch(/picker failed: no shell.*validation failed: request body is too large/s)
})

it('reveals only folders below the skills root, by the path that it checked', async () => {
  const host = await bootTestHost({ files: { 'skills/one/file': '', 'skills-private/file': '' } })
  const skills = join(host.homeDir, 'skills')
  mkdirSync(join(host.homeDir, 'skills-private', 'deep'))
  // Makes `skills/link/..` ambiguous: as text it is the skills folder, but followed through the
  // link it is `skills-private`.
  symlinkSync('../skills-private/deep', join(skills, 'link'))
  const open = async (path: unknown) => json(await host.post(paths.DESKTOP_OPEN_PATH_PATH, { path }))
  const refusal = (status: number, reason: string) => [status, { opened: false, reason }]

  // A relative path, a neighbour whose name merely begins with the root's, the parent, and a value
  // that is no text. Comparing prefixes without a separator would let the second one pass.
  for (const path of ['skills/one', `${skills}-private`, `${skills}/..`, 5]) {
    expect(await open(path)).toEqual(refusal(400, 'invalid path request'))
  }
  // The path alone has 4096 characters, and this request is refused before its path is looked at.
  expect(await open('x'.repeat(4096))).toEqual(refusal(400, 'invalid JSON request'))
  expect(await open(`${skills}/one/file`)).toEqual(refusal(404, 'directory does not exist'))
  expect(
    (await host.post(paths.DESKTOP_OPEN_PATH_PATH, { path: skills }, { origin: 'http://127.0.0.1:1' }))
      .status,
  ).toBe(403)
  expect(await open(`${skills}/link/..`)).toEqual([200, { opened: true }])
  // The runtime gets the resolved text and not what the page sent. Had the raw path been passed
  // on, the system could have followed the link to the other folder.
  expect(host.runtime.openPath.mock.calls).toEqual([[skills]])

  // A text returned by the runtime is shown as the reason. The message of a thrown error is not,
  // since it may hold a path, as it does here.
  host.runtime.openPath.mockResolvedValueOnce('no file manager').mockRejectedValueOnce(new Error(skills))
  expect(await open(skills)).toEqual(refusal(500, 'no file manager'))
  expect(await open(skills)).toEqual(refusal(500, 'directory could not be opened'))
})

it('opens to browsers and the LAN live, and closes again as soon as another mode is stored', async () => {
  const settings = { 'tovu-desktop': { mode: 'compatibility' } }
  const host = await bootTestHost({
    platform: 'darwin',
    settings,
    lanAddresses: ['127.0.0.1'],
    files: SETTINGS_ROUTE,
  })
  // The LAN address of this test is the loopback address, so the certificate must name it for the
  // connections below to verify.
  const certificate = await createLanHttpsCertificate(host.userDataDirectory, ['127.0.0.1'], testKeyProtector)
  host.prepareCertificate.mockResolvedValue({ certificate })
  const ca = certificate.caCertificate
  // Sends the cookie without the window's header, which is how an ordinary browser appears to the
  // Host.
  const browse = async () => (await send(host.origin, { headers: { cookie: host.cookie } })).status
  expect([await browse(), host.spec.url]).toEqual([403, expect.stringContaining('titlebar-inset=36')])

  // Changed while the Host runs; the checks that follow use the same process, without a restart.
  await set(host, 'tovu-desktop', { openBrowser: true, networkExposure: 'lan' })
  await eventually(() => view(host)).toMatchObject({
    web: { lanState: 'ready', lanCaFingerprint: certificate.caFingerprint },
  })
  const { lanUrls, lanCaUrls } = (await view(host)).web
  expect(await browse()).toBe(200)
  expect((await send(lanCaUrls[0], { ca })).text).toBe(ca)
  // The LAN address is served over HTTPS, so its cookie is marked `Secure`.
  expect((await send(lanUrls[0], { ca })).headers['set-cookie']?.[0]).toMatch(/; Secure$/)
  // Even with the main window's token, a LAN client is an ordinary browser.
  const posing = await send(`${lanUrls[0]}&tovu-desktop-mode=advanced`, { ca, headers: host.rendererHeader })
  // Neither the token nor the mode in the address has an effect: the request is refused, and no
  // restart is asked for.
  expect([posing.status, host.runtime.requestRestart.mock.calls]).toEqual([403, []])

  // Browser access is still on, so the mode cannot change by itself. The next update changes both
  // in one patch.
  expect(await set(host, 'tovu-desktop', { mode: 'advanced' })).toContain(
    'browser access requires compatibility mode',
  )
  await set(host, 'tovu-desktop', { mode: 'advanced', openBrowser: false })
  await eventually(() => view(host)).toMatchObject({ web: { lanState: 'inactive', lanUrls: [] } })
  // Access ends in the running Host, without waiting for the restart that the new mode needs.
  expect(await browse()).toBe(403)
  await eventually(() => host.runtime.requestRestart).toHaveBeenCalledOnce()
})

it('follows theme and language, and keeps the last preferences over a stop', async () => {
  const host = await bootTestHost({ platform: 'win32', files: SETTINGS_ROUTE })
  await set(host, 'ui-theme', { preference: 'dark' })
  await set(host, 'locale', { preference: 'zh' })
  await eventually(() => host.runtime.setLocalePreference).toHaveBeenLastCalledWith('zh')
  // The theme was changed before the language, so its call has arrived by now. The exact list also
  // shows that the change of language did not send it again.
  expect(host.runtime.setThemeSource.mock.calls).toEqual([['dark']])

  // Both in one patch, as browser access is refused outside compatibility mode.
  await set(host, 'tovu-desktop', { mode: 'compatibility', openBrowser: true })
  await set(host, 'tovu-desktop-notifications', { notifyOnJobFailure: false })
  // Stops right after the last change, so that change must be written before the process ends. The
  // check below therefore reads once, without polling.
  await host.stop()
  expect(storedPreferences(host)).toMatchObject({
    openBrowser: true,
    notifications: { notifyOnJobFailure: false },
  })
})

it('heeds and keeps what was saved since the generation was composed', async () => {
  const access = { openBrowser: true, networkExposure: 'lan' }
  // Prepares the start without running it. The plugin changes a setting while the Host boots,
  // which is a second source of late changes.
  const start = testHostStart({
    settings: { 'tovu-desktop': access },
    files: withPlugin(`await ctx.settings.update('tovu-desktop-notifications', { enabled: false })`, [
      'settings',
    ]),
  })
  // Replaces the settings after the start was composed, so the access in `start` is now out of
  // date.
  writeFiles(start.host.homeDir, { 'settings.yaml': 'tovu-desktop: {port: 1}' })

  await startIsolatedDesktopHost(start)

  // LAN access was in the composed settings but not in the saved ones, so no certificate may be
  // prepared for it.
  expect(start.prepareCertificate).not.toHaveBeenCalled()
  const host = await connectToHost(start)
  expect((await send(host.origin, { headers: { cookie: host.cookie } })).status).toBe(403)
  // The access values follow the new file, and `enabled` comes from the plugin, so neither late
  // change has been lost.
  await eventually(() => storedPreferences(host)).toMatchObject({
    openBrowser: false,
    networkExposure: 'loopback',
    notifications: { enabled: false },
  })
  await eventually(() => host.runtime.requestRestart).toHaveBeenCalledOnce()
})

it('keeps the access that it was composed with when another setting is misspelt', async () => {
  const access = { openBrowser: true, networkExposure: 'lan' }
  // `loud` stands for the misspelt setting, next to access values that are valid.
  const settings = { 'tovu-desktop': { ...access, logLevel: 'loud' } }
  const host = await bootTestHost({ settings, files: SETTINGS_ROUTE })
  // The access still counts at boot: LAN exposure is what needs the certificate.
  expect(host.prepareCertificate).toHaveBeenCalledOnce()
  // An unrelated change makes the Host store its preferences, which must not reset the access to
  // its defaults.
  await set(host, 'tovu-desktop-notifications', { enabled: false })
  await eventually(() => storedPreferences(host)).toMatchObject(access)
  expect(host.runtime.requestRestart).not.toHaveBeenCalled()
})
