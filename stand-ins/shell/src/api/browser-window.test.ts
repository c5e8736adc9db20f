/*
 * Drives windows of a fixture application from two sides and checks that they agree. Functions
 * given to main work with the application's own BrowserWindow, while app.shell evaluates scripts
 * in the page, presses keys, closes windows and reports their state. Effects that arrive later are
 * polled for instead of being read once.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, onTestFinished, type TestContext, test } from 'vitest'
import { requireProgram } from '../../../../desktop/testing/programs.ts'
import { type FixtureApp, openWindow, PATIENTLY, startFixture, startSite } from '../../testing/fixture-app.ts'

/**
 * Refuses one close only and hides the window instead; the next close destroys it.
 */
function hideOnClose({ main }: FixtureApp) {
  return main(({ BrowserWindow }) => {
    const window = BrowserWindow.fromId(1)
    window?.once('close', (event) => {
      event.preventDefault()
      window.hide()
    })
  })
}

async function startDisplay(context: TestContext): Promise<string> {
  const server = spawn(requireProgram('Xvfb', context), ['-displayfd', '1', '-screen', '0', '1920x1080x24'])
  onTestFinished(() => void server.kill())
  // Xvfb picks a free display and writes its number to the given descriptor once it is ready, so
  // this wait covers both. Output of "7" and a line break becomes ":7".
  return `:${Number(String((await once(server.stdout, 'data'))[0]))}`
}

test('keeps its page when a close is refused, and is unusable once closed', async (context) => {
  const app = await startFixture(context)
  await openWindow(app)
  await hideOnClose(app)
  // A variable lives only as long as its document, so finding it later shows that the page was not
  // reloaded.
  await app.shell.eval(1, 'window.draft = "kept"')

  await app.shell.close(1)
  expect((await app.shell.state()).windows).toMatchObject([
    { title: 'Fixture page', visible: false, focused: false },
  ])
  expect(await app.shell.eval(1, 'draft')).toBe('kept')

  // The refusal is used up, so this close destroys the window at once and the next call on it
  // throws.
  const useAfterClose = app.main(({ BrowserWindow }) => {
    const window = BrowserWindow.fromId(1)
    window?.close()
    window?.isVisible()
  })
  await expect(useAfterClose).rejects.toThrow('Object has been destroyed')
  await expect.poll(app.lines, PATIENTLY).toEqual(['ready', 'did-finish-load', 'closed', 'window-all-closed'])
})

test('passes keys, editing commands, zoom and the theme on to its page', async (context) => {
  const app = await startFixture(context)
  await openWindow(app, undefined, { width: 1200, height: 600 })
  await app.main(({ BrowserWindow, nativeTheme }) => {
    nativeTheme.themeSource = 'dark'
    const contents = BrowserWindow.fromId(1)?.webContents
    contents?.on('before-input-event', (event, { type, key }) => {
      // Both the press and the release of + are withheld from the page, but only the press zooms,
      // so the level rises by one.
      if (key !== '+') return
      event.preventDefault()
      if (type === 'keyDown') contents.setZoomLevel(contents.getZoomLevel() + 1)
    })
  })
  await (await app.shell.page(1)).getByRole('textbox').click()
  for (const key of ['a', '+', 'b']) await app.shell.key(1, { key })
  await app.main(({ BrowserWindow }) => BrowserWindow.fromId(1)?.webContents.selectAll())

  const script = '[String(getSelection()), innerWidth, matchMedia("(prefers-color-scheme: dark)").matches]'
  // One zoom level is a factor of 1.2, so a window 1200 wide leaves the page 1200 / 1.2 = 1000.
  // The text lacks the + that was withheld.
  await expect.poll(() => app.shell.eval(1, script), PATIENTLY).toEqual(['ab', 1000, true])
  // A PNG has its width at byte 16, after 8 bytes of signature, 4 of length and 4 of chunk type.
  // Zoom does not change the picture's size.
  expect((await app.shell.screenshot(1)).readUInt32BE(16)).toBe(1200)
})

test('on a display, regains the page of a window that the user closed, with its session cookie', async (context) => {
  const app = await startFixture(context, { env: { DISPLAY: await startDisplay(context) } })
  const site = await startSite((_request, response) => {
    // Only the first answer sets the cookie, so finding it after the page returns shows that it
    // was kept, not sent again.
    if (site.requests.length === 1) response.setHeader('set-cookie', 'visit=first')
  })
  await openWindow(app, `${site.origin}/?state=kept`, { width: 900, height: 500 })
  await hideOnClose(app)
  expect(await app.shell.eval(1, 'navigator.userAgent')).not.toContain('Headless')
  await expect.poll(() => app.shell.eval(1, '[innerWidth, innerHeight]'), PATIENTLY).toEqual([900, 500])

  // Closes the page itself, as a user would, which reaches the window as a close that its listener
  // turns into hiding.
  await (await app.shell.page(1)).close()
  await app.shell.until(({ windows }) => windows[0]?.visible === false)
  await app.main(({ BrowserWindow }) => BrowserWindow.fromId(1)?.show())
  await app.shell.window(site.origin)
  expect(await app.shell.eval(1, '[location.search, document.cookie]')).toEqual([
    '?state=kept',
    'visit=first',
  ])

  await openWindow(app, undefined, { width: 480, height: 200, webPreferences: { partition: 'dialog' } })
  await expect.poll(() => app.shell.eval(2, '[innerWidth, innerHeight]'), PATIENTLY).toEqual([480, 200])
})
