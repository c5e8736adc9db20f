/*
 * Drives the Recovery Assistant in a native shell, from clicks on its page to the value that
 * `run()` settles with. Each test passes its capabilities as source text, which the main process
 * evaluates and which records what it receives in `calls`. The tests then work through links, tabs
 * and dialogs, and read `result`, `calls` and `exportSignal` back through `main` to see what
 * reached the main process.
 */
import { expect, type TestContext, test } from 'vitest'
import { expectSoundDragAreas } from '../../testing/drag-areas.ts'
import { startNativeShell } from '../../testing/native-shell.ts'

const PATIENT = { timeout: 60_000 }

/** `options` is source text for the main process. */
async function openAssistant(context: TestContext, options: string, env?: NodeJS.ProcessEnv) {
  const native = await startNativeShell(context, env)
  // The promise is stored rather than awaited, since `run()` settles only when the Assistant ends.
  // `options` comes last in the literal so that a test can override `failureDetail`. The export
  // never settles, so it is still pending when the session ends and its signal can be checked.
  await native.main(`globalThis.result = new DesktopStartupRecoveryWindow({
    locale: 'en', failureStage: 'host-boot', failureDetail: 'boom',
    exportDiagnostics: (signal) => new Promise(() => (globalThis.exportSignal = signal)), ${options}
  }).run()`)
  const window = await native.shell.window('recovery.html')
  const page = await native.shell.page(window)
  return { ...native, window, page, link: (name: string) => page.getByRole('link', { name, exact: true }) }
}

// Until a switch, `calls[0]` is undefined and 'desktop' is current; afterwards it is 'my work'.
// The page can show the new mark only if the Assistant lists the profiles again.
test('switches the profile from its page and restarts after a confirmation', async (context) => {
  const { shell, main, page, link, dialog, window } = await openAssistant(
    context,
    `profileActions: {
      token: 'token-of-this-start',
      list: () => ['desktop', 'my work'].map((name) => ({ name, selectable: true, current: name === (calls[0] ?? 'desktop') })),
      switchProfile: (...args) => void calls.push(...args),
    }`,
  )
  await page.getByText('Failure stage: Plugin Host startup').waitFor()
  await expectSoundDragAreas(page)
  await shell.until(({ windows }) => windows[0]?.title === 'Dravel智能体 Recovery')
  await page.getByRole('tab', { name: 'Switch Profile' }).click()
  await link('Switch').click()
  await page.getByText('This Profile is now selected.').first().waitFor()
  await page.getByRole('listitem').filter({ hasText: 'my work' }).getByText('Current Profile').waitFor()

  await link('Restart Calvex Agent').click()
  const confirmation = await dialog()
  expect(confirmation.window.parent).toBe(window.id)
  await confirmation.answer('Restart')
  // `result` is awaited first, so the signal and the window count are read after `run()` has
  // removed its window.
  expect(
    await main('return [await result, calls, exportSignal.aborted, BrowserWindow.getAllWindows().length]'),
  ).toEqual(['restart', ['my work', 'token-of-this-start'], true, 0])
})

test('takes a typed directory, refuses to close while it is applied, and otherwise quits on close', async (context) => {
  const { shell, main, page, link, dialog, window } = await openAssistant(
    context,
    `dataActions: {
      currentDirectory: '/data/home', usingDefaultDirectory: true,
      changeDirectory: (path) => new Promise((_, reject) => { calls.push(path); globalThis.fail = reject }),
    }`,
  )
  await page.getByRole('tab', { name: 'Reset & data' }).click()
  expect(await link('Restore default').count()).toBe(0)
  await link('Change data directory').click()
  await (await dialog()).answer('Continue')
  const field = page.getByLabel('New data directory')
  await field.fill('  ')
  expect(await page.getByRole('button', { name: 'Change directory and restart' }).isDisabled()).toBe(true)
  await field.fill('  /新的 home ')
  await page.getByRole('tab', { name: 'Diagnostics' }).click()
  await field.waitFor({ state: 'detached' })
  await page.getByRole('tab', { name: 'Reset & data' }).click()
  // The draft outlives its field, which leaves the page with its tab. Its outer spaces stay too,
  // and are trimmed only when the change is performed.
  expect(await field.inputValue()).toBe('  /新的 home ')
  await field.press('Enter')
  await page.getByText('Applying the recovery action…').waitFor()
  await expect.poll(() => main('return calls'), PATIENT).toEqual(['/新的 home'])

  // This close is refused because the change is still pending; the window has to survive to show
  // the failure that follows.
  await shell.close(window)
  await main("fail(new Error('not empty'))")
  await (await dialog()).answer('Close')
  await page.getByText('The recovery action could not be completed.').first().waitFor()
  await shell.close(window)
  expect(await main('return result')).toBe('quit')
})

test('still offers its actions after a huge failure text, and a terminal beside the window controls', async (context) => {
  const { main, page, link } = await openAssistant(
    context,
    "failureDetail: '错'.repeat(600000), openTerminal: () => void calls.push('terminal'), enterSafeMode() {}",
    { STAND_IN_PLATFORM: 'darwin' },
  )
  // Of the 600,000 characters that go in, the page shows 24,000 and then the marker.
  expect(await page.locator('pre').textContent()).toBe(`${'错'.repeat(24_000)}\n… output truncated`)
  await link('Enter Safe Mode').waitFor()
  await link('Open Tovu Terminal').click()
  await expect.poll(() => main('return calls'), PATIENT).toEqual(['terminal'])
})
