// A machine on the firm's network: the local services, and what a signed-in user does with them.
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { Erp } from 'stand-in-services/erp'
import { startImageRelay } from 'stand-in-services/image-relay'
import { startModelGateway } from 'stand-in-services/model-gateway'
import type { Shell } from 'stand-in-shell/client'
import { expect, onTestFinished, type TestContext } from 'vitest'
import { DESKTOP_USER_SESSION_PATH } from '../desktop/src/contracts/routes.ts'
import { testErp } from '../desktop/testing/erp.ts'
import { Machine, type MachineOptions, PATIENTLY, pageOf, WEB_CLIENT } from './machine.ts'

export async function office(
  context: TestContext,
  platform: MachineOptions['platform'],
  env?: NodeJS.ProcessEnv,
) {
  const [gateway, relay] = await Promise.all([startModelGateway(), startImageRelay()])
  onTestFinished(async () => void (await Promise.all([gateway.close(), relay.close()])))
  const erp = await testErp({ gateway })
  const machine = new Machine(context, {
    platform,
    erpRoot: erp.root,
    env: { TOVU_GENERATE_IMAGE_ENDPOINT: relay.root, ...env },
  })
  return { machine, erp, gateway, relay }
}

export function homeOf(machine: Machine, account: string): string {
  return join(machine.home, 'dravel', account)
}

/** The home and the profile of the running Host. */
export async function whereabouts(machine: Machine, shell: Shell) {
  const profile = await shell.until(({ tray }) => tray.find(({ label }) => label.startsWith('Profile: ')))
  return [machine.host()?.env.TOVU_HOME, profile.label.slice('Profile: '.length)]
}

export async function submitSignIn(shell: Shell, erp: Erp, account: string): Promise<void> {
  const form = await pageOf(shell, 'user-login.html')
  await form.getByLabel('账号').fill(account)
  await form.getByLabel('密码', { exact: true }).fill(erp.password)
  await form.keyboard.press('Enter')
}

/** Signs in on the sign-in page, and returns the Web client once the user's model providers have arrived. */
export async function signIn(machine: Machine, shell: Shell, erp: Erp, account: string): Promise<Page> {
  await submitSignIn(shell, erp, account)
  const window = await machine.healthy(shell)
  await expect
    .poll(() => machine.read(`../../dravel/${account}/settings.yaml`), PATIENTLY)
    .toContain('agent-default-model')
  return shell.page(window)
}

/** Begins a switch in place, as the market's own sign-in page does. */
export async function reportSignIn(shell: Shell, erp: Erp, account: string): Promise<void> {
  const report = { userKey: account, userName: account, signedIn: true, token: erp.issueToken(account) }
  const request = { method: 'POST', body: JSON.stringify(report) }
  const script = `void fetch('${DESKTOP_USER_SESSION_PATH}', ${JSON.stringify(request)})`
  await shell.eval(await shell.window(WEB_CLIENT), script)
}

export async function signOut(page: Page): Promise<void> {
  await page.getByTestId('button-user-avatar').click()
  await page.getByTestId('menuitem-user-sign-out').click({ noWaitAfter: true })
}

/** Sends a message, and waits for the scripted model's answer to it. */
export async function ask(page: Page, message: string): Promise<void> {
  const composer = page.getByRole('textbox', { name: 'Message' })
  await composer.fill(message)
  await composer.press('Enter')
  await page.locator('[role=log] [data-item=assistant]').last().waitFor()
}
