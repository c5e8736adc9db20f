/*
 * Drives the desktop client in a real browser page against a mocked Host runtime. Each test starts
 * a page for one platform, loads it in a mode and then acts as a user would, while
 * `window.neighbour` lets it act as another plugin in the same page. Since the page settles in its
 * own time, most checks wait for a state instead of reading it once. The mocks show what reached
 * the Host.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { eventually, openDesktopSettings, signIn, startClientPage } from '../../testing/client-page.ts'
import { dragsWindowAt, expectSoundDragAreas } from '../../testing/drag-areas.ts'

/**
 * Gives undefined for an element without a box, so a missing element fails the comparison.
 */
const leftEdge = async (page: Page, selector: string) => (await page.locator(selector).boundingBox())?.x

/**
 * The browser resolves the tracks to pixels, in the order sidebar, main, rightbar. At rest they
 * add up to the window's width less the 72 pixels of the rail: 280 + 1088 + 0 = 1440 - 72.
 */
function columns(page: Page): Promise<string> {
  return page.locator('.tovuDesktopFrame').evaluate((frame) => getComputedStyle(frame).gridTemplateColumns)
}

/**
 * Leaves the button pressed, so the caller decides whether the gesture ends in a release or a
 * cancel.
 */
async function hold(page: Page, side: string, distance: number): Promise<void> {
  const handle = page.locator(`.tovuDesktopResizeHandle[data-side=${side}]`)
  await handle.hover()
  const { x = 0 } = (await handle.boundingBox()) ?? {}
  await page.mouse.down()
  // `hover` rests on the middle of the handle, 4 pixels from its left edge, so the pointer travels
  // exactly `distance`. The steps produce several moves within one gesture.
  await page.mouse.move(x + 4 + distance, 400, { steps: 3 })
}

test("on Linux, adds the rail and the account menu to the framework's own layout", async (context) => {
  const { host, page, load, errors } = await startClientPage(context)
  const item = (name: string) => page.getByTestId(`menuitem-user-${name}`)
  const avatar = page.getByTestId('button-user-avatar')
  await load()
  await eventually(() => host.runtime.reportRendererBoot).toHaveBeenCalled()
  // The framework's root starts where the rail ends, and the next line makes sure that no desktop
  // frame was drawn.
  expect(await leftEdge(page, '#root')).toBe(72)
  expect(await page.locator('.tovuDesktopFrame, .tovuDesktopRail__windowControls').count()).toBe(0)
  expect(await avatar.getAttribute('aria-label')).toBe('未登录')

  // The market's entry launches a chat with the builder preset and a draft, in place of another plugin's panel.
  await page.evaluate(() => {
    window.neighbour.slots.register({ name: 'main', key: 'files' }, () => 'the files panel')
    window.neighbour.get('layout')?.selectPanel('files')
  })
  await page.getByText('the files panel').waitFor()
  await page.getByRole('button', { name: 'Agents' }).click()
  await page.getByRole('dialog', { name: 'Agents' }).getByRole('button', { name: 'Create an agent' }).click()
  await eventually(() => page.getByRole('textbox').inputValue()).toContain('Help me create an agent')
  await page.getByText('builder', { exact: true }).waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)

  // The array stays in the page and is read through its handle after the sign-in, so it shows how
  // often the event fired as well as for whom.
  const announced = await page.evaluateHandle(() => {
    const names: unknown[] = []
    window.neighbour.on('user/signed-in-changed', (user) => names.push(user?.userName))
    window.neighbour
      .get('desktopRail')
      ?.registerEntry({ id: 'a', icon: 'default', label: 'Odd', render: () => null })
    return names
  })
  // An icon name that yields no icon of its own falls back to the question mark.
  await page.getByRole('button', { name: 'Odd' }).locator('[data-icon=question]').waitFor()
  // The blank display name gives way to the user name, and the broken picture to the user icon.
  await signIn(page, { id: '7', userName: 'admin', displayName: ' ', avatar: 'data:image/png,broken' })
  expect(await announced.jsonValue()).toEqual(['admin'])
  await page.getByRole('button', { name: 'admin' }).locator('[data-icon=user]').waitFor()

  await signIn(page)
  // However often an open dialog is asked for, the page can still reach the Host.
  const { showManualCheckResult, revealDialogs } = host.runtime.updates
  // A promise that never settles keeps the first check's dialog open for the whole loop.
  showManualCheckResult.mockReturnValue(new Promise(() => {}))
  // Round 0 opens the dialog, so nothing has been revealed yet. Rounds 1 to 6 find it open and
  // each add one reveal, which is why the count equals `check`.
  for (let check = 0; check <= 6; check++) {
    await avatar.click()
    for (const name of ['help', 'check-updates']) await item(name).click()
    await eventually(() => revealDialogs).toHaveBeenCalledTimes(check)
    await item('profile').waitFor({ state: 'hidden' })
  }
  await page.getByRole('button', { name: '测试管理员' }).click()
  for (const name of ['help', 'logs', 'open-logs-folder']) await item(name).click()
  // "Exactly once" also shows that the seven update checks above did not go through
  // `runMenuAction`.
  await eventually(() => host.runtime.runMenuAction).toHaveBeenCalledExactlyOnceWith('openLogsDirectory')
  await item('profile').waitFor({ state: 'hidden' })
  await avatar.click()
  await item('profile').click()
  await page.getByRole('dialog', { name: '账号' }).getByText('user panel').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // Escape must leave neither the dialog nor the menu that opened it behind.
  await item('profile').waitFor({ state: 'hidden' })
  await avatar.click()
  await item('sign-out').click()
  await page.locator('body[data-signed-out]').waitFor()

  expect(host.runtime.reportRendererBoot.mock.calls).toEqual([[{ status: 'healthy' }]])
  expect(errors).toEqual([])

  // An unknown mode has to end in a visible message. The plain address afterwards must give a
  // working page without a trace of the plugin, and neither load may report another boot.
  await load({ mode: 'glass' })
  await page.getByText('invalid or missing tovu-desktop-mode "glass"').waitFor()
  await page.goto(host.origin)
  await page.getByRole('textbox').waitFor()
  expect(await page.locator('[data-plugin=tovu-plugin-desktop]').count()).toBe(0)
  expect(host.runtime.reportRendererBoot).toHaveBeenCalledOnce()
})

test('the rail serves the keyboard, and outlasts crowding and a plugin that throws', async (context) => {
  const { page, load } = await startClientPage(context)
  const avatar = page.getByTestId('button-user-avatar')
  const surface = page.getByRole('dialog', { name: 'Agents' })
  // Waits until the expected element itself holds the focus, so each key press also checks where
  // the focus went.
  async function press(key: string, landsOn: Locator): Promise<void> {
    await page.keyboard.press(key)
    await landsOn.and(page.locator(':focus')).waitFor()
  }
  // Twelve more entries in a window 640 pixels high are meant to crowd the rail. The avatar must
  // still begin above 600.
  await page.setViewportSize({ width: 900, height: 640 })
  await load()
  await signIn(page)
  await page.evaluate(() => {
    // The surface's content throws on its first render, yet its dialog has to appear.
    const render = () => {
      throw new Error('broken surface')
    }
    for (const id of 'abcdefghijkl')
      window.neighbour.get('desktopRail')?.registerEntry({ id, icon: 'StarOutlined', label: id, render })
  })
  await page.getByRole('button', { name: 'a', exact: true }).click()
  await page.getByRole('dialog', { name: 'a', exact: true }).waitFor()
  expect((await avatar.boundingBox())?.y).toBeLessThan(600)

  const entry = page.getByRole('button', { name: 'Agents' })
  await entry.focus()
  await press('Enter', surface)
  // An Escape that belongs to an input method's composition must not close the surface. The Tab
  // after it proves that the surface is still there, as it lands on a button inside.
  await surface.dispatchEvent('keydown', { key: 'Escape', isComposing: true })
  await press('Tab', surface.getByRole('button', { name: 'Create an agent' }))
  await press('Escape', entry)

  // The menu starts from its first item each time, and hands the focus back however it closes.
  await avatar.focus()
  // The first round leaves by Escape. The second presses Enter on the last item, which signs out,
  // and the wait after the loop relies on that.
  for (const closing of ['Escape', 'Enter']) {
    await press('Enter', page.getByTestId('menuitem-user-profile'))
    await press('End', page.getByTestId('menuitem-user-sign-out'))
    await press(closing, avatar)
    // A closing menu may already be hidden from the accessibility tree while still in the
    // document, hence `includeHidden`.
    await page.getByRole('menu', { includeHidden: true }).waitFor({ state: 'detached' })
  }
  await page.locator('body[data-signed-out]').waitFor()

  // A click elsewhere keeps the focus that it gave.
  await press('Enter', page.getByTestId('menuitem-user-profile'))
  await page.getByRole('textbox').click()
  await page.getByRole('menu').waitFor({ state: 'detached' })
  // Typed only once the menu is gone, so a late return of the focus to the avatar would show up
  // here.
  await press('a', page.getByRole('textbox'))
})

test('a plugin that throws, even while it is removed, takes nothing else along', async (context) => {
  const { page, load } = await startClientPage(context)
  const entry = (name: string) => page.getByRole('button', { name, exact: true })
  const surface = (name: string) => page.getByRole('dialog', { name, exact: true })
  await load()
  const plugin = await page.evaluateHandle(() => {
    const { createElement, useEffect } = window.shared.react
    // Used in two ways: `Drawn` throws while rendering, whereas `Removed` returns it as an
    // effect's clean-up and so throws only when it is unmounted.
    const failure = () => {
      throw new Error('broken')
    }
    const Drawn = () => failure()
    const Removed = () => {
      useEffect(() => failure, [])
      return 'sound until removed'
    }
    const register = (id: string, component: () => string) => {
      // The same element serves as icon and as surface, so the rail button and the dialog both
      // meet the failure.
      const content = createElement(component)
      return window.neighbour
        .get('desktopRail')
        ?.registerEntry({ id, icon: content, label: id, render: () => content })
    }
    const [removeOne, removeTwo] = ['one', 'two'].map((id) => register(id, Removed))
    register('three', Drawn)
    return {
      removeOne,
      renewTwo() {
        removeTwo?.()
        register('two', () => 'renewed')
      },
      renewThree: () => register('three', () => 'renewed'),
    }
  })
  async function expectRenewed(name: string): Promise<void> {
    for (const place of [entry(name), surface(name)]) await place.getByText('renewed').waitFor()
  }
  // Coming back to 'one' shows that it still opens after another entry has been opened in between.
  for (const name of ['one', 'two', 'one']) {
    await entry(name).click()
    await surface(name).getByText('sound until removed').waitFor()
  }
  // 'one' is removed while its surface is open, so its clean-up throws at that moment. The button
  // has to go all the same.
  await plugin.evaluate(({ removeOne }) => removeOne?.())
  await entry('one').waitFor({ state: 'detached' })

  // 'two' is removed and registered anew, then opened again. 'three' is registered again under its
  // id without a removal, and has to recover in the surface that is already open, without another
  // click.
  await entry('two').click()
  await plugin.evaluate(({ renewTwo }) => renewTwo())
  await entry('two').click()
  await expectRenewed('two')

  await entry('three').click()
  await surface('three').waitFor()
  await plugin.evaluate(({ renewThree }) => renewThree())
  await expectRenewed('three')
})

test('Escape closes what lies over a surface before the surface itself', async (context) => {
  const { page, load } = await startClientPage(context)
  const surface = page.getByRole('dialog', { name: 'Form' })
  const list = page.getByTitle('one')
  const question = page.getByRole('dialog', { name: 'Sure?' })
  const menu = page.getByTestId('menuitem-user-profile')
  await load()
  await signIn(page)
  await page.evaluate(() => {
    const { createElement, useState } = window.shared.react
    const { Modal, Select } = window.shared.antd
    function Form() {
      const [asking, setAsking] = useState(false)
      return createElement(
        'form',
        {},
        createElement(Select, { options: [{ value: 'one' }] }),
        createElement('button', { type: 'button', onClick: () => setAsking(true) }, 'Ask'),
        createElement(Modal, { title: 'Sure?', open: asking, onCancel: () => setAsking(false) }),
      )
    }
    const render = () => createElement(Form)
    window.neighbour
      .get('desktopRail')
      ?.registerEntry({ id: 'form', icon: 'FormOutlined', label: 'Form', render })
  })
  await page.getByRole('button', { name: 'Form' }).click()
  // Three kinds of layer are tried over the same surface: a select's list, a modal and the account
  // menu. One Escape may close only the layer.
  for (const [opener, over] of [
    [surface.locator('.ant-select'), list],
    [surface.getByRole('button', { name: 'Ask' }), question],
    [page.getByTestId('button-user-avatar'), menu],
  ] as const) {
    await opener.click()
    await over.waitFor()
    await page.keyboard.press('Escape')
    await over.waitFor({ state: 'hidden' })
    expect(await surface.isVisible()).toBe(true)
  }
  // Settings hide the surface without ending it. The first Escape brings it back, and the second
  // removes it from the document.
  await page.getByTestId('button-user-avatar').click()
  await page.getByTestId('menuitem-user-settings').click()
  await surface.waitFor({ state: 'hidden' })
  await page.keyboard.press('Escape')
  await surface.waitFor()
  await page.keyboard.press('Escape')
  await surface.waitFor({ state: 'detached' })
})

test('on macOS, owns the columns and the theme', async (context) => {
  const { host, page, load, errors } = await startClientPage(context, { platform: 'darwin' })
  const grid = () => eventually(() => columns(page))
  await load()
  await grid().toBe('280px 1088px 0px')
  expect(await page.locator('.tovuDesktopBrandMark').count()).toBe(2)

  // 280 + 60 = 340, and the main column gives up the same 60.
  await hold(page, 'sidebar', 60)
  await page.mouse.up()
  await grid().toBe('340px 1028px 0px')
  // The narrower window collapses the sidebar to 90, leaving 1000 - 72 - 90 = 838. Expanding it
  // brings back the dragged 340, so the chosen width outlives the collapse.
  await page.setViewportSize({ width: 1000, height: 900 })
  await grid().toBe('90px 838px 0px')
  await page.getByRole('button', { name: 'Expand sidebar' }).click()
  await grid().toBe('340px 588px 0px')
  await page.setViewportSize({ width: 1440, height: 900 })
  await grid().toBe('340px 1028px 0px')

  // 340 + 500 would be 840, but the sidebar stops at 420. The cancel event carries no position, so
  // the last move has to stand, and moving on to 100 afterwards must change nothing.
  await hold(page, 'sidebar', 500)
  await page.locator('[data-side=sidebar]').dispatchEvent('pointercancel')
  await page.mouse.move(100, 400)
  await page.mouse.up()
  await grid().toBe('420px 948px 0px')
  expect(await page.locator('[data-dragging]').count()).toBe(0)
  await page.getByRole('button', { name: 'Collapse sidebar' }).click()
  await grid().toBe('90px 1278px 0px')

  await page.evaluate(() => window.neighbour.get('layout')?.openRightbar(true, false))
  await grid().toBe('90px 662px 616px')
  // The right column grows leftwards, so a drag of 106 to the right narrows it: 616 - 106 = 510,
  // while the main column gains 106.
  await hold(page, 'rightbar', 106)
  await page.mouse.up()
  await grid().toBe('90px 768px 510px')

  // The selected panel is taken away while it shows, and the page has to return to the chat.
  const removePanel = await page.evaluateHandle(() => {
    const remove = window.neighbour.slots.register({ name: 'main', key: 'files' }, () => 'the files panel')
    window.neighbour.get('layout')?.selectPanel('files')
    return remove
  })
  await page.getByText('the files panel').waitFor()
  await removePanel.evaluate((remove) => remove())
  await page.getByRole('textbox').waitFor()

  // Shows that a change of the system's scheme reaches the body after the first load.
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.locator('body[data-tn-dark-theme][data-tovu-desktop-mode=advanced]').waitFor()
  expect(host.runtime.reportRendererBoot.mock.calls).toEqual([[{ status: 'healthy' }]])
  expect(errors).toEqual([])

  await load({ mode: 'extended' })
  expect(await leftEdge(page, '#root[data-tovu-desktop-content-viewport]')).toBe(72)
  await page.getByRole('button', { name: 'Collapse sidebar' }).click()
  // Collapsed, the sidebar takes 56 in this mode instead of 90, and 56 + 1312 again makes 1368.
  await grid().toBe('56px 1312px 0px')
  await signIn(page)
  await openDesktopSettings(page)
  expect(await leftEdge(page, '#root')).toBe(0)
})

test('on Windows, draws the window buttons, bridges the folder chooser and leaves nothing behind', async (context) => {
  const { host, page, load } = await startClientPage(context, { platform: 'win32' })
  await load()
  await page.getByTestId('button-window-minimize').click()
  await eventually(() => host.runtime.runMenuAction).toHaveBeenCalledExactlyOnceWith('minimize')

  host.runtime.pickDirectory.mockResolvedValue('E:\\work')
  // False rather than true, so the check shows that the Host's answer comes through unchanged.
  host.runtime.validateDirectory.mockResolvedValue(false)
  expect(await page.evaluate(() => window.__TOVU_DESKTOP_PICK_DIRECTORY__?.())).toBe('E:\\work')
  expect(await page.evaluate(() => window.__TOVU_DESKTOP_VALIDATE_DIRECTORY__?.('E:\\work'))).toBe(false)
  expect(host.runtime.validateDirectory).toHaveBeenCalledWith('E:\\work')

  // Disposes the plugin as the loader would know it, then gathers what is left in the page.
  // Attributes with an empty value do not count as marks, since clearing inline styles can leave
  // an empty `style` behind.
  const left = await page.evaluate(async () => {
    const entry = [...(window.neighbour.get('loader')?.entries() ?? [])].find(
      ({ options }) => options.name === 'tovu-plugin-desktop',
    )
    // If the entry or its fiber were missing, the call would throw, so the test cannot pass
    // without a real disposal.
    await Reflect.get(entry?.fiber ?? {}, 'dispose').call(entry?.fiber)
    return {
      elements: document.querySelectorAll(
        '[data-plugin=tovu-plugin-desktop], .tovuDesktopTopDragBar, meta[name=theme-color]',
      ).length,
      marks: [...document.body.attributes].filter(({ value }) => value).map(({ name }) => name),
      services: (
        ['layout', 'desktopWindow', 'desktopRail', 'desktopUser', 'desktopChatLaunch'] as const
      ).filter((name) => window.neighbour.get(name)),
      picker: '__TOVU_DESKTOP_PICK_DIRECTORY__' in window,
    }
  })
  expect(left).toEqual({ elements: 0, marks: [], services: [], picker: false })
})

test.for([
  ['darwin', 'advanced'],
  ['win32', 'advanced'],
  ['win32', 'extended'],
] as const)('on %s in the %s mode, no control lies in a drag area', async ([platform, mode], context) => {
  const { page, load } = await startClientPage(context, { platform })
  // A point in the header that has to drag the window. It guards against passing the other checks
  // merely by having no drag area at all.
  const headerDrags = () => dragsWindowAt(page, 700, 20)
  await load({ mode })
  await signIn(page)
  await expectSoundDragAreas(page)
  expect(await headerDrags()).toBe(true)

  await page.getByRole('button', { name: 'Agents' }).click()
  await expectSoundDragAreas(page)
  await page.getByTestId('button-user-avatar').click()
  await page.getByTestId('menuitem-user-help').click()
  await expectSoundDragAreas(page)
  // The first Escape closes the menu, the second the surface below it, so settings open over a
  // bare page.
  await page.keyboard.press('Escape')
  await page.getByRole('menu').first().waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')

  await openDesktopSettings(page)
  await expectSoundDragAreas(page)
  await page.getByRole('button', { name: 'Restart', exact: true }).click()
  await expectSoundDragAreas(page)
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  expect(await headerDrags()).toBe(true)

  // The kit appends a plugin's image preview to the body, over the whole window.
  await page.evaluate(() =>
    document.body.insertAdjacentHTML(
      'beforeend',
      '<div class="ant-image-preview" style="position: fixed; inset: 0"></div>',
    ),
  )
  // With the preview over the whole window, the header below it must not take its clicks for
  // dragging.
  await expectSoundDragAreas(page)
})
