/*
 * Exercises the update flow through a started native shell, from the tray item to the launch of
 * the installer, against a release storage that the tests fill and make fail. start() sets up one
 * shell per test and returns helpers that share this shell, its updates folder and the storage. A
 * check runs in the main process and is kept there in globalThis.flow, so that a test can answer
 * its dialogs first and wait for its end afterwards. The results are read from the files left
 * behind, the open windows and the recorded calls.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { windowsInstaller } from 'stand-in-services/installers'
import { expect, type TestContext, test, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { startNativeShell } from '../../../testing/native-shell.ts'
import { useReleaseStorage } from '../../../testing/release-storage.ts'
import { desktopProductVersion } from '../../base/package-paths.ts'
import type { DesktopPlatform } from '../../contracts/presentation.ts'

// Polled expectations wait here for another process, a download or a deletion, and vitest's
// default gives up after one second.
vi.setConfig({ expect: { poll: { timeout: 30_000 } } })

const version = desktopProductVersion()
const AVAILABLE = `Calvex Agent ${version} Available`

/**
 * The storage offers the very version that is being tested. announce() therefore poses as 0.0.1 to
 * make it count as newer, and a later mount() plays the version that the update brought. The extra
 * environment is spread last, so a test can override the defaults.
 */
async function start(context: TestContext, platform: DesktopPlatform, env?: NodeJS.ProcessEnv) {
  const storage = await useReleaseStorage()
  const installers = storage.publish(version)
  const script = join(import.meta.dirname, 'fixtures', 'updating-main.js')
  const app = await startNativeShell(
    context,
    { TEST_PLATFORM: platform, TOVU_HOME: undefined, ...env },
    script,
  )
  const { shell, main } = app
  const userData = await main(`await mount(); return electron.app.getPath('userData')`)

  const trayShows = (text: string) => shell.until(({ tray }) => tray?.some(({ label }) => label === text))
  // The label depends on how far the flow has come, so the click has to wait until the tray offers
  // it.
  async function choose(label: string) {
    await trayShows(label)
    await shell.tray(label)
  }
  async function dialog(title: string) {
    // A hidden window does not count, and part of the title is enough.
    await shell.until(({ windows }) =>
      windows.some((window) => window.visible && window.title.includes(title)),
    )
    return app.dialog()
  }
  const answer = async (title: string, button: string) => (await dialog(title)).answer(button)
  /** A click into the main window covers the dialog, and the same command must bring it back. */
  async function coverAndChoose(label: string) {
    // The id is noted before the window is covered: the same window must regain the focus, and a
    // second one with the same title would not satisfy the wait.
    const { window } = await app.dialog()
    await shell.focus(await shell.window('marker=1'))
    await choose(label)
    await shell.until(({ windows }) => windows.some(({ id, focused }) => id === window.id && focused))
  }
  /** Joins the flow that is open, and so waits for its end. */
  async function acceptUpdate() {
    await choose(AVAILABLE)
    await dialog('Update Available')
    // Runs while the question is still open, as there is a flow to join only until it ends. The
    // script does not return the promise; waiting for it here would block, since the answer is
    // given on the next line.
    await main('globalThis.flow = lifecycle.checkNow()')
    await answer('Update Available', 'Update')
  }
  async function announce() {
    await main(`startUpdates({ currentVersion: '0.0.1', background: true })`)
    const notification = await shell.until(({ notifications }) => notifications[0])
    expect(notification.body).toContain(`Version ${version} is ready to download`)
  }
  const updates = join(String(userData), 'updates')
  const files = () => readdirSync(updates).sort()
  // Counts dialog windows whether visible or not, so a hidden leftover is noticed as well.
  const openDialogs = async () =>
    (await shell.state()).windows.filter(({ url }) => url.includes('desktop-dialog'))
  const flowEnded = () => main('await flow')
  return {
    shell,
    main,
    storage,
    installers,
    updates,
    files,
    choose,
    dialog,
    answer,
    coverAndChoose,
    acceptUpdate,
    announce,
    openDialogs,
    flowEnded,
  }
}

test('on Windows, an announced update is downloaded, run, and deleted by the version that it brought', async (context) => {
  const app = await start(context, 'win32')
  const installer = join(app.updates, 'CalvexAgent-windows.exe')
  await app.announce()

  // The first download request is answered with a redirect to the same path with '?mirror'. That
  // the last request carries this query shows that the download went after the redirect.
  app.storage.fail(
    { status: 302, headers: { location: '?mirror' } },
    { path: `/releases/desktop/${version}`, times: 1 },
  )
  await app.acceptUpdate()
  await app.answer('Ready to Install', 'Later')
  await app.flowEnded()
  expect(app.storage.requests.at(-1)?.query.has('mirror')).toBe(true)
  expect(readFileSync(installer)).toEqual(app.installers.win32)
  // 'Later' keeps the installer but leaves no pending-installer.json, because the record is
  // written after the restart is confirmed.
  expect(app.files()).toEqual(['CalvexAgent-windows.exe', 'state.json'])

  // This machine cannot start a Windows program, and then the application must stay, and say so.
  await app.acceptUpdate()
  await app.answer('Ready to Install', 'Restart Now')
  await app.answer('Unable to Install', 'OK')
  await app.flowEnded()
  // The launch failed before the exit was reached. The record for the cleanup had been written by
  // then, as the next line shows.
  expect(await app.main('return calls')).toEqual([])
  expect(app.files()).toContain('pending-installer.json')

  // Both variables are set in the running application so that the report below can show whether
  // the installer inherits them.
  await app.main(`Object.assign(process.env, { TOVU_HOME: '/alice', TOVU_DESKTOP_LOGIN_TOKEN: 'token' })`)
  await app.acceptUpdate()
  // The download is complete once this question is open, so the file can be replaced by a shell
  // script that this machine is able to start.
  const question = await app.dialog('Ready to Install')
  const report = join(temporaryFolder({ report: '' }), 'report')
  writeFileSync(installer, `#!/bin/sh\necho "$* [$TOVU_HOME$TOVU_DESKTOP_LOGIN_TOKEN]" > '${report}'`)
  chmodSync(installer, 0o700)
  await question.answer('Restart Now')
  // '$*' prints the three arguments, and the empty brackets show that neither variable reached the
  // installer.
  await expect.poll(() => readFileSync(report, 'utf8')).toBe('/S --updated --force-run []\n')
  await expect.poll(() => app.main('return calls')).toEqual(['end for good', 'host quit 0'])

  // Mounting again runs the cleanup as the new version. The installer and its record disappear,
  // while the state file in the same folder stays.
  await app.main('await release(); await mount()')
  await expect.poll(app.files).toEqual(['state.json'])
})

test('on macOS, an announced update is saved where the user likes, opened, and later deleted', async (context) => {
  const app = await start(context, 'darwin')
  const image = join(temporaryFolder(), 'Calvex.dmg')
  await app.announce()

  // An answer without a path is a cancelled chooser, and then no disk image may be requested.
  await app.shell.answer({ kind: 'save' })
  await app.acceptUpdate()
  await app.flowEnded()
  expect(app.storage.requests.filter(({ path }) => path.endsWith('.dmg'))).toEqual([])

  await app.shell.answer({ kind: 'save', path: image })
  await app.acceptUpdate()
  await app.answer('Update Downloaded', 'OK')
  const { choosers, opened } = await app.shell.state()
  // Index 1 is the second chooser, since the cancelled one was recorded first.
  expect(choosers[1]?.options).toMatchObject({
    defaultPath: expect.stringMatching(/Downloads\/CalvexAgent-mac\.dmg$/),
  })
  expect([opened, readFileSync(image)]).toEqual([[image], app.installers.darwin])

  await app.main('await release(); await mount()')
  await expect.poll(app.files).toEqual(['state.json'])
  // The image is gone although it lay outside the updates folder. No exit was called and nothing
  // was logged.
  expect([existsSync(image), await app.main('return [calls, log]')]).toEqual([false, [[], []]])
})

test('waits for a virus scanner to let go of the installer', async (context) => {
  // HELD names the file operations to be refused, here renaming and removing the installer, and
  // HELD_MS for how long. The question can appear once the retries have outlasted these five
  // seconds.
  const app = await start(context, 'win32', {
    NODE_OPTIONS: `--import=${import.meta.resolve('../../../testing/fixtures/passing-refusals.js')}`,
    HELD: '^(rename|rm) .*CalvexAgent-windows',
    HELD_MS: '5000',
  })
  await app.announce()
  await app.acceptUpdate()
  await app.answer('Ready to Install', 'Later')
  expect(app.files()).toEqual(['CalvexAgent-windows.exe', 'state.json'])
})

test('waits for no scanner once the update is cancelled', async (context) => {
  const app = await start(context, 'win32', {
    NODE_OPTIONS: `--import=${import.meta.resolve('../../../testing/fixtures/passing-refusals.js')}`,
    HELD: '^rename .*CalvexAgent-windows',
  })
  await app.announce()
  await app.acceptUpdate()
  // The names are sorted and 'C' comes before 's', so the first file is the download and not
  // state.json. At full size the transfer is over, and what remains is the rename that is being
  // refused.
  const received = () => statSync(join(app.updates, app.files()[0] ?? '')).size
  await expect.poll(received).toBe(app.installers.win32.length)
  await app.main('await lifecycle.dispose()')
  // The limit is below the general 30 seconds, so a flow that went on waiting for the file in
  // spite of the cancellation would fail here.
  await expect
    .poll(async () => [app.files(), await app.openDialogs()], { timeout: 10_000 })
    .toEqual([['state.json'], []])
})

test('a forged, truncated or cancelled download leaves no file and no window', async (context) => {
  const app = await start(context, 'win32')
  const scope = { path: `/releases/desktop/${version}`, times: 1 }
  // Twice the real length is promised. With 'connection: close' the body ends early and is
  // truncated; without it, further down, the transfer waits for a second half that does not come.
  const unfinished = { 'content-length': String(2 * app.installers.win32.length) }
  await app.announce()

  for (const fault of [
    { body: windowsInstaller('forged') },
    { body: app.installers.win32, headers: { ...unfinished, connection: 'close' } },
  ]) {
    app.storage.fail(fault, scope)
    await app.acceptUpdate()
    await app.flowEnded()
    expect([app.files(), await app.openDialogs()]).toEqual([['state.json'], []])
  }

  app.storage.fail({ body: app.installers.win32, headers: unfinished }, scope)
  await app.acceptUpdate()
  // The partial file proves that the transfer has begun, so that dispose() interrupts a download
  // and not the steps before it.
  await expect.poll(() => app.files()[0]).toMatch(/\.partial$/)
  await app.main('await lifecycle.dispose()')
  await expect.poll(async () => [app.files(), await app.openDialogs()]).toEqual([['state.json'], []])
})

test('the result panel checks again in place and gives way to an update, whose dialogs come forward when asked for again', async (context) => {
  const app = await start(context, 'win32')
  // One failure is enough: the first check gets the 503, and 'Check Again' reaches the storage,
  // which still offers the installed version.
  app.storage.fail({ status: 503 }, { times: 1 })
  await app.main('startUpdates()')
  await app.choose('Check for Updates…')
  const panel = await app.dialog('Unable to Check')
  await app.coverAndChoose('Check for Updates…')
  await panel.page.getByRole('button', { name: 'Check Again' }).click()
  // Read from the page of the first panel, which shows that the new result replaced the old one in
  // the same window.
  await panel.page.getByText(`Installed version: ${version}`).waitFor()

  app.storage.publish('999.0.0')
  await panel.answer('Check Again')
  const confirmation = await app.dialog('Update Available')
  await confirmation.page.getByText('999.0.0 is available').waitFor()
  await app.coverAndChoose('Calvex Agent 999.0.0 Available')
  // A download that hangs keeps the progress window open and the tray at 'Downloading…' long
  // enough to be covered and chosen again.
  app.storage.fail('hang', { path: '/releases/desktop/999.0.0' })
  await confirmation.answer('Update')
  await app.coverAndChoose('Downloading Calvex Agent 999.0.0…')
})

test('where nothing can be downloaded, an update costs one request and shows one panel', async (context) => {
  const app = await start(context, 'linux')
  app.storage.publish('999.0.0')
  // The start and the explicit check come right after each other, and the count at the end allows
  // them one request together.
  await app.main('startUpdates(); globalThis.flow = lifecycle.checkNow()')
  const panel = await app.dialog('Update Available')
  await panel.page.getByText('999.0.0 is available').waitFor()
  await panel.answer('OK')
  await app.flowEnded()
  expect([app.storage.requests.length, await app.openDialogs()]).toEqual([1, []])
})

test('a check survives a Chinese file name in the headers, and follows no redirect', async (context) => {
  const app = await start(context, 'win32')
  const body = JSON.stringify({ version: '999.0.0' })
  // Turns the UTF-8 bytes of the name into one character each, as a header can carry them: '版'
  // becomes three.
  const name = Buffer.from('版本.json').toString('latin1')
  app.storage.fail({ status: 302, headers: { location: '?mirror' } }, { times: 1 })
  await app.main('startUpdates()')
  await app.choose('Check for Updates…')
  const panel = await app.dialog('Unable to Check')
  // A followed redirect would have added a second request.
  expect(app.storage.requests).toHaveLength(1)

  app.storage.fail({ body, headers: { 'content-disposition': `attachment; filename="${name}"` } })
  await panel.answer('Check Again')
  await (await app.dialog('Update Available')).page.getByText('999.0.0 is available').waitFor()
})
