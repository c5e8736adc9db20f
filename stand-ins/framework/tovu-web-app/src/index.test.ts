import { cpSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-agent-default-model'
import { credentialRef } from '@tarnel-ai/tovu-credentials'
import { defineTool } from '@tarnel-ai/tovu-tools'
import { startModelGateway } from 'stand-in-services/model-gateway'
import { expect, onTestFinished, test } from 'vitest'
import { clientPluginFiles } from '../../../../desktop/testing/client-plugin.ts'
import { temporaryFolder } from '../../../../desktop/testing/files.ts'
import { bootWebHost, openPage, webClientUrl } from '../testing/web-host.ts'

const PICTURE = new URL('../../../../desktop/build/tray-icon-blue.png', import.meta.url)

async function connectModel(ctx: Context) {
  const gateway = await startModelGateway()
  onTestFinished(() => gateway.close())
  await ctx.credentials.set(credentialRef('KEY'), gateway.apiKey)
  const local = { api: 'openai-completions', baseURL: gateway.baseURL, apiKeyEnv: 'KEY' }
  await ctx.settings.update('llm-pi-ai', { providers: { local } })
  await ctx.agentDefaultModel.saveSelection({ provider: 'local', model: gateway.model })
  return gateway
}

test('completes a turn with a tool call, and shows it again under the next Host', async (context) => {
  const home = temporaryFolder({ 'workspace/reports/.keep': '' })
  const ctx = await bootWebHost(home)
  const gateway = await connectModel(ctx)
  await ctx.settings.update('ui-chat', { transcriptView: 'normal' })
  const attachment = await ctx.attachments.saveImage({ data: readFileSync(PICTURE), mediaType: 'image/png' })
  ctx.tools.register(
    defineTool({
      name: 'read_image',
      description: 'Reads a picture.',
      parameters: { path: { type: 'string', required: true } },
      output: {
        schema: { type: 'string' },
        render: (text) => [
          { type: 'text', text },
          { type: 'image', attachment },
        ],
      },
      execute: ({ path }, { session }) => join(session?.header.cwd ?? '', path),
    }),
  )
  gateway.script(
    { toolCall: { name: 'read_image', arguments: { path: 'logo.png' } } },
    { text: 'It is blue.' },
  )

  const page = await openPage(context)
  await page.goto(webClientUrl(ctx))
  await page.getByRole('button', { name: 'Choose workspace' }).click()
  await page.getByRole('button', { name: 'reports' }).click()
  await page.getByRole('dialog').getByText(join(home, 'workspace/reports')).waitFor()
  await page.getByRole('button', { name: 'Use this folder' }).click()
  await page.getByRole('button', { name: 'Choose workspace' }).getByText('reports').waitFor()
  await page.getByRole('textbox', { name: 'Message' }).fill('What colour is the logo?')
  await page.keyboard.press('Enter')

  const expectTurnShown = async () => {
    await page.locator('[aria-busy=false]').getByText('It is blue.').waitFor()
    expect(await page.locator('[data-item]').allInnerTexts()).toEqual([
      'What colour is the logo?',
      expect.stringContaining(join(home, 'workspace/reports/logo.png')),
      'It is blue.',
    ])
    const picture = page.locator('[data-item=tool] img')
    await expect
      .poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth), { timeout: 30_000 })
      .toBe(attachment.width)
  }
  await expectTurnShown()

  const foreign = { sessionId: ctx.sessions.create().header.id, attachmentId: attachment.attachmentId }
  const refusal = await page.request.post(`${page.url()}api/call/sessions.image`, { data: foreign })
  expect(await refusal.json()).toMatchObject({ ok: false })

  await ctx.fiber.dispose()
  await page.goto(webClientUrl(await bootWebHost(home)))
  await page.getByRole('button', { name: 'What colour is the logo?' }).click()
  await expectTurnShown()
})

test("follows the settings both ways, and shows a plugin's section for as long as the plugin runs", async (context) => {
  const plugin = `{ inject: ['slots'], apply(ctx) {
    window.endPlugin = () => ctx.fiber.dispose()
    const options = { name: 'settings.section', id: 'extra', order: 100, label: () => 'Extra', inject: () => ({ text: 'Injected' }) }
    ctx.slots.inject('settings.section', () => ctx.slots.register(options, ({ text }) => require('react').createElement('p', null, text)))
  } }`
  const home = temporaryFolder(clientPluginFiles('extra', plugin))
  cpSync(
    new URL('../../../fixtures/tovu-bridge-next', import.meta.url),
    join(home, 'node_modules/@ferrow/tovu-bridge-next'),
    { recursive: true },
  )
  const ctx = await bootWebHost(home, [
    { insert: [{ name: 'extra' }, { name: '@ferrow/tovu-bridge-next', config: { tovuHome: home } }] },
  ])
  expect(existsSync(join(home, 'ferrow/bridge/endpoint.json'))).toBe(true)

  const page = await openPage(context)
  await page.goto(webClientUrl(ctx))
  expect(await page.evaluate('__TOVU_BOOT__.entries')).toContainEqual({ id: '@ferrow/tovu-bridge-next' })
  await page.locator('[data-slot="sidebar.settings"] button[aria-haspopup="dialog"]').click()
  await page.getByLabel('Appearance').selectOption('dark')
  await page.locator('body[data-tn-dark-theme]').waitFor()
  expect(ctx.settings.get('ui-theme')).toEqual({ preference: 'dark' })

  await ctx.settings.update('locale', { preference: 'zh' })
  const dialog = page.getByRole('dialog', { name: '设置' })
  await dialog.getByRole('button', { name: 'Extra' }).click()
  await dialog.getByText('Injected').waitFor()
  await page.evaluate('endPlugin()')
  await dialog.getByRole('button', { name: 'Extra' }).waitFor({ state: 'detached' })
})

test('reports on the boot page the plugins that fail or wait, after running the injected rows', async (context) => {
  const home = temporaryFolder({
    ...clientPluginFiles('broken', `{ apply() { throw new Error('needs ' + require('seeded')) } }`),
    ...clientPluginFiles('waiting', `{ inject: ['absent'], apply() {} }`),
  })
  const ctx = await bootWebHost(home, [{ insert: [{ name: 'broken' }, { name: 'waiting' }] }])
  const text = `{ const { create } = __ModuleLoader__
    __ModuleLoader__.create = function ({ staticModules }) {
      return create.call(this, { staticModules: { ...staticModules, seeded: '</script>' } })
    } }`
  ctx.on('webserver/index-inject', (table) => table.push({ kind: 'script', placement: 'body', text }))

  const page = await openPage(context)
  expect((await page.goto(new URL('/', webClientUrl(ctx)).href))?.status()).toBe(401)
  await page.goto(webClientUrl(ctx))
  await page.locator('[data-tovu-boot] div', { hasText: 'Failed to load plugins' }).waitFor()
  expect(await page.locator('pre').textContent()).toBe(
    'broken: Error: needs </script>\nwaiting: waiting for absent',
  )
})
