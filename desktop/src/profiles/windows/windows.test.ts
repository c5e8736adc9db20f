import { expect, type TestContext, test } from 'vitest'
import { expectSoundDragAreas } from '../../../testing/drag-areas.ts'
import { startNativeShell } from '../../../testing/native-shell.ts'
import { parseDesktopProfileSelectionAction, parseProfileCreateAction } from './addresses.ts'

test('ignores addresses that neither page would write', () => {
  const create = [
    'submit',
    'submit?name=a&name=b',
    'submit?name=a&x=1',
    'cancel?name=a',
    `submit?name=${'x'.repeat(1025)}`,
  ]
  // The last name has 128 characters but 256 bytes in UTF-8, one over the limit of 255, so a count
  // of characters would let it through.
  const select = [
    'switch?name=',
    'switch?name=../bad',
    'switch?name=a&token=b',
    'restart?name=a',
    `switch?name=${'é'.repeat(128)}`,
  ]
  // The filter keeps addresses that were accepted, so a failure names the culprits.
  expect(create.filter((rest) => parseProfileCreateAction(`tovu-profile-create://${rest}`))).toEqual([])
  expect(
    select.filter((rest) => parseDesktopProfileSelectionAction(`tovu-profile-selector://${rest}`)),
  ).toEqual([])
})

test('keeps one create window, bound to its request, open until a name is accepted', async (context) => {
  const { shell, main } = await startNativeShell(context)
  // The tag shows whose callbacks ran. The name `taken` stands for a refusal by the owner.
  const request = (tag: string) =>
    main(`runtime.openProfileCreateWindow({
      onCancel: () => calls.push('${tag} cancelled'),
      onSubmit(name) { calls.push('${tag} ' + name); if (name === 'taken') throw new Error('/private/path') },
    })`)
  const closed = () => shell.until(({ windows }) => windows.length === 0)

  await request('first')
  // Arrives while the first window is open, so it only brings that one forward; its tag must not
  // turn up in `calls`.
  await request('ignored')
  const first = await shell.page(await shell.window('profile-create.html'))
  // The click closes the window it is made in, so its acknowledgement may fail. `closed` is the
  // real check.
  await first
    .getByRole('button', { name: 'Cancel' })
    .click()
    .catch(() => {})
  await closed()

  await request('second')
  const page = await shell.page(await shell.window('profile-create.html'))
  const submit = async (name: string) => {
    await page.getByLabel('Profile name').fill(name)
    await page.keyboard.press('Enter')
  }
  // A blank name is answered by the page itself and leaves no entry in `calls`.
  await submit('  ')
  await page.getByText('Enter a Profile name.').waitFor()
  await expectSoundDragAreas(page)
  await submit('taken')
  await page.getByText('The Profile could not be created.').waitFor()
  // Works on the same page as the refused name, which shows that the window stayed open. The name
  // is recorded without its outer spaces.
  await submit(' my work ').catch(() => {})
  await closed()

  await request('third')
  // Closing the window without the button has to count as a cancel too.
  await shell.close(await shell.window('profile-create.html'))
  await closed()
  // The exact list also proves what did not happen: no second cancel for the first request, and
  // none for the accepted name.
  expect(await main('return calls')).toEqual([
    'first cancelled',
    'second taken',
    'second my work',
    'third cancelled',
  ])
})

async function openSelector(context: TestContext) {
  const native = await startNativeShell(context)
  // `selected` lives in the closure, so `openCreator` changes what `list` returns next. The set
  // keeps names unique and adds `fresh` once it is selected. A failed run is turned into text so
  // that `main` can return it.
  await native.main(`
    let selected = 'desktop'
    globalThis.profileActions = {
      token: 'token',
      list: () => [...new Set(['desktop', 'work', selected])].map((name) => ({ name, current: name === selected, selectable: true })),
      switchProfile() { throw new Error('refused') },
      openCreator: async () => { selected = 'fresh' },
    }
    globalThis.result = new DesktopProfileSelectionWindow({ locale: 'zh', profileActions }).run().catch(String)`)
  const page = await native.shell.page(await native.shell.window('profile-selector.html'))
  /** The window may be gone before the browser has acknowledged the click. */
  const click = (name: string) =>
    page
      .getByRole('link', { name, exact: true })
      .click()
      .catch(() => {})
  // Waits for the result before counting the windows; zero shows that `run` destroyed its own.
  const ending = () => native.main('return [await result, BrowserWindow.getAllWindows().length]')
  return { ...native, page, click, ending }
}

test('stays usable after a refused switch, announces a created profile and restarts', async (context) => {
  const { main, page, click, ending } = await openSelector(context)
  await click('切换')
  await page.getByText('无法完成恢复操作').first().waitFor()
  await expectSoundDragAreas(page)
  expect(await main('return BrowserWindow.getAllWindows()[0].getTitle()')).toBe('切换 Profile')
  // The creator makes `fresh` current, and that change alone triggers the success notice.
  await click('新建 Profile')
  await page.getByText('已设为当前 Profile').first().waitFor()
  await page.getByRole('listitem').filter({ hasText: 'fresh' }).getByText('当前 Profile').waitFor()
  await click('重启 Calvex智能体')
  expect(await ending()).toEqual(['restart', 0])
})

test('carries an action out although a second click displaces its redraw', async (context) => {
  const { shell, main, page } = await openSelector(context)
  // The second click comes once the redraw has begun, and no document arrives before it.
  await main(`const { webContents } = BrowserWindow.getAllWindows()[0]
    let clicks = 0
    const clickedTwice = new Promise((resolve) => webContents.on('will-navigate', () => ++clicks === 2 && resolve()))
    webContents.session.webRequest.onBeforeSendHeaders((_details, proceed) => clickedTwice.then(() => proceed({})))`)
  // The first click's navigation fires `beforeunload`, which schedules the second click. `once`
  // stops it from going on, and the timeout runs each click outside the current handler.
  await shell.eval(
    await shell.window('profile-selector.html'),
    `const click = () => setTimeout(() => document.querySelector('a[href*="//create"]').click())
    addEventListener('beforeunload', click, { once: true })
    click()`,
  )
  // The success text appears only if the creator ran after the displaced redraw.
  await page.getByText('已设为当前 Profile').first().waitFor()
})

test('ends the frameless selector when its page cannot be shown again', async (context) => {
  const { main, click, ending } = await openSelector(context)
  // `list` now fails during the redraw that precedes the switch, outside the part that turns
  // failures into notices, so the run itself must fail.
  await main("profileActions.list = () => { throw new Error('unreadable') }")
  await click('切换')
  expect(await ending()).toEqual(['Error: unreadable', 0])
})

test('goes back when the page of the frameless selector dies', async (context) => {
  const { shell, ending } = await openSelector(context)
  // No `closed` event is needed here: the loss of the renderer alone has to resolve the run as a
  // cancel.
  await shell.crash(await shell.window('profile-selector.html'))
  expect(await ending()).toEqual(['cancel', 0])
})

test('keeps the way back on a selector page without a state', async (context) => {
  const { main, page, click, ending } = await openSelector(context)
  // The added `!` spoils the encoded state, so the page has to manage without it and still offer a
  // link that answers `cancel`.
  await main(`const [window] = BrowserWindow.getAllWindows()
    await window.loadURL(window.webContents.getURL().replace('state=', 'state=!'))`)
  await page.getByText('当前启动阶段无法切换 Profile。').waitFor()
  await click('返回')
  expect(await ending()).toEqual(['cancel', 0])
})
