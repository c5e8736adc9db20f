/*
 * Drives the settings page in a browser against a test Host. The first test goes through the
 * ordinary operations and checks the page, the settings file and the calls to the runtime. The
 * second replaces single answers with bad ones and checks that the page recovers. The steps build
 * on each other, so their order matters.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { eventually, openDesktopSettings, signIn, startClientPage } from '../../../../testing/client-page.ts'
import { en } from '../texts.ts'

test('manages profiles, notifications and the material through the Host', async (context) => {
  const { host, page, load, errors } = await startClientPage(context, { platform: 'win32' })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  // A card's accessible name begins with its title and goes on with badges and body. The space in
  // the pattern keeps `old` from matching a longer name such as `older`.
  const card = (name: string) => page.getByRole('radio', { name: new RegExp(`^${name} `) })
  const stored = () => readFileSync(join(host.homeDir, 'settings.yaml'), 'utf8')
  await load()
  await signIn(page)
  await openDesktopSettings(page)
  expect(await page.locator('.tovuDesktopRail').isVisible()).toBe(false)

  const name = page.getByLabel(en.profileName)
  await name.fill('   ')
  expect(await button(en.create).isDisabled()).toBe(true)
  await name.fill('a/b')
  await name.press('Enter')
  await page.getByText(en.operationFailed).waitFor()
  // The rejected name must still be in the field.
  expect(await name.inputValue()).toBe('a/b')
  // The spaces around `old` show that the name is trimmed before it is sent.
  for (const typed of [' old ', 'work']) {
    await name.fill(typed)
    await button(en.create).click()
    await card(typed.trim()).waitFor()
  }
  // This only opens the question. It is confirmed further down, after two other operations have
  // hidden and restored the control.
  await card('old').getByRole('button').click()
  // Each operation disables its control for a moment, which must not cost the keyboard its place.
  const jobFailure = page.getByRole('switch', { name: en.jobFailure, disabled: false })
  await jobFailure.focus()
  // The switch starts on by default, so the first press turns it off and the second on again.
  for (const checked of [false, true]) {
    await page.keyboard.press('Space')
    await jobFailure.and(page.locator(`[aria-checked=${checked}]:focus`)).waitFor()
  }
  await button(en.confirmDeleteProfile).click()
  await card('old').waitFor({ state: 'detached' })
  expect(host.runtime.requestRestart).not.toHaveBeenCalled()

  await button(en.openTerminal).click()
  await button(en.exportDiagnostics).click()
  await button(en.restartDesktop).click()
  // Closes the menu that the click opened. The next click opens it again to reach the recovery
  // entry.
  await page.keyboard.press('Escape')
  await button(en.restartDesktop).click()
  await page.getByRole('menuitem', { name: en.restartToRecovery }).click()
  for (const action of ['openTerminal', 'exportDiagnostics', 'requestRecoveryRestart'] as const)
    await eventually(() => host.runtime[action]).toHaveBeenCalledOnce()
  await button(en.restartDesktop).and(page.locator(':enabled:focus')).waitFor()

  await page.getByRole('combobox').selectOption('mica')
  await page.getByText(en.restarting).waitFor()
  expect(stored()).toContain('windowsMaterial: mica')
  // The pending restart locks the profile cards, while the notification switches below remain
  // usable.
  expect(await card('work').getAttribute('aria-disabled')).toBe('true')
  await page.getByRole('switch', { name: en.notificationsEnabled }).click()
  await page.getByRole('switch', { name: en.notificationsEnabled, checked: false }).waitFor()
  // The four event switches are disabled with the main one but keep their own checked state.
  expect(await page.getByRole('switch', { checked: true, disabled: true }).count()).toBe(4)
  expect(stored()).toContain('enabled: false')

  // The page starts afresh each time it is opened.
  await page.keyboard.press('Escape')
  await openDesktopSettings(page)
  // Forgets earlier restart requests, so that the call expected below can only come from choosing
  // the profile.
  host.runtime.requestRestart.mockClear()
  // Waiting for `data-actionable` makes sure that the view is loaded and the page unlocked before
  // the key is pressed.
  await card('work').and(page.locator('[data-actionable]')).press('Enter')
  await page.getByText(en.restarting).waitFor()
  await eventually(() => host.runtime.requestRestart).toHaveBeenCalled()
  expect(errors).toEqual([])
})

test('stays usable when the Host answers badly', async (context) => {
  const { host, page, load } = await startClientPage(context)
  const enable = page.getByRole('radio', { name: en.frEnabled })
  const alerts = () => page.getByRole('alert').allTextContents()
  // With a controlled clock the eight seconds of the restart notice need not really pass.
  await page.clock.install()
  // An answer of the wrong shape must count as a failed load. It is given once, so the retry
  // reaches the Host.
  await page.route('**/api/desktop/settings', (route) => route.fulfill({ json: { current: 1 } }), {
    times: 1,
  })
  await page.route('**/fr/select', (route) => route.fulfill({ status: 500 }), { times: 1 })
  await load()
  await signIn(page)
  await openDesktopSettings(page)

  await eventually(alerts).toEqual([en.unavailable])
  // The switches depend on their settings scope and not on the failed view, so all five still
  // work.
  expect(await page.getByRole('switch', { disabled: false }).count()).toBe(5)
  expect(await page.getByRole('combobox').count()).toBe(0)
  await page.getByRole('button', { name: en.retry }).click()
  await enable.click()
  await eventually(alerts).toEqual([en.frSaveFailed])
  // The failed request must not leave the card selected.
  expect(await enable.isChecked()).toBe(false)

  await enable.click()
  await eventually(() => enable.isChecked()).toBe(true)
  expect(await alerts()).toEqual([])
  await eventually(() => host.runtime.requestRestart).toHaveBeenCalledOnce()
  await page.clock.fastForward(8000)
  // The text appears twice, once at the top of the page and once in the bridge's group.
  await eventually(() => page.getByText(en.restartRequired).count()).toBe(2)

  // The restart was declined, so the bridge is wanted but not running.
  await page.keyboard.press('Escape')
  await openDesktopSettings(page)
  await page.getByText(en.frLoadFailed).waitFor()
  await enable.and(page.locator('[data-actionable]')).getByText(en.retryFr).waitFor()
})
