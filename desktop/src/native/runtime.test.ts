/*
 * Exercises the native runtime from outside, in a shell started afresh for each test. `main` runs
 * source text where `runtime`, `electron` and `BrowserWindow` are in scope, `shell` reads and
 * operates windows, tray and menu, and `dialog` gives the dialog that is open. The text cannot see
 * the test's variables, so values are interpolated, and what a later call needs is kept on
 * `globalThis`. Work that ends only after a dialog or a crash is stored as a promise and awaited
 * in a later call, since awaiting it at once would block the step that ends it.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { MenuEntry } from 'stand-in-shell/client'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import { recordingServer, startNativeShell } from '../../testing/native-shell.ts'

// Page loads, requests and clicks take effect some time after the call that causes them, so the
// polls need a generous limit.
vi.setConfig({ expect: { poll: { timeout: 30_000 } } })

const labels = (entries: MenuEntry[] = []) => entries.map(({ label }) => label)

test('the access header reaches the Host and no other origin, and the page stays on the Host', async (context) => {
  const { shell, host, main } = await startNativeShell(context)
  // The foreign page asks the Host for a picture, which yields a request to the Host that did not
  // come from the Host's own page.
  const other = await recordingServer((_request, response) =>
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end(`<img src="${host.origin}/from-foreign-frame">`),
  )
  await main('await mount()')
  const window = await shell.window('marker=1')
  // Each statement takes another way out of the page: a frame, a socket, a fetch with a forged
  // header, a redirect that starts on the Host and ends elsewhere, and new windows. The Host must
  // still see `secret` for `/api`, not the forged value.
  await shell.eval(
    window,
    `document.body.insertAdjacentHTML('beforeend', '<iframe src="${other.origin}/frame"></iframe>')
    new WebSocket(location.origin.replace('http', 'ws') + '/socket')
    fetch('/api', { headers: { 'X-Tovu-Desktop-Renderer': 'forged' } })
    fetch('/?redirect=${other.origin}/redirected', { mode: 'no-cors' })
    for (const url of ['https://example.com/a', 'data:text/html,x', 'mailto:me@example.com']) open(url)`,
  )
  await expect
    .poll(() => host.accessHeaders)
    .toMatchObject({
      '/?token=launch': 'secret',
      '/': 'secret',
      '/?marker=1': 'secret',
      '/api': 'secret',
      '/socket': 'secret',
      '/from-foreign-frame': null,
    })
  await expect.poll(() => other.accessHeaders).toEqual({ '/frame': null, '/redirected': null })
  // The `data:` address is missing here because only the web and mail addresses may reach the
  // system.
  await expect
    .poll(async () => (await shell.state()).opened)
    .toEqual(['https://example.com/a', 'mailto:me@example.com'])

  // Listeners run in the order they were added. These come after the mount, so they can read
  // whether an earlier one has prevented the navigation.
  await main(`globalThis.refused = []
    for (const name of ['will-navigate', 'will-redirect'])
      BrowserWindow.getAllWindows()[0].webContents.on(name, (event) => event.defaultPrevented && refused.push(name))`)
  await shell.eval(window, `location.href = '${other.origin}/away'`)
  await expect.poll(() => main('return refused')).toEqual(['will-navigate'])
  // The address itself is on the Host, so `will-navigate` lets it pass, and only the redirect that
  // follows can be refused.
  await shell.eval(window, `location.href = '/?redirect=${other.origin}/away'`)
  await expect.poll(() => main('return refused')).toEqual(['will-navigate', 'will-redirect'])
  // A refusal has to come before the request: the other server never saw `/away`.
  expect(other.accessHeaders).not.toHaveProperty('/away')
  expect(await shell.eval(window, 'Object.keys(__TOVU_DESKTOP_FILE_PATH__)')).toEqual(['getPathForFile'])
})

test('the window hides on close and returns, counts attention, zooms and reopens where it was', async (context) => {
  const { shell, main } = await startNativeShell(context)
  await main('await mount()')
  const window = await shell.window('marker=1')
  expect(window).toMatchObject({ visible: true, title: '' })

  // Five keys up and one down are expected to end at level 3, not at 5 - 1 = 4, so a change in how
  // the presses add up shows here. The plain `0` that follows has no Control and must leave the
  // level alone.
  for (const key of '=====-') await shell.key(window, { key, control: true })
  await shell.key(window, { key: '0' })
  // Sent while the window is in view, so it adds neither to the badge nor to the notifications
  // expected below.
  await main('runtime.notifyAttention({ title: "unseen", body: "" })')
  // Set before the window is hidden and released; the second mount must bring back these bounds.
  await main('BrowserWindow.getAllWindows()[0].setBounds({ x: 30, y: 40, width: 1000, height: 700 })')
  await shell.close(window)
  await main('for (const title of "ab") runtime.notifyAttention({ title, body: "" })')
  expect(await shell.state()).toMatchObject({
    windows: [{ visible: false, zoomLevel: 3 }],
    badge: 2,
    notifications: [{ title: 'a' }, { title: 'b' }],
  })

  // The badge stands at 2 before the first way back, which must clear it. Closing at the end of
  // each round hides the window again for the next way.
  for (const comeBack of [() => shell.clickNotification(), () => shell.tray(), () => shell.activate()]) {
    await comeBack()
    expect(await shell.state()).toMatchObject({ windows: [{ visible: true }], badge: 0 })
    await shell.close(window)
  }

  await main('await release()')
  expect(await shell.state()).toMatchObject({ windows: [], tray: [] })
  await main('await mount()')
  const reopened = await shell.window('marker=1')
  expect(reopened.bounds).toEqual({ x: 30, y: 40, width: 1000, height: 700 })
  // Once quitting is prepared, the restart request settles without a dialog to answer, and closing
  // the window destroys it instead of hiding it.
  await main('runtime.prepareToQuit(); await runtime.requestRestart()')
  await shell.close(reopened)
  await shell.until(({ windows }) => windows.length === 0)
})

test('the tray follows the language, and Quit works even after the Host has gone', async (context) => {
  const { shell, main } = await startNativeShell(context, { LANG: 'zh_CN.UTF-8' })
  // Registered before the mount, so the tray has to pick it up when it is built. The entry has a
  // submenu, so its own `invoke` must not run: `never` is absent from the calls at the end.
  // `hostAlive` lets the test cut the Host off later.
  await main(`globalThis.hostAlive = true
    runtime.registerTrayItem({ group: 'profiles', order: 1, label: () => 'Profile', invoke: () => calls.push('never'),
      submenu: () => [{ type: 'radio', label: () => 'R&D', checked: () => true, invoke: () => calls.push('work') }] })
    await mount({ async requestQuit(code) { if (!hostAlive) throw new Error('channel closed'); calls.push('host quit ' + code) } })`)
  const { tray, menu } = await shell.state()
  expect(tray).toMatchObject([
    { label: '打开 Calvex智能体' },
    { submenu: [{ label: 'R&D', checked: true }] },
    { label: '退出' },
  ])
  expect(labels(menu)).not.toContain('Calvex智能体')

  // The tray already exists, so the clicks on `Quit` below work only if its labels are read again
  // after the change.
  await main('runtime.setLocalePreference("en")')
  await shell.tray('Profile', 'R&D')
  await shell.tray('Quit')
  // From here `requestQuit` throws, and the second Quit has to fall back to the launcher: `host
  // quit 0` is followed by `launcher quit 0`.
  await main('hostAlive = false')
  await shell.tray('Quit')
  await expect.poll(() => main('return calls')).toEqual(['work', 'host quit 0', 'launcher quit 0'])
})

test('restart requests share one modal confirmation, whose default is Cancel', async (context) => {
  const { shell, main, dialog } = await startNativeShell(context)
  await main('await mount(); globalThis.asked = runtime.requestRestart()')
  const first = await dialog()
  const { id } = await shell.window('marker=1')
  expect(first.window).toMatchObject({ title: 'Restart Calvex智能体', parent: id })
  // Takes the focus away from the dialog, so that the second request has something to restore. It
  // must bring the open dialog forward and not add another.
  await shell.focus()
  await main('runtime.requestRestart()')
  expect((await shell.window('desktop-dialog')).focused).toBe(true)
  // Enter takes the default button. No restart from this round appears in `calls` at the end,
  // which shows that the default cancels.
  await first.press('Enter')

  // Three different requests at once share one dialog, and the first decides its kind: a single
  // answer settles all three and leaves one restart, into safe mode. The language changes
  // beforehand, so the dialog must also open in Chinese.
  await main(`await asked; runtime.setLocalePreference('zh')
    asked = Promise.all([runtime.requestSafeModeRestart(), runtime.requestRestart(), runtime.requestRecoveryRestart()])`)
  await (await dialog()).answer('重启到安全模式')
  expect(await main('await asked; return calls')).toEqual(['restart safe-mode'])
})

test('exports diagnostics once for concurrent requests, and shows why the terminal cannot open', async (context) => {
  const { shell, main, dialog } = await startNativeShell(context)
  // Both requests are made before the dialog is answered, so one answer has to settle the two of
  // them.
  await main('globalThis.asked = Promise.all([runtime.exportDiagnostics(), runtime.exportDiagnostics()])')
  await (await dialog()).answer('Export')
  await main('await asked; runtime.openTerminal()')
  const { opened } = await shell.state()
  // The list has one entry for two requests, and the archive must exist on disk by the time it is
  // opened.
  expect(opened.map((path) => path.endsWith('.zip') && existsSync(path))).toEqual([true])
  expect(await (await dialog()).page.locator('#detail').textContent()).toBe(
    'tovu-plugin-desktop: terminal profile is not configured',
  )
})

test('a failed mount leaves nothing behind and fails the health gate with its cause', async (context) => {
  const { shell, host, main } = await startNativeShell(context, { STAND_IN_PLATFORM: 'darwin' })
  // Each change is source text spread over the mount options, so that one loop covers a failure of
  // authentication and one of the tray icon. Both rounds share one shell, so the second also
  // starts from whatever the first left.
  const failures = [
    [`{ authenticationUrl: '${host.origin}/?token=stale' }`, 'browser authentication failed with HTTP 401'],
    [`{ trayIcons: { templatePath: '/missing.png' } }`, 'failed to load tray icon /missing.png'],
  ]
  for (const [change, message] of failures) {
    // A promise that fulfilled would add `undefined` to the set. One message in the result
    // therefore means that the verdict, the mount, the scheduled mount and the release all failed
    // with the same cause. The theme must be back at `system` although the mount asked for `dark`.
    const outcomes =
      await main(`const verdict = runtime.beginRendererBootMonitoring({ commitHealthy: async () => {} })
      const mounted = mount({ mode: 'advanced', readThemeSource: () => 'dark', ...${change} })
      const settled = await Promise.allSettled([verdict, mounted, runtime.mountScheduled(), release()])
      runtime.cancelRendererBootForSwitch()
      return [...new Set(settled.map(({ reason }) => reason?.message)), electron.nativeTheme.themeSource]`)
    expect(outcomes).toEqual([`tovu-plugin-desktop: ${message}`, 'system'])
    expect(await shell.state()).toMatchObject({ windows: [], tray: [] })
  }
})

test('a page that crashes before its report fails the start', async (context) => {
  const { shell, main } = await startNativeShell(context)
  await main(
    'globalThis.verdict = runtime.beginRendererBootMonitoring({ commitHealthy: async () => {} }, 100_000); await mount()',
  )
  await shell.crash(await shell.window('marker=1'))
  // Only the start of the message is compared, because the reason in the brackets comes from the
  // platform.
  expect(await main('return verdict')).toMatchObject({
    failureReason: 'renderer-failed',
    report: { error: expect.stringContaining('renderer process gone (reason: ') },
  })
})

test('a page that sets out for another origin while it loads is mounted all the same', async (context) => {
  const { shell, main } = await startNativeShell(context)
  // Accepts requests and never answers, so whatever is loaded from it stays pending.
  const silent = await recordingServer(() => {})
  const eager = await recordingServer((_request, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(
      // The picture keeps the load unfinished.
      `<img src="${silent.origin}"><script type="module">location.assign('${silent.origin}')</script>`,
    ),
  )
  // Neither the picture nor the new address ever arrives, so this await returns only if the mount
  // waits for neither. The window still shows the first page.
  await main(`await mount({ url: '${eager.origin}/' })`)
  expect(await shell.state()).toMatchObject({ windows: [{ url: `${eager.origin}/` }], tray: [{}, {}] })
})

test('a page that never arrives does not hold up the release after a failed verdict', async (context) => {
  const { shell, main } = await startNativeShell(context)
  // Hands the open response to the test, which then decides when the page arrives.
  const page = Promise.withResolvers<ServerResponse>()
  const slow = await recordingServer((_request, response) => page.resolve(response))
  // The resident window outlives the release, so nothing ends its load.
  await main(`runtime.adoptResidentMainWindow(new BrowserWindow({ show: false }))
    globalThis.mounted = mount({ url: '${slow.origin}/' }).catch(({ message }) => message)`)
  // Once the request is here, the load is known to be under way, and the verdict below falls in
  // the middle of it.
  const response = await page.promise
  // The page has not been answered yet, so this call would hang if the release waited for the
  // load.
  await main(`const verdict = runtime.beginRendererBootMonitoring({ commitHealthy: async () => {} })
    runtime.reportRendererBoot({ status: 'failed', plugins: [] })
    await verdict; await release()`)

  response.writeHead(200, { 'content-type': 'text/html' }).end('Too late')
  expect(await main('return mounted')).toContain('released while mounting')
  // The page did arrive in the end, but a mount that was released meanwhile must not build a tray.
  expect((await shell.state()).tray).toEqual([])
})

test('on Linux, where the platform never answers, opening a path still succeeds or fails', async (context) => {
  const { shell, main } = await startNativeShell(context)
  const folder = temporaryFolder()
  const open = (path: string) => main(`return runtime.openPath(${JSON.stringify(path)})`)
  expect(await open(folder)).toBe('')
  expect(await open(join(folder, 'missing'))).toContain('ENOENT')
  // The missing path was refused before it reached the system, so only the folder is recorded.
  expect((await shell.state()).opened).toEqual([folder])
})

test('on macOS the resident window is borrowed and given back, and the menu bar works', async (context) => {
  const { shell, main, dialog } = await startNativeShell(context, {
    STAND_IN_PLATFORM: 'darwin',
    LANG: 'zh_CN.UTF-8',
  })
  const userData = String(await main('return electron.app.getPath("userData")'))
  // Counts the events that have listeners on the window, its contents and the app before the
  // runtime touches them. The same counts after the release show that nothing was left attached to
  // what it only borrowed.
  const verdict = await main(`globalThis.resident = new BrowserWindow({ show: false })
    globalThis.listeners = () => [resident, resident.webContents, electron.app].map((each) => each.eventNames().length)
    globalThis.before = listeners()
    runtime.adoptResidentMainWindow(resident)
    runtime.configureProfileDirectory(${JSON.stringify(join(userData, 'profile'))})
    runtime.registerTrayItem({ group: 'tools', order: 1, label: () => 'Tool', invoke: () => calls.push('tool') })
    const verdict = runtime.beginRendererBootMonitoring({ commitHealthy: async () => calls.push('commit') })
    await mount({ mode: 'advanced' })
    runtime.reportRendererBoot({ status: 'healthy' })
    return verdict`)
  expect(verdict).toEqual({ report: { status: 'healthy' } })
  const { menu, windows } = await shell.state()
  // A single window in the list means that the page was mounted in the resident one and no second
  // window was made.
  expect(windows).toMatchObject([{ url: expect.stringContaining('marker=1'), visible: true }])
  expect(labels(menu)).toEqual(['Calvex智能体', '文件', '编辑', '显示', '窗口', '帮助'])

  await shell.menu('Calvex智能体', 'Tool')
  await shell.menu('帮助', '目录查看', '用户目录')
  await shell.menu('帮助', '日志查看', '打开日志文件夹')
  // The two folders are opened by separate menu clicks, so they are sorted instead of relying on
  // their order.
  await expect
    .poll(async () => (await shell.state()).opened.sort())
    .toEqual([join(userData, 'logs'), join(userData, 'profile')])

  // The Swedish locale writes a date as year-month-day in local time, which gives the name of the
  // current day's log.
  const log = join(userData, 'logs', `tovu-${new Date().toLocaleDateString('sv')}.log`)
  writeFileSync(log, 'line')
  await shell.menu('帮助', '日志查看', '清除当天日志')
  await (await dialog()).answer('清除日志')
  await expect.poll(() => readFileSync(log, 'utf8')).toBe('')
  await main('runtime.runMenuAction("about")')
  await (await dialog()).answer('确定')

  // Closing only hides the resident window, so the request has to show it again before its dialog
  // can be seen. The minimized window below is the same case, with the dialog already open.
  await main('resident.close(); runtime.requestRestart()')
  const sheet = await dialog()
  expect(await main('return resident.isVisible()')).toBe(true)
  await main('resident.minimize(); runtime.requestRestart()')
  expect(await main('return resident.isMinimized()')).toBe(false)
  await sheet.answer('取消')
  // `constructor` is a name that every plain object inherits, so a careless lookup of the action
  // would find something to run instead of refusing it.
  await expect(main('runtime.runMenuAction("constructor")')).rejects.toThrow(
    'unsupported application menu action "constructor"',
  )

  // The resident window outlives the release because the runtime did not create it. The cancelled
  // restart has left no trace in the calls.
  expect(await main('await release(); return [calls, resident.isDestroyed(), listeners()]')).toEqual([
    ['commit', 'tool'],
    false,
    await main('return before'),
  ])
})
