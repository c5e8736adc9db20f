import { expect, type TestContext, test, vi } from 'vitest'
import { expectSoundDragAreas } from '../../../testing/drag-areas.ts'
import { startNativeShell } from '../../../testing/native-shell.ts'

vi.setConfig({ expect: { poll: { timeout: 30_000 } } })

async function mountIsolated(context: TestContext) {
  const started = await startNativeShell(context, { STAND_IN_PLATFORM: 'darwin' })
  await started.main('await mount()')
  const { id } = await started.shell.window('marker=1')
  return { ...started, content: { window: id, view: 0 }, chrome: { window: id, view: 1 } }
}

test('the title bar grows over the page only while it shows a popup, and runs its commands', async (context) => {
  const { shell, main, dialog, chrome } = await mountIsolated(context)
  const page = await shell.page(chrome)
  const bounds = async () => (await shell.state()).windows[0]?.views.map((view) => view.bounds)
  // The content area is 840 high, so the page gets 840 - 36 = 804 and keeps it whatever the title
  // bar does.
  const withChrome = (height: number) => [
    { x: 0, y: 36, width: 1280, height: 804 },
    { x: 0, y: 0, width: 1280, height },
  ]
  expect(await bounds()).toEqual(withChrome(36))

  for (const dismiss of [
    () => page.mouse.click(300, 500),
    () => page.keyboard.press('Escape'),
    () => shell.focus(),
  ]) {
    await page.getByRole('button', { name: 'Developer options' }).click()
    await expect.poll(bounds).toEqual(withChrome(840))
    await expectSoundDragAreas(page)
    await dismiss()
    await expect.poll(bounds).toEqual(withChrome(36))
    await page.getByRole('menu').waitFor({ state: 'detached' })
  }

  await page.getByRole('button', { name: /^Current version v\d/ }).hover()
  await page.getByRole('button', { name: 'Check for updates' }).click()
  expect(await page.getByRole('alert').textContent()).toContain('Updates could not be checked')
  await page.keyboard.press('Escape')

  await main('runtime.setLocalePreference("zh")')
  await page.getByRole('button', { name: '重启选项' }).focus()
  for (const key of ['Enter', 'ArrowUp', 'Enter']) await page.keyboard.press(key)
  const confirmation = await dialog()
  await confirmation.answer('重启到恢复模式')
  await expect.poll(() => main('return calls')).toEqual(['restart recovery'])
})

test('only the packaged chrome page may send commands, and only known ones', async (context) => {
  const { shell, content, chrome } = await mountIsolated(context)
  // A rejection becomes a string, so a refusal can be checked by its text.
  const invoke = (command: unknown) =>
    shell.eval(chrome, `desktopChrome.invoke(${JSON.stringify(command)}).catch(String)`)
  expect(await shell.eval(content, 'typeof desktopChrome')).toBe('undefined')
  expect(await invoke('state')).toMatchObject({
    mode: 'compatibility',
    locale: 'en',
    platform: 'darwin',
    material: 'off',
  })
  // The object and the array carry a known name, but commands are compared strictly as strings, so
  // neither matches.
  for (const command of ['executeJavaScript', { command: 'restart' }, ['restart']]) {
    expect(await invoke(command)).toContain('unsupported chrome command')
  }
  // Changes the frame's URL without a load. Page and main frame stay the same, so only the URL
  // comparison can refuse it.
  await shell.eval(chrome, 'history.replaceState(null, "", "#elsewhere")')
  await expect.poll(() => invoke('state')).toContain('untrusted chrome sender')
})
