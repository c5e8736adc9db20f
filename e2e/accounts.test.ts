import { join } from 'node:path'
import { ERP_PATHS } from 'stand-in-services/erp'
import { expect, test } from 'vitest'
import { writeDesktopLoginMemory } from '../desktop/src/account/login-memory.ts'
import { writeFiles } from '../desktop/testing/files.ts'
import { confirm, PATIENTLY, pageOf, press, WEB_CLIENT } from './machine.ts'
import { ask, office, signIn, signOut } from './office.ts'

test('two people share one window in turn, each in their own home and under their own name in the audit', async (context) => {
  const { machine, erp } = await office(context, 'darwin')
  const audited = (name: string) =>
    JSON.stringify(erp.auditEvents.filter(({ userName }) => userName === name))
  const shell = await machine.launch()
  const alice = await signIn(machine, shell, erp, 'alice')
  const { pid, windows } = await shell.state()
  await ask(alice, 'the payroll of Alice')
  await expect.poll(() => audited('alice'), PATIENTLY).toContain('the payroll of Alice')

  await signOut(alice)
  const bob = await signIn(machine, shell, erp, 'bob')
  // The same process and the same single window as under Alice: the switch replaces neither.
  expect(await shell.state()).toMatchObject({ pid, windows: [{ id: windows[0]?.id }] })
  expect(machine.host()?.env.TOVU_HOME).toBe(join(machine.home, 'dravel', 'bob'))
  expect(JSON.parse(machine.read('data-directory/state.json')).activeHome).toBe(
    join(machine.home, 'dravel', 'bob'),
  )

  // The audit is down while Bob asks. `refused` marks where the request log stood, so the poll
  // below sees only later requests. Recovery waits until one has carried his text, and the event
  // that then arrives shows that the failure did not lose it.
  erp.fail('drop', { path: ERP_PATHS.audit })
  const refused = erp.requests.length
  await ask(bob, 'the report of Bob')
  expect(await bob.locator('#root').textContent()).not.toContain('Alice')
  await expect
    .poll(() => erp.requests.slice(refused).some(({ body }) => body.includes('the report of Bob')), PATIENTLY)
    .toBe(true)
  erp.recover()
  await expect.poll(() => audited('bob'), PATIENTLY).toContain('the report of Bob')
  expect(audited('bob')).not.toContain('Alice')
  expect(shell.output()).not.toContain('did not shut down cleanly')
})

test('a restart remembers the user without inheriting their token, and signing out still works after it', async (context) => {
  const { machine, erp } = await office(context, 'darwin')
  const shell = await machine.launch()
  const first = await signIn(machine, shell, erp, 'alice')
  // `void` keeps `evaluate` from waiting for the response, so the test can go on to confirm the
  // restart.
  await first.evaluate(
    () =>
      void fetch('/api/desktop/restart', {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: '{}',
      }),
  )
  await confirm(shell, 'Restart')
  // Waits for the restarted app to be healthy, so that the environment read next is not that of
  // the Host before it.
  await machine.healthy(shell)
  expect(machine.host()?.env).not.toHaveProperty('TOVU_DESKTOP_LOGIN_TOKEN')

  const second = await pageOf(shell, WEB_CLIENT)
  await ask(second, 'still me')
  await signOut(second)
  await shell.close(await shell.window('user-login.html'))
  await machine.allEnded()
  expect([machine.read('user-login/state.json'), machine.read('crash-evidence/active-run.json')]).toEqual([
    '',
    '',
  ])
})

test('a switch of users while the page is still starting boots the new user, not the Assistant', async (context) => {
  const { machine, erp } = await office(context, 'linux')
  const report = { userKey: 'bob', userName: 'bob', signedIn: true, token: erp.issueToken('bob') }
  // A plugin of Alice's that reports Bob from the page's head, and then keeps the page from ever starting.
  const script = `fetch('/api/desktop/user-session', { method: 'POST', headers: { 'content-type': 'application/json' },
    body: ${JSON.stringify(JSON.stringify(report))} }); document.write('<plaintext>')`
  // The report is encoded in layers: as the JSON body, as a string literal within the script, and
  // with the whole script as a literal in the plugin's source.
  writeFiles(join(machine.home, 'dravel', 'alice'), {
    'korvel.patch.yml': `- insert:\n    - { id: early, name: ${join(machine.home, 'dravel/alice/early.mjs')} }\n`,
    'early.mjs': `export const apply = (ctx) => void ctx.on('webserver/index-inject', (rows) =>
      rows.push({ kind: 'script', placement: 'head', text: ${JSON.stringify(script)} }))`,
  })
  // Written before the launch, so that the app starts as Alice, in the home with the plugin,
  // without a login.
  await writeDesktopLoginMemory(machine.userData, { userKey: 'alice' })

  const shell = await machine.launch()
  await shell.until(() => machine.host()?.env.TOVU_HOME === join(machine.home, 'dravel', 'bob'))
  // Searches the whole lifecycle record, which is sound because Alice's page never gets far enough
  // to be healthy.
  await shell.until(() => machine.lifecycle().some(({ details }) => details.rendererStatus === 'healthy'))
  expect((await shell.state()).windows).toMatchObject([{ url: expect.stringMatching(WEB_CLIENT) }])
})

test('a first start without an ERP address explains itself in the Assistant', async (context) => {
  const { machine } = await office(context, 'linux', { DESKTOP_OFFICIAL_API_BASE_URL: ' ' })
  const shell = await machine.launch()
  await (await pageOf(shell, 'recovery.html')).getByText('is required for first-login').waitFor()
  await press(shell, 'recovery', 'Quit')
  // Leaving through the Assistant still counts as a failed start, hence code 1 and not 0.
  expect(await shell.exited).toMatchObject({ code: 1 })
})
