// What a plugin's page can do to the application, and to the system around it.
import { expect, test } from 'vitest'
import { writeFiles } from '../desktop/testing/files.ts'
import { withPlugin } from '../desktop/testing/host.ts'
import { serve } from '../desktop/testing/http.ts'
import { Machine, PATIENTLY, WEB_CLIENT } from './machine.ts'
import { office, signIn, signOut } from './office.ts'

/**
 * The marker lives on the page's window object, so it reads as undefined once another document has
 * taken the page's place. The listener goes with it, which is why the text is evaluated again for
 * each new page.
 */
const OBJECT = `window.objecting = true; addEventListener('beforeunload', (event) => event.preventDefault())`

test('a page that objects to being left stops neither a sign-out, a switch of users nor quitting', async (context) => {
  const { machine, erp } = await office(context, 'darwin')
  const shell = await machine.launch()
  const alice = await signIn(machine, shell, erp, 'alice')
  await alice.evaluate(OBJECT)
  await signOut(alice)
  await signIn(machine, shell, erp, 'bob')

  const window = await shell.window(WEB_CLIENT)
  const report = { userKey: 'alice', userName: 'alice', signedIn: true, token: erp.issueToken('alice') }
  // The report is stringified twice: once into the JSON of the body, and once more into a string
  // literal for the evaluated source. `void` keeps the evaluation from waiting for an answer that
  // the page may not live to see.
  await shell.eval(
    window,
    `${OBJECT}; void fetch('/api/desktop/user-session', { method: 'POST',
      headers: { 'content-type': 'application/json' }, body: ${JSON.stringify(JSON.stringify(report))} })`,
  )
  await machine.healthy(shell)
  expect(await shell.eval(window, 'window.objecting')).toBeUndefined()

  await shell.eval(window, OBJECT)
  await shell.evalMain('electron.app.quit()')
  expect(await shell.exited).toMatchObject({ code: 0 })
})

test('a page that objects to being left is reloaded all the same', async (context) => {
  const machine = new Machine(context, { platform: 'darwin' })
  const shell = await machine.start()
  const window = await shell.window(WEB_CLIENT)
  await shell.eval(
    window,
    `${OBJECT}; void fetch('/api/desktop/developer/reload', { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' })`,
  )
  // An evaluation can fail while the page is being replaced. `catch(String)` turns that into a
  // text, which is not undefined, so the polling goes on.
  await expect.poll(() => shell.eval(window, 'window.objecting').catch(String), PATIENTLY).toBeUndefined()
})

test('a page that waits for ever for a picture is neither taken away nor reloaded again', async (context) => {
  // Takes requests and never answers, so the picture keeps the page loading for good.
  const { origin: silent } = await serve(() => {})
  const machine = new Machine(context)
  const picture = {
    kind: 'script',
    placement: 'body',
    text: `window.picture = new Image(); picture.src = '${silent}'`,
  }
  const plugin = `ctx.on('webserver/index-inject', (table) => table.push(${JSON.stringify(picture)}))`
  writeFiles(machine.tovuHome, withPlugin(plugin))
  const shell = await machine.launch()
  // Health must not depend on the page having finished loading.
  expect((await machine.outcome(shell)).details).toMatchObject({ rendererStatus: 'healthy' })

  const [window] = (await shell.state()).windows
  await shell.crash(window ?? 0)
  await expect.poll(() => shell.output(), PATIENTLY).toContain('automatic renderer recovery healthy')
  expect(shell.output()).not.toContain('recovery attempt 2')
  // Still loading after the recovery, so one attempt was enough although the picture never came.
  expect((await shell.state()).windows).toMatchObject([{ loading: true }])
})

test("neither a frame nor the sign-in form starts a handler of the system's, other than for mail", async (context) => {
  const { machine, erp } = await office(context, 'linux')
  const shell = await machine.launch()
  const window = await shell.window('user-login.html')
  // Not awaited yet, because the test has to act in the middle of the sign-in.
  const signedIn = signIn(machine, shell, erp, 'alice')
  // The ERP has answered, and the Host's page is not there yet: nobody listens to the form.
  await shell.until(() => machine.read('user-login/state.json') !== '')
  await shell.eval(window, `location.assign('tovu-user-login://submit?username=alice&password=secret')`)
  await signedIn

  await shell.eval(
    window,
    `for (const src of ['ms-msdt:/id', 'smb://server/share', 'mailto:me@example.com'])
      document.body.append(Object.assign(document.createElement('iframe'), { src }))`,
  )
  await shell.until(({ opened }) => opened.includes('mailto:me@example.com'))
  // The mail link comes last of the three frames, so the others had their chance before the wait
  // above ended. The list also covers the form's own scheme from the earlier navigation.
  expect((await shell.state()).opened).toEqual(['mailto:me@example.com'])
})
