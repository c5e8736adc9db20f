// The computer gets and loses addresses, as with Wi-Fi, a VPN or a docking station that connects at log-on.
import { spawnSync } from 'node:child_process'
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { SHELL_EXECUTABLE } from 'stand-in-shell/client'
import { expect, type TestContext, test } from 'vitest'
import { outputPath } from '../desktop/src/base/package-paths.ts'
import { temporaryFolder, writeFiles } from '../desktop/testing/files.ts'
import { withPlugin } from '../desktop/testing/host.ts'
import { Machine, PATIENTLY } from './machine.ts'

/** Its links get no address by themselves, which would be a change, too. */
const IN_ITS_OWN_NETWORK = `#!/bin/sh
exec unshare --net sh -c '
  ip link set lo up && ip link add office type veth peer name socket &&
    ip link set office addrgenmode none up && ip link set socket addrgenmode none up
  exec "$0" "$@"' '${SHELL_EXECUTABLE}' '${outputPath('main.js')}' "$@"
`

const CHANGES = `for change in 1 2 3 4 5
do
  ip address add 192.0.2.1/24 dev office; sleep 0.04
  ip address delete 192.0.2.1/24 dev office; sleep 0.04
done`
const CHANGE_NETWORK = `spawn('sh', ['-c', ${JSON.stringify(CHANGES)}], { stdio: 'ignore' })`

/** A computer whose Host has this plugin, in which `spawn` is at hand. */
function machineWithNetwork(context: TestContext, plugin: string): Machine {
  const { status } = spawnSync('unshare', ['--net', 'ip', 'link', 'add', 'type', 'veth'])
  if (status !== 0) context.skip('no right to make a network')
  const executable = join(temporaryFolder({ application: IN_ITS_OWN_NETWORK }), 'application')
  chmodSync(executable, 0o700)
  const machine = new Machine(context, { executable })
  const body = `const { spawn } = await import('node:child_process')\n${plugin}`
  writeFiles(machine.tovuHome, withPlugin(body, ['webServer']))
  return machine
}

test('a start survives a network that changes while the page loads', async (context) => {
  const machine = machineWithNetwork(
    context,
    `let served = 0
    ctx.on('webserver/index-inject', () => {
      // The sign-in before the page is served one, too.
      if (++served === 2) ${CHANGE_NETWORK}
    })`,
  )
  await machine.start()
})

/** Its style sheet is refused, and its picture never comes. */
const IMPERFECT_PAGE = `
  function addStyles(href) {
    const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', href })
    document.head.append(link)
    return new Promise((done) => { link.onerror = () => done('lost') })
  }
  void addStyles('/plain.css')
  new Image().src = '/held'`

test('a healthy page is loaded again only when a reload has lost it', async (context) => {
  const machine = machineWithNetwork(
    context,
    `const plain = { 'content-type': 'text/plain', 'x-content-type-options': 'nosniff' }
    const answers = { '/held'() {}, '/plain.css': (_request, response) => response.writeHead(200, plain).end() }
    for (const [path, handler] of Object.entries(answers)) ctx.webServer.register({ kind: 'exact', path, handler })
    let served = 0
    ctx.on('webserver/index-inject', (table) => {
      const text = 'window.served = ' + ++served + ${JSON.stringify(IMPERFECT_PAGE)}
      table.push({ kind: 'script', placement: 'head', text })
    })`,
  )
  const shell = await machine.launch()
  expect((await machine.outcome(shell)).details).toMatchObject({ rendererStatus: 'healthy' })
  const [window = 0] = (await shell.state()).windows
  const read = (name: string) => shell.eval(window, name).catch(() => 'no page')
  const changeNetwork = () =>
    shell.evalMain(
      `const { spawn } = process.getBuiltinModule('node:child_process')
      await new Promise((done) => ${CHANGE_NETWORK}.on('exit', done))`,
    )
  expect(await read('served')).toBe(2)

  // Chromium drops only what waits for a connection. A page has six, which these get a moment to take.
  await shell.eval(
    window,
    `window.typed = 'a letter'
    for (let held = 0; held < 6; held++) fetch('/held?' + held).catch(() => {})
    window.late = addStyles('/late.css')
    new Promise((done) => setTimeout(done, 500))`,
  )
  await changeNetwork()
  expect(await read('late')).toBe('lost')
  await delay(500)
  expect(await read('typed')).toBe('a letter')

  await shell.evalMain('electron.BrowserWindow.getAllWindows()[0].webContents.reload()')
  await changeNetwork()
  await expect.poll(() => read('served'), PATIENTLY).toBe(3)
  // The watchdog would have brought it back as well, but seconds later.
  expect(shell.output()).not.toContain('automatic renderer recovery')
})
