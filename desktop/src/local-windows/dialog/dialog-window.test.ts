/*
 * Drives real dialogs in a native shell, from both sides. `main` runs source text where the
 * windows are created, while `page` and `shell` act on the page and its window. A dialog's answer
 * arrives only after later steps, so its promise or panel is parked on `globalThis` and read back
 * by a later `main` call.
 */
import { expect, test, vi } from 'vitest'
import { expectSoundDragAreas } from '../../../testing/drag-areas.ts'
import { startNativeShell } from '../../../testing/native-shell.ts'

vi.setConfig({ expect: { poll: { timeout: 30_000 } } })

test('a dialog ignores forged answers, fits its content and answers Escape and closing with Cancel', async (context) => {
  const { shell, main, dialog } = await startNativeShell(context)
  // The detail is far too long for an address, so the page appears only if it was shortened.
  // Cancel is 1 and not the last button, so an answer of 1 cannot come from the fallback, which
  // would be 2.
  const open = `globalThis.asked = new DesktopDialogWindow({ title: 'T', message: '<b>M</b>', detail: '错'.repeat(100_000),
    presentation: 'diagnostic', buttons: ['Go', 'Stop', 'Other'], cancelId: 1 }).run()`
  await main(open)
  const { window, page, press } = await dialog()
  await expectSoundDragAreas(page)
  // Index 3 is one past the three buttons, and the other address has a valid id under the wrong
  // scheme and host. Neither may answer the dialog or replace its page.
  for (const address of ['tovu-desktop-dialog://response?id=3', 'http://127.0.0.1:9/?id=0']) {
    await shell.eval(window, `location.href = '${address}'`)
  }
  // The tags come back as text, so the message was not parsed as markup, and the dialog's page is
  // still the one shown.
  expect(await shell.eval(window, 'document.querySelector("h1").textContent')).toBe('<b>M</b>')
  const content = await page.evaluate(() => document.documentElement.offsetHeight)
  await expect
    .poll(async () => (await shell.state()).windows[0]?.bounds)
    .toMatchObject({ width: 680, height: content + 32 })
  await press('Escape')
  expect(await main('return asked')).toEqual({ response: 1 })

  await main(open)
  await shell.close((await dialog()).window)
  expect(await main('return asked')).toEqual({ response: 1 })
})

test('a modal dialog is cancelled when its page dies, and blocks its parent no longer', async (context) => {
  const { shell, main, dialog } = await startNativeShell(context)
  // No `cancelId` is given, so the last button, index 1, is the expected answer. The one window
  // left afterwards is the parent.
  await main(`globalThis.asked = new DesktopDialogWindow({ title: 'T', message: 'M', buttons: ['Go', 'Stop'] },
    new BrowserWindow({ show: false })).run()`)
  await shell.crash((await dialog()).window)
  expect(await main('return [await asked, BrowserWindow.getAllWindows().length]')).toEqual([
    { response: 1 },
    1,
  ])
})

test('a kept-open panel is repainted in place and loses no answer', async (context) => {
  const { shell, main, dialog } = await startNativeShell(context)
  await main(`globalThis.panel = new DesktopDialogWindow({ title: 'T', heading: 'Heading', message: 'First', detail: 'Detail',
    buttons: ['OK', 'Again'], cancelId: 0, keepOpen: true, fixedHeight: 320 })
    await panel.show()`)
  const { window, page } = await dialog()
  // Nobody is waiting for an answer yet, so this one may have to be kept until `nextResponse`
  // asks.
  await shell.eval(window, 'document.querySelectorAll("button")[1].click()')
  expect(await main('return panel.nextResponse()')).toBe(1)

  await main(`panel.updateState({ message: 'Second', detail: null, buttons: [] })`)
  await expect.poll(() => page.locator('main').textContent()).toBe('HeadingSecond')
  // The repaint removed the buttons, so index 1 no longer names one. The next answer is the 0 from
  // closing, which is the cancel button the panel opened with.
  await shell.eval(window, 'location.href = "tovu-desktop-dialog://response?id=1"')
  await shell.close(window)
  expect(await main('return panel.nextResponse()')).toBe(0)
})

test('the progress panel shows the download', async (context) => {
  const { main, dialog } = await startNativeShell(context)
  await main(`globalThis.panel = new DesktopDialogWindow({ title: 'T', message: 'M', buttons: [], presentation: 'update-progress', fixedHeight: 240 })
    await panel.show()
    panel.reportProgress({ message: 'Downloading', received: -1, total: 0 })`)
  const { page } = await dialog()
  const shown = async () => [
    await page.locator('main').textContent(),
    await page.getByRole('progressbar').getAttribute('aria-valuenow'),
  ]
  await expect.poll(shown).toEqual([expect.stringMatching(/^Downloading\D*0\.0 MB$/), null])
  await main(`panel.reportProgress({ message: 'Downloading', received: 3.5 * 2 ** 20, total: 10 * 2 ** 20 })`)
  // 3.5 of 10 units of 2 ** 20 bytes make 35%. The earlier report had a total of 0, so it showed
  // no percentage and left the bar without a value.
  await expect.poll(shown).toEqual([expect.stringContaining('35% · 3.5 MB / 10.0 MB'), '35'])
})

test('a local window never gets a shared or persistent partition', async (context) => {
  const { shell, main } = await startNativeShell(context)
  for (const partition of ['', 'persist:tovu-a', 'other']) {
    await expect(main(`createDesktopLocalWindow({ partition: '${partition}' })`)).rejects.toThrow(
      'dedicated in-memory',
    )
  }
  // The refusal has to come before a window is created, or one would be left over here.
  expect((await shell.state()).windows).toEqual([])
})
