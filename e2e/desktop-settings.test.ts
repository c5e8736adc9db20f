/*
 * Drives the launched application through its settings page, once as macOS and once as Linux, and
 * checks that a restart from there takes effect. Both tests sign alice in, change one thing,
 * answer the confirmation and wait for `machine.healthy` before they look at the result. The same
 * `shell` serves before and after the restart, but a page does not, so each test fetches a new
 * one.
 */
import { expect, test } from 'vitest'
import { openDesktopSettings } from '../desktop/testing/client-page.ts'
import { confirm, PATIENTLY, pageOf, WEB_CLIENT } from './machine.ts'
import { office, signIn, signOut } from './office.ts'

test('goes from the account menu to the settings, changes the material and restarts from there', async (context) => {
  const { machine, erp } = await office(context, 'darwin')
  const shell = await machine.launch()
  const page = await signIn(machine, shell, erp, 'alice')
  expect(page.url()).toContain('material=transparent')
  // The sign-in window was made opaque, before anyone's material was known.
  const { recorded } = await shell.window(WEB_CLIENT)
  expect(recorded).toMatchObject({ vibrancy: 'sidebar', backgroundColor: '#00000000' })
  await page.getByRole('button', { name: 'Agents' }).click()
  await page.getByRole('dialog', { name: 'Agents' }).waitFor()

  await openDesktopSettings(page)
  await page.getByRole('combobox').selectOption('off')
  await confirm(shell, 'Cancel')
  // Cancel declines the restart and not the choice: the later restart comes up with `off` without
  // a second selection.
  await shell.until(({ windows }) => windows.length === 1)
  await page.getByRole('button', { name: 'Restart', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Restart', exact: true }).click()
  await confirm(shell, 'Restart')

  await machine.healthy(shell)
  await (await pageOf(shell, WEB_CLIENT)).locator('body[data-tovu-desktop-material=off]').waitFor()
})

test('as Linux, restarts into a profile made in the settings, which the next user does not inherit', async (context) => {
  const { machine, erp } = await office(context, 'linux')
  const shell = await machine.launch()
  const profileEntry = async () => (await shell.state()).tray.find(({ label }) => label.startsWith('Profile'))
  const page = await signIn(machine, shell, erp, 'alice')
  await openDesktopSettings(page)
  await page.getByLabel('Profile name').fill('work')
  await page.keyboard.press('Enter')
  // Array lengths count in `toMatchObject`, so the submenu must hold exactly these three entries.
  // The poll gives the tray time to learn of the new profile.
  await expect
    .poll(profileEntry, PATIENTLY)
    .toMatchObject({ submenu: [{ label: 'desktop' }, { label: 'work' }, { label: 'New Profile…' }] })
  await page.getByRole('radio', { name: /^work/ }).click()
  await confirm(shell, 'Restart')

  const restarted = await shell.page(await machine.healthy(shell))
  expect(await profileEntry()).toMatchObject({ label: 'Profile: work' })

  await signOut(restarted)
  await signIn(machine, shell, erp, 'bob')
  // The submenu has to have two entries, so a `work` left over from alice would fail here.
  expect(await profileEntry()).toMatchObject({
    label: 'Profile: desktop',
    submenu: [{ label: 'desktop' }, { label: 'New Profile…' }],
  })
})
