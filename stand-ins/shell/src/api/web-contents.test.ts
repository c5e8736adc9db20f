/*
 * Drives a fixture application from end to end. Functions given to app.main work on the
 * application's own Electron objects and get values of the test as an argument, app.shell inspects
 * and steers its windows, and startSite serves pages and records the requests for them. Each test
 * starts an application of its own, so window id 1 and the printed lines begin afresh. Effects
 * that arrive on their own time, such as printed events, are polled for before anything that
 * depends on them is checked.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { FIXTURE, openWindow, PATIENTLY, startFixture, startSite } from '../../testing/fixture-app.ts'

test('loads pages, runs scripts in them and reports failures with their codes', async (context) => {
  // Dropping the socket without a response yields the empty-response failure. Any other address
  // gets a page whose iframe asks for '/cut', so one load can succeed in the main frame and fail
  // in a subframe.
  const site = await startSite((request, response) => {
    if (request.url === '/cut') request.socket.destroy()
    else response.end('<iframe src="/cut"></iframe>')
  })
  const app = await startFixture(context)
  await openWindow(app)
  const run = (script: string) =>
    app.main(
      ({ BrowserWindow }, script) => BrowserWindow.fromId(1)?.webContents.executeJavaScript(script, true),
      script,
    )
  // Gives undefined for a load that succeeds and the errno for one that fails, so both outcomes
  // can be compared as plain values.
  const load = (url: string) =>
    app.main(
      ({ BrowserWindow }, url) =>
        BrowserWindow.fromId(1)
          ?.loadURL(url)
          .catch((error) => error.errno),
      url,
    )

  // The script's promise is awaited before its value comes back, and the second element is true
  // because run passes the user gesture flag.
  expect(await run('Promise.resolve([state, navigator.userActivation.isActive])')).toEqual(['a b&c', true])
  await expect(run('throw new RangeError("no")')).rejects.toThrow('RangeError: no')
  expect(await load('file:///absent.html')).toBe(-6)
  expect(await load(`${site.origin}/cut`)).toBe(-324)
  expect(await load('no address')).toBe(-300)
  // The iframe fails here, yet the load resolves: only a failure of the main frame rejects
  // loadURL.
  expect(await load(site.origin)).toBeUndefined()

  // The marker lives on the window of the current document, so its absence after the reload proves
  // that the document was replaced.
  await run('window.stale = true')
  await app.main(({ BrowserWindow }) => BrowserWindow.fromId(1)?.webContents.reloadIgnoringCache())
  expect(await run('"stale" in window')).toBe(false)
  // The iframe's '/cut' follows the page's own request, and '/' was also fetched by the earlier
  // load. Searching for the last '/' finds the one that the reload made.
  expect(site.requests.findLast(({ url }) => url === '/')?.headers['cache-control']).toBe('no-cache')
  // The final flag tells main frame from subframe. Both the load of the site and its reload print
  // a subframe failure and still finish.
  await expect
    .poll(app.lines, PATIENTLY)
    .toEqual([
      'ready',
      'did-finish-load',
      'did-fail-load -6 ERR_FILE_NOT_FOUND true',
      'did-fail-load -324 ERR_EMPTY_RESPONSE true',
      'did-fail-load -300 ERR_INVALID_URL true',
      'did-fail-load -324 ERR_EMPTY_RESPONSE false',
      'did-finish-load',
      'did-fail-load -324 ERR_EMPTY_RESPONSE false',
      'did-finish-load',
    ])
})

test('lets the application refuse navigations, redirects and new windows', async (context) => {
  const site = await startSite((request, response) => {
    if (request.url === '/bounce') response.writeHead(302, { location: '/refused-redirect' }).end()
  })
  const app = await startFixture(context)
  await openWindow(app, site.origin)
  await app.main(({ BrowserWindow }) => {
    // Refuses by address alone and prints either way. '/bounce' passes will-navigate, since its
    // own address is harmless, and is stopped only when the redirect names '/refused-redirect'.
    const guard = (name: string) => (event: Electron.Event<{ url: string }>) => {
      if (event.url.includes('refused')) event.preventDefault()
      console.log(name, event.url)
    }
    const contents = BrowserWindow.fromId(1)?.webContents
    contents?.on('will-navigate', guard('navigate')).on('will-redirect', guard('redirect'))
    contents?.setWindowOpenHandler(({ url }) => {
      console.log('open', url)
      return { action: 'deny' }
    })
  })
  const link = (attributes: object) =>
    `Object.assign(document.createElement('a'), ${JSON.stringify(attributes)}).click()`

  // A refused navigation must leave the document as it was. If one replaced it, this variable
  // would be gone and the check at the end of each round would fail.
  await app.shell.eval(1, 'window.untouched = true')
  for (const [script, line] of [
    ['location = "private://refused?id=1"', 'navigate private://refused?id=1'],
    [link({ href: 'private://refused?id=2' }), 'navigate private://refused?id=2'],
    ['location = "/refused#here"', `navigate ${site.origin}/refused#here`],
    ['location = "file:///refused"; location = "/bounce"', `redirect ${site.origin}/refused-redirect`],
    ['open("/refused-popup")', `open ${site.origin}/refused-popup`],
    [link({ href: '/refused-tab', target: '_blank' }), `open ${site.origin}/refused-tab`],
  ] as const) {
    await app.shell.eval(1, script)
    // Waiting for the line shows that the application was asked. Without it, the next check could
    // pass before the navigation had even begun.
    await expect.poll(app.lines, PATIENTLY).toContain(line)
    expect(await app.shell.eval(1, 'untouched')).toBe(true)
  }

  // The counterpart to the refusals: with the same listeners in place, an address without
  // 'refused' must still load.
  await app.shell.eval(1, 'location = "/allowed"')
  await app.shell.window('/allowed')
  // '/bounce' is requested because a redirect is known only from its response. No refused address
  // reaches the site.
  expect(site.requests.map(({ url }) => url)).toEqual(['/', '/bounce', '/allowed'])
  expect(app.lines().filter((line) => line.startsWith('open'))).toHaveLength(2)
  // Denied popups must not leave a page behind in the browser context either.
  expect((await app.shell.page(1)).context().pages()).toHaveLength(1)
})

test('keeps a page that objects to being left, unless the application overrules it', async (context) => {
  const site = await startSite()
  const app = await startFixture(context)
  await openWindow(app, site.origin)
  await app.shell.page(1)
  // 'kept' identifies this document, and the handler objects whenever the document is about to be
  // left.
  await app.shell.eval(1, 'window.kept = true; onbeforeunload = (event) => event.preventDefault()')

  const outcomes = await app.main(async ({ BrowserWindow }, url) => {
    const contents = BrowserWindow.fromId(1)?.webContents
    const load = () => contents?.loadURL(url).catch((error) => error.errno)
    const kept = () => contents?.executeJavaScript('"kept" in window')
    const refused = [await load(), await kept()]
    // reload returns nothing that could tell of a refusal, so looking for the marker afterwards is
    // the only evidence.
    contents?.reload()
    refused.push(await kept())
    // Preventing this event means overruling the page's objection, so from here on the page can be
    // left.
    contents?.on('will-prevent-unload', (event) => event.preventDefault())
    await load()
    return [...refused, await kept()]
  }, `${site.origin}/next`)
  // In order: the load is rejected, the page survives it, the page survives the reload, and the
  // overruled load replaces it.
  expect(outcomes).toEqual([-3, true, true, false])
})

test('hands an unknown scheme to the system unless the session refuses', async (context) => {
  const site = await startSite()
  const app = await startFixture(context)
  await openWindow(app, site.origin)
  const opened = async () => (await app.shell.state()).opened
  // No permission handler is set yet, and the address goes to the system without a question.
  await app.shell.eval(1, 'location = "other://page"')
  await expect.poll(opened, PATIENTLY).toEqual(['other://page'])

  await app.main(({ session }) =>
    session.defaultSession.setPermissionRequestHandler((_page, permission, answer, details) => {
      console.log(permission, details.isMainFrame)
      // Answers true for one address only, so the two iframes below differ in nothing but the
      // permission.
      answer('externalURL' in details && details.externalURL === 'other://granted')
    }),
  )
  await app.shell.eval(
    1,
    `document.body.innerHTML = '<iframe src="other://refused"></iframe><iframe src="other://granted"></iframe>'`,
  )
  await expect
    .poll(() => app.lines().filter((line) => line === 'openExternal false'), PATIENTLY)
    .toHaveLength(2)
  expect(await opened()).toEqual(['other://page', 'other://granted'])
})

test('aborts a load inside the event of a navigation that is then prevented, where no other can begin', async (context) => {
  const site = await startSite()
  const app = await startFixture(context)
  await openWindow(app, site.origin)
  const outcomes = await app.main(async ({ BrowserWindow }, origin) => {
    const contents = BrowserWindow.fromId(1)?.webContents
    const load = (path: string) =>
      contents?.loadURL(origin + path).then(
        () => 'loaded',
        (error) => error.errno,
      )
    // The page answers once the load has begun, and no document arrives before that.
    const answered = new Promise((resolve) =>
      contents?.on('will-navigate', (event) => resolve(event.preventDefault())),
    )
    // Holds back each request until will-navigate has fired, so '/displaced' cannot finish first.
    // The promise stays resolved, and later requests proceed without a wait.
    contents?.session.webRequest.onBeforeSendHeaders((_details, proceed) => answered.then(() => proceed({})))
    // Leaving for '/displaced' fires beforeunload, whose timer then starts the page's own
    // navigation while that load is pending. It runs once, so the later loads do not set off
    // another.
    await contents?.executeJavaScript(
      `addEventListener('beforeunload', () => setTimeout(() => location.assign('private://answer')), { once: true })`,
    )
    // The first load is aborted by the page's navigation. Its rejection is handled while that
    // navigation's event is still under way, so '/too-soon' begins too early and fails with a
    // different number.
    const inside = [await load('/displaced'), await load('/too-soon')]
    // Promise callbacks alone would stay within the same turn. Waiting for setImmediate lets the
    // event finish, after which '/later' loads normally.
    await new Promise(setImmediate)
    return [...inside, await load('/later')]
  }, site.origin)
  expect(outcomes).toEqual([-3, -2, 'loaded'])
})

test('reports the private-scheme answer of a file page, and the size that it prefers', async (context) => {
  const app = await startFixture(context)
  await app.main(async ({ BrowserWindow }) => {
    const webPreferences = { partition: 'dialog', enablePreferredSizeMode: true }
    const window = new BrowserWindow({ show: false, width: 480, height: 300, webPreferences })
    window.once('ready-to-show', () => window.show())
    // Only the height follows the page; the width stays at 480.
    window.webContents.on('preferred-size-changed', (_event, { height }) =>
      window.setContentSize(480, height),
    )
    window.webContents.on('will-navigate', (event, url) => {
      event.preventDefault()
      console.log(url)
      // The window goes away inside the event of its own navigation, which the application must
      // survive to print 'window-all-closed'.
      window.destroy()
    })
    await window.loadFile('page.html')
  })
  // The window was created 300 high, so a height of 120 can only come from the size that the page
  // reported.
  await app.shell.until(({ windows }) => windows[0]?.visible && windows[0].bounds.height === 120)
  // Growing the content must be reported again, and the resized window must reach the page's own
  // viewport.
  await app.shell.eval(1, 'box.style.height = "200px"')
  await expect.poll(() => app.shell.eval(1, '[innerWidth, innerHeight]'), PATIENTLY).toEqual([480, 200])

  await app.shell.eval(1, 'location.assign("dialog://response?id=1")')
  await expect.poll(app.lines, PATIENTLY).toEqual(['ready', 'dialog://response?id=1', 'window-all-closed'])
})

test('bridges a view to the main process without exposing the bridge script', async (context) => {
  const app = await startFixture(context)
  await app.main(
    async ({ BrowserWindow, WebContentsView }, preload) => {
      // The view's page is in another partition than its host window, so it must work without
      // sharing a session with it.
      const view = new WebContentsView({ webPreferences: { preload, partition: 'chrome' } })
      const contents = view.webContents
      new BrowserWindow({ webPreferences: { partition: 'host' } }).contentView.addChildView(view)
      view.setBounds({ x: 0, y: 0, width: 700, height: 36 })
      contents.ipc.handle('command', (event, command) => {
        if (command === 'bad') throw new Error('refused')
        // Sent before the handler returns, so the page has the pushed value by the time its invoke
        // resolves.
        contents.send('state', command)
        return [event.sender === contents, event.senderFrame === contents.mainFrame, event.senderFrame?.url]
      })
      await contents.loadFile('page.html')
    },
    join(FIXTURE, 'preload.cjs'),
  )

  // Unsubscribing comes before the second command. The handler pushes a state for that one too, so
  // a single entry in 'pushed' shows that the listener was removed. 'leaks' collects names that
  // page scripts must not find on window.
  const script = `(async () => {
    const pushed = []
    const unsubscribe = bridge.subscribe((value) => pushed.push(value))
    const answer = await bridge.invoke({ first: [1] })
    unsubscribe()
    await bridge.invoke('second')
    const error = await bridge.invoke('bad').catch((error) => error instanceof Error && error.message)
    const leaks = ['secret', 'require', 'standInSend'].filter((name) => name in window)
    return { bridgeAtStart, doubled: bridge.double(21), answer, pushed, error, leaks, size: [innerWidth, innerHeight] }
  })()`
  // The error shows how a handler's exception travels: 'Error: refused' is put behind the prefix
  // that names the channel, and the page gets it as the message of a new Error.
  expect(await app.shell.eval({ window: 1, view: 0 }, script)).toEqual({
    bridgeAtStart: 'object',
    doubled: 42,
    answer: [true, true, (await app.shell.window('page.html')).url],
    pushed: [{ first: [1] }],
    error: "Error invoking remote method 'command': Error: refused",
    leaks: [],
    size: [700, 36],
  })
})

test('revives a page that crashed, hung, or lost its whole browser', async (context) => {
  const app = await startFixture(context)
  await openWindow(app)
  const count = (line: string) => app.lines().filter((printed) => printed === line).length
  const revived = async (times: number) => {
    // The load by openWindow counts as well, so after the first revival two finished loads are
    // expected, and after the third four.
    await expect.poll(() => count('did-finish-load'), PATIENTLY).toBe(times + 1)
    expect(await app.shell.eval(1, 'state')).toBe('a b&c')
  }
  const reload = () => app.main(({ BrowserWindow }) => BrowserWindow.fromId(1)?.reload())

  const processType = await app.main(({ app, BrowserWindow }) => {
    const own = BrowserWindow.fromId(1)?.webContents.getOSProcessId()
    return app.getAppMetrics().find(({ pid }) => pid === own)?.type
  })
  expect(processType).toBe('Tab')

  await app.shell.crash(1)
  expect((await app.shell.state()).windows[0]?.crashed).toBe(true)
  await reload()
  await revived(1)

  // The timer lets eval return before the endless loop blocks the page for good.
  await app.shell.eval(1, 'setTimeout(() => { for (;;); })')
  await app.main(({ BrowserWindow }) => {
    // The crash is not awaited, so the reload on the next line is requested while it may still be
    // in progress.
    BrowserWindow.fromId(1)?.webContents.forcefullyCrashRenderer()
    BrowserWindow.fromId(1)?.webContents.reloadIgnoringCache()
  })
  await revived(2)
  expect(await (await app.shell.page(1)).title()).toBe('Fixture page')

  await app.main(({ app }) => {
    for (const { pid, type } of app.getAppMetrics()) if (type === 'Unknown') process.kill(pid, 'SIGKILL')
  })
  // One line each for the crash from outside, the forced crash and the killed process. Waiting for
  // the third keeps the reload from running before the loss is noticed.
  await expect.poll(() => count('render-process-gone crashed'), PATIENTLY).toBe(3)
  await reload()
  await revived(3)
})

test('gives a page no click in a drag area, where the later rectangle wins', async (context) => {
  // The z-index puts both buttons above the strip on screen. What separates them is document
  // order: the strip follows 'before' and covers it with a drag area, while 'after' follows the
  // strip and cuts its own rectangle out again.
  const button = (name: string, left: number) =>
    `<button style="position: fixed; z-index: 1; top: 0; left: ${left}px; app-region: no-drag"
      onclick="clicked.push('${name}')">${name}</button>`
  const strip = '<div style="position: fixed; inset: 0 0 auto; height: 40px; app-region: drag"></div>'
  const site = await startSite((_request, response) =>
    response.end(`<script>clicked = []</script>${button('before', 0)}${strip}${button('after', 100)}`),
  )
  const app = await startFixture(context)
  await openWindow(app, site.origin)
  const page = await app.shell.page(1)
  for (const name of ['before', 'after']) await page.getByText(name).click()
  // A drag area swallows only the mouse. The key still activates the button, which proves that it
  // works and puts 'before' last in the list.
  await page.getByText('before').press('Enter')
  expect(await app.shell.eval(1, 'clicked')).toEqual(['after', 'before'])
})
