import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { startShell } from 'stand-in-shell/client'
import { expect, onTestFinished, type TestContext, test } from 'vitest'
import { expectSoundDragAreas } from '../../testing/drag-areas.ts'
import { testErp } from '../../testing/erp.ts'
import { temporaryFolder } from '../../testing/files.ts'
import { serve } from '../../testing/http.ts'
import { requireProgram } from '../../testing/programs.ts'

const SOON = { timeout: 30_000 }

async function startSignIn(context: TestContext, env: Record<string, string> = {}) {
  requireProgram('chromium', context)
  const erp = await testErp()
  const shell = await startShell({
    main: join(import.meta.dirname, 'fixtures', 'sign-in.js'),
    env: { HOME: temporaryFolder(), ERP_ROOT: erp.root, ...env },
  })
  onTestFinished(() => shell.stop())
  const outcomes = () => (shell.output().match(/^\{.*\}$/gm) ?? []).map((line) => JSON.parse(line))
  return { erp, shell, expectOutcomes: (...all: object[]) => expect.poll(outcomes, SOON).toEqual(all) }
}

test('signs one user in after a wrong password, and the next in the same window', async (context) => {
  const { erp, shell, expectOutcomes } = await startSignIn(context)
  const window = await shell.window('user-login.html')
  await shell.until(({ windows }) => windows[0]?.visible)
  const page = await shell.page(window)
  const [account, password] = [page.getByLabel('账号'), page.getByLabel('密码')]
  const submit = async (name: string, secret: string) => {
    await account.fill(name)
    await password.fill(secret)
    await page.keyboard.press('Enter')
  }
  const stored = () => page.evaluate('({ ...localStorage })')
  const focused = () => page.evaluate('document.activeElement.id')
  expect(await focused()).toBe('account')

  await submit('  ', 'secret')
  await page.getByRole('alert').getByText('请输入账号和密码。').waitFor()
  await expectSoundDragAreas(page)
  erp.fail({ status: 401, json: { message: `"错" \\ '误'` } }, { times: 1 })
  await page.getByText('记住我').click()
  await submit(' alice ', 'a+b c')
  await page.getByRole('alert').getByText(`"错" \\ '误'`).waitFor()
  expect(erp.requests.map(({ json }) => json)).toEqual([{ username: 'alice', password: 'a+b c' }])
  expect([await focused(), await password.inputValue()]).toEqual(['password', 'a+b c'])

  await submit('alice', erp.password)
  await expectOutcomes({ user: 'alice' })
  expect(await page.getByRole('button', { name: '正在登录…' }).isDisabled()).toBe(true)

  await page.evaluate(`localStorage.setItem('tovu-desktop-login-password', 'left over')`)
  await shell.evalMain('await cover()')
  await page.getByRole('status').getByText('正在初始化...').waitFor()
  await shell.evalMain('signIn()')
  await shell.window('user-login.html')
  expect([await account.inputValue(), await password.inputValue()]).toEqual(['alice', ''])
  await expect.poll(() => page.evaluate('history.length'), { ...SOON, message: 'no way back' }).toBe(1)
  expect(await stored()).toEqual({
    'tovu-desktop-login-remember-me': '1',
    'tovu-desktop-login-username': 'alice',
  })

  await page.getByText('记住我').click()
  await submit('bob', erp.password)
  await expectOutcomes({ user: 'alice' }, { user: 'bob' })
  expect(await stored()).toEqual({})
  expect((await shell.state()).windows).toMatchObject([{ id: window.id, title: '' }])
  expect(shell.output()).not.toContain(erp.password)
})

test('cancels every submission, acts on one at a time, and ends when the window closes', async (context) => {
  const { erp, shell, expectOutcomes } = await startSignIn(context)
  const window = await shell.window('user-login.html')
  erp.fail('hang')
  await shell.evalMain(`globalThis.cancelled = []
    electron.BrowserWindow.getAllWindows()[0].webContents.on('will-navigate', (e) => cancelled.push(e.defaultPrevented))`)
  const queries = ['username=a&password=p&extra=1', 'username=b&password=p', 'username=c&password=p']
  for (const [index, query] of queries.entries()) {
    await shell.eval(window, `location.assign('tovu-user-login://submit?${query}')`)
    await expect.poll(() => shell.evalMain('return cancelled'), SOON).toEqual(Array(index + 1).fill(true))
  }
  await expect.poll(() => erp.requests, SOON).not.toEqual([])
  await shell.close(window)
  await expectOutcomes({ user: null })
  expect(erp.requests.map(({ json }) => json)).toEqual([{ username: 'b', password: 'p' }])
})

test('brings the form back when its page dies, and carries on the sign-in that was running', async (context) => {
  const answers: ServerResponse[] = []
  const slowErp = await serve((_request, response) => answers.push(response))
  const { erp, shell, expectOutcomes } = await startSignIn(context, { ERP_ROOT: slowErp.origin })
  const window = await shell.window('user-login.html')
  const shown = () => shell.eval(window, 'document.forms[0].innerText').catch(String)
  const dieDuringSignIn = async () => {
    await shell.eval(window, `location.assign('tovu-user-login://submit?username=alice&password=secret')`)
    await expect.poll(() => answers, SOON).toHaveLength(1)
    await shell.crash(window)
    await expect.poll(shown, SOON).toContain('正在登录…')
    return answers.pop()
  }

  ;(await dieDuringSignIn())?.writeHead(401).end('{ "message": "wrong" }')
  await expect.poll(shown, SOON).toContain('wrong')
  const session = { valid: true, token: erp.issueToken('alice'), userName: 'alice' }
  ;(await dieDuringSignIn())?.end(JSON.stringify(session))
  await expectOutcomes({ user: 'alice' })
})

test('gives up on a form that keeps dying until someone turns to the window', async (context) => {
  const { shell } = await startSignIn(context)
  const window = await shell.window('user-login.html')
  // It dies before it has all its scripts. Every other death is reported later than the load that it breaks off.
  await shell.evalMain(`const [{ webContents }] = electron.BrowserWindow.getAllWindows()
    globalThis.deaths = 0
    const emit = webContents.emit.bind(webContents)
    webContents.emit = (...event) => event[0] === 'render-process-gone' && deaths % 2
      ? setImmediate(setImmediate, emit, ...event)
      : emit(...event)
    webContents.on('render-process-gone', () => deaths++)
    webContents.session.webRequest.onBeforeSendHeaders(({ resourceType }, proceed) =>
      resourceType === 'script' ? webContents.forcefullyCrashRenderer() : proceed({}))
    webContents.forcefullyCrashRenderer()`)
  await expect.poll(() => shell.evalMain('return deaths'), SOON).toBe(4)
  await shell.evalMain(`const [{ webContents }] = electron.BrowserWindow.getAllWindows()
    webContents.session.webRequest.onBeforeSendHeaders(null)`)
  await shell.focus()
  expect(await shell.until(({ windows }) => windows[0])).toMatchObject({ crashed: true, loading: false })
  await shell.focus(window)
  await expect.poll(() => shell.eval(window, 'document.forms.length').catch(String), SOON).toBe(1)
})

test("shows the form although the last user's page navigates as it is being left", async (context) => {
  const { erp, shell, expectOutcomes } = await startSignIn(context)
  const window = await shell.window('user-login.html')
  await shell.eval(
    window,
    `location.assign('tovu-user-login://submit?username=alice&password=${erp.password}')`,
  )
  await expectOutcomes({ user: 'alice' })
  const host = await serve((_request, response) => response.end('Private'))
  // No further document arrives before the page has navigated.
  await shell.evalMain(`const { webContents } = electron.BrowserWindow.getAllWindows()[0]
    await webContents.loadURL('${host.origin}')
    const navigated = new Promise((resolve) => webContents.once('will-navigate', resolve))
    webContents.session.webRequest.onBeforeSendHeaders((_details, proceed) => navigated.then(() => proceed({})))
    await webContents.executeJavaScript(
      "addEventListener('beforeunload', () => setTimeout(() => location.assign('corp://sign-out')), { once: true })")
    signIn()`)
  await shell.window('user-login.html')
})

test('shows the form where a hidden window is never ready to show', async (context) => {
  const { shell } = await startSignIn(context, { XDG_SESSION_TYPE: 'wayland' })
  await shell.until(({ windows }) => windows[0]?.visible)
})

test('fails when the page does not load, instead of passing for a closed window', async (context) => {
  const { expectOutcomes } = await startSignIn(context, { MISSING_PAGE: '1' })
  await expectOutcomes({ error: 'ERR_FILE_NOT_FOUND' })
})
