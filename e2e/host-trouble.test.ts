// A Host that is slow to stop, blocked or dead: no audit record is lost, and there is always a way out.
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Shell } from 'stand-in-shell/client'
import { expect, onTestFinished, type TestContext, test } from 'vitest'
import { succeeds } from '../desktop/src/contracts/attempt.ts'
import { testErp } from '../desktop/testing/erp.ts'
import { writeFiles } from '../desktop/testing/files.ts'
import { withPlugin } from '../desktop/testing/host.ts'
import { confirm, Machine, PATIENTLY } from './machine.ts'

const RUN_MARKER = 'crash-evidence/active-run.json'
/**
 * `numbers(3)` is 0, 1, 2. The plugin numbers its records the same way, so comparing with this
 * list shows a lost, repeated or misplaced record.
 */
const numbers = (length: number) => Array.from({ length }, (_, index) => index)

/** Makes 25 records on request. It never ends its stop, in which it makes ten more. */
const SLOW_PLUGIN = withPlugin(
  `const audit = ctx.sessionTelemetry
  let made = 0
  const record = (count) => {
    while (count--) audit.emit({ channel: 'test', time: made++, attributes: {} })
  }
  ctx.desktopRuntime.registerTrayItem({ group: 'tools', order: 1, label: () => 'Record', invoke() {
    process.env.TOVU_DESKTOP_LOGIN_TOKEN = 'token'
    record(25)
    audit.flush()
    console.log('recorded ' + made)
  } })
  ctx.effect(() => () => new Promise(() => setTimeout(record, 10, 10)))`,
  ['sessionTelemetry'],
)

/**
 * `Atomics.wait` stops the Host's whole thread for 20 ms at a time, so no message or timer gets
 * through until a file named `go-on` appears in its home. Once free, its stop still takes 300 ms.
 */
const BLOCKING_PLUGIN = withPlugin(
  `ctx.desktopRuntime.registerTrayItem({ group: 'tools', order: 1, label: () => 'Block', invoke() {
    console.log('blocked')
    while (!process.getBuiltinModule('fs').existsSync(process.env.TOVU_HOME + '/go-on'))
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20)
  } })
  ctx.effect(() => () => new Promise((resolve) => setTimeout(resolve, 300)))`,
)

const printed = (shell: Shell, text: string) => expect.poll(() => shell.output(), PATIENTLY).toContain(text)

/** Of 50 records, half are in an upload that the ERP never answers, and half behind it. */
async function withUnsentRecords(context: TestContext, env?: NodeJS.ProcessEnv) {
  const erp = await testErp()
  erp.fail('hang')
  const machine = new Machine(context, { env: { DESKTOP_OFFICIAL_API_BASE_URL: erp.root, ...env } })
  writeFiles(machine.tovuHome, SLOW_PLUGIN)
  const shell = await machine.start()
  await shell.tray('Record')
  // The first 25 records must be under way before the next 25 are made, or both halves could
  // travel in one upload.
  await expect.poll(() => erp.requests, PATIENTLY).toHaveLength(1)
  await shell.tray('Record')
  await printed(shell, 'recorded 50')
  // Reads the records still on disk, file by file in name order, and keeps the numbers of the
  // plugin's own. Records from other channels become empty lists, which `flatMap` drops.
  const spooled = () =>
    globSync(join(machine.tovuHome, 'agent-audit-spool', '*.json'))
      .sort()
      .flatMap((path) => JSON.parse(readFileSync(path, 'utf8')))
      .flatMap(({ record }) => (record.channel === 'test' ? record.time : []))
  return { machine, shell, spooled }
}

async function withBlockedHost(context: TestContext) {
  const machine = new Machine(context)
  writeFiles(machine.tovuHome, BLOCKING_PLUGIN)
  const shell = await machine.start()
  const pid = Number(machine.host()?.pid)
  // A blocked Host cannot react to a polite signal, so a test that fails halfway must kill it. The
  // process id is taken before the block, and the kill is skipped once no Host is recorded.
  onTestFinished(() => void (machine.host() && succeeds(() => process.kill(pid, 'SIGKILL'))))
  await shell.tray('Block')
  await printed(shell, 'blocked')
  return { machine, shell, pid }
}

// The records must survive in both modes; only the exit code differs.
test.for([
  { isolated: '1', code: 0 },
  { isolated: '0', code: 1 },
])(
  'a plugin that holds up the quit costs no audit record, with isolation $isolated',
  async (row, context) => {
    const { machine, shell, spooled } = await withUnsentRecords(context, {
      TOVU_DESKTOP_ISOLATED_HOST: row.isolated,
    })
    await shell.tray('Quit')
    expect(await shell.exited).toMatchObject({ code: row.code })
    await machine.allEnded()
    // Twice 25 records on request and the ten made during the stop.
    expect(spooled()).toEqual(numbers(60))
  },
)

test.for(['SIGTERM', 'SIGINT'] as const)(
  '%s to both processes costs no audit record',
  async (signal, context) => {
    const { machine, shell, spooled } = await withUnsentRecords(context)
    // The Host is signalled first and has to be gone before the main process hears anything, which
    // shows that it ends by itself. Its exit code is null because a signal ended it.
    process.kill(Number(machine.host()?.pid), signal)
    // It needs nobody's help to end.
    await printed(shell, 'Tovu Host exited (null)')
    shell.process.kill(signal)
    await machine.allEnded()
    // The ten records from the plugin's stop are not expected here, only the 50 made before the
    // signal.
    expect(spooled()).toEqual(numbers(50))
  },
)

test('the end of a Windows session stops the Host and counts as a clean end', async (context) => {
  const { machine, shell, spooled } = await withUnsentRecords(context)
  const raise = (name: string) => `for (const window of electron.BrowserWindow.getAllWindows())
    window.emit('${name}', { preventDefault: () => console.log('held up') })`
  // The hidden extra window makes the event arrive more than once, as it does with several windows
  // open.
  await shell.evalMain(`new electron.BrowserWindow({ show: false }); ${raise('query-session-end')}`)
  await expect.poll(spooled, PATIENTLY).toEqual(numbers(60))
  // A session end that was merely asked about can still be called off, so the run must not count
  // as cleanly ended yet.
  expect(machine.read(RUN_MARKER)).not.toBe('')

  // The kill follows in the same script, so the marker has to be cleared before the event's
  // listeners return. The script's own answer is lost with the process, hence the `catch`.
  await shell.evalMain(`${raise('session-end')}; process.kill(process.pid, 'SIGKILL')`).catch(() => {})
  await machine.allEnded()
  expect(machine.read(RUN_MARKER)).toBe('')
  expect(shell.output()).not.toContain('held up')
})

test('Quit, however often chosen, ends a blocked Host and then the application', async (context) => {
  const { machine, shell } = await withBlockedHost(context)
  // The main process must still be able to open and close a dialog while the Host is blocked.
  await shell.tray('Export Diagnostics…')
  await confirm(shell, 'Cancel')

  for (const _ of numbers(3)) await shell.tray('Quit')
  await printed(shell, 'could not pass on the quit request')
  expect(await shell.exited).toMatchObject({ code: 0 })
  expect(machine.host()).toBeUndefined()
})

test('a launch after Quit starts the application again, although a blocked Host holds up the quit', async (context) => {
  const { machine, shell } = await withBlockedHost(context)
  await shell.tray('Quit')
  // Emits in the running application the event that Electron raises there for a second launch. The
  // old process still exits with 0, and `machine.healthy` then waits for its successor.
  await shell.evalMain(`electron.app.emit('second-instance', {}, process.argv)`)
  expect(await shell.exited).toMatchObject({ code: 0 })
  await machine.healthy(shell)
})

test('a Host that passes the quit on too late still gets its orderly stop', async (context) => {
  const { machine, shell } = await withBlockedHost(context)
  await shell.tray('Quit')
  await printed(shell, 'could not pass on the quit request')
  // Releases the Host after the main process has already reported that the request did not get
  // through.
  writeFiles(machine.tovuHome, { 'go-on': '' })
  expect(await shell.exited).toMatchObject({ code: 0 })
  expect(machine.host()).toBeUndefined()
})

test('a second Ctrl-C leaves no blocked Host behind', async (context) => {
  const { machine, shell, pid } = await withBlockedHost(context)
  // A terminal sends Ctrl-C to both processes, so both get the signal here.
  process.kill(pid, 'SIGINT')
  shell.process.kill('SIGINT')
  // The timer lets `evalMain` get its answer before the signal arrives. The exit code 130 is 128
  // plus 2, the number of SIGINT.
  await shell.evalMain(`setTimeout(() => process.kill(process.pid, 'SIGINT'))`)
  expect(await shell.exited).toMatchObject({ code: 130 })
  await machine.allEnded()
})

test('a second quit request leaves no Host behind that blocks while it stops', async (context) => {
  const machine = new Machine(context, { platform: 'darwin' })
  // The stop first yields for 50 ms and then blocks the thread for two minutes, so the Host is
  // already stopping when it goes deaf.
  const plugin = `ctx.effect(() => async () => {
    await new Promise((resolve) => setTimeout(resolve, 50))
    console.log('blocked')
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 120_000)
  })`
  writeFiles(machine.tovuHome, withPlugin(plugin))
  const shell = await machine.start()
  await shell.evalMain('electron.app.quit()')
  await printed(shell, 'blocked')
  await shell.evalMain('setTimeout(() => electron.app.quit())')
  await machine.allEnded()
})

test('after a Host crash the user is told, and the tray offers what still works', async (context) => {
  const machine = new Machine(context, { platform: 'darwin' })
  const shell = await machine.start()
  await shell.until(({ windows }) => windows[0]?.focused)
  process.kill(Number(machine.host()?.pid), 'SIGKILL')
  // The callback returns the state itself, so the tray examined below belongs to the moment when
  // the notification was there.
  const { tray } = await shell.until(
    (state) => state.notifications.some(({ body }) => body.startsWith('Tovu Host exited')) && state,
  )
  // Exactly these two entries may be disabled; everything else in the tray must stay usable
  // without a Host.
  expect(tray.filter(({ enabled }) => !enabled).map(({ label }) => label)).toEqual([
    'Profile: desktop',
    'Check for Updates…',
  ])

  await shell.tray('Export Diagnostics…')
  await confirm(shell, 'Export')
  await shell.until(({ opened }) => opened.some((path) => path.endsWith('.zip')))
  await shell.tray('Open Tovu Terminal')
  await expect
    .poll(() => globSync(join(machine.userData, 'cli/*/welcome.command')), PATIENTLY)
    .toHaveLength(1)

  // A dead Host must not turn a normal quit into a failure.
  await shell.tray('Quit')
  expect(await shell.exited).toMatchObject({ code: 0 })
  await machine.allEnded()
})
