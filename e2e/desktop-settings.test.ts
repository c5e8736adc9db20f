import { expect, test } from 'vitest'
import { openDesktopSettings } from '../desktop/testing/client-page.ts'
import { confirm, pageOf, WEB_CLIENT } from './machine.ts'
import { office, signIn } from './office.ts'

test('goes from the account menu to the settings, changes the material and restarts from there', async (context) => {
  const { machine, erp } = await office(context, 'darwin')
  const shell = await machine.launch()
  const page = await signIn(machine, shell, erp, 'alice')
  expect(page.url()).toContain('material=transparent')
  await page.getByRole('button', { name: 'Agents' }).click()
  await page.getByRole('dialog', { name: 'Agents' }).waitFor()

  await openDesktopSettings(page)
  await page.getByRole('combobox').selectOption('off')
  await confirm(shell, 'Cancel')
  await shell.until(({ windows }) => windows.length === 1)
  await page.getByRole('button', { name: 'Restart', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Restart', exact: true }).click()
  await confirm(shell, 'Restart')

  await machine.healthy(shell)
  await (await pageOf(shell, WEB_CLIENT)).locator('body[data-tovu-desktop-material=off]').waitFor()
})
