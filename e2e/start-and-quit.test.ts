/*
 * Runs the desktop application as a process of its own and checks how it comes up, comes back and
 * ends, by its exit codes, windows, output and the files it leaves. Each test makes its own
 * Machine, so no state passes between them. Those that need a running application call `start`,
 * while `launch` serves where the process may end by itself, as with an export, a second launch or
 * a failure. After a restart, the first shell's `exited` tells of the old process, and `healthy`
 * waits for the application to be up again.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { SHELL_EXECUTABLE } from 'stand-in-shell/client'
import { expect, test, vi } from 'vitest'
import { outputPath } from '../desktop/src/base/package-paths.ts'
import { temporaryFolder, writeFiles } from '../desktop/testing/files.ts'
import { confirm, Machine, PATIENTLY, pageOf, press, WEB_CLIENT } from './machine.ts'

/**
 * Compared as a whole and in order, so an added, missing or swapped stage fails the test.
 * `runtime-bootstrap` is completed twice: before a profile is selected and again after it is
 * composed.
 */
const STAGES = [
  'platform-ready',
  'shell-environment',
  'runtime-bootstrap',
  'profile-selection',
  'profile-composition',
  'runtime-bootstrap',
  'host-boot',
  'renderer-startup',
  'health-commit',
]

// The rows cover both platforms with and without isolation, and each platform gets both signals.
// SIGINT ends with 130, which is 128 plus its number 2, whereas SIGTERM counts as an ordinary quit
// with 0.
test.for([
  { platform: 'linux', isolated: '1', mode: 'compatibility', signal: 'SIGINT', code: 130 },
  { platform: 'linux', isolated: '0', mode: 'compatibility', signal: 'SIGTERM', code: 0 },
  { platform: 'darwin', isolated: '1', mode: 'advanced', signal: 'SIGTERM', code: 0 },
  { platform: 'darwin', isolated: '0', mode: 'advanced', signal: 'SIGINT', code: 130 },
] as const)(
  'starts healthy as $platform with isolation $isolated, and leaves nothing after $signal',
  async (row, context) => {
    const machine = new Machine(context, {
      platform: row.platform,
      env: { TOVU_DESKTOP_ISOLATED_HOST: row.isolated },
    })
    const shell = await machine.start()

    expect(await shell.window(WEB_CLIENT)).toMatchObject({
      visible: true,
      url: expect.stringContaining(`mode=${row.mode}`),
    })
    const completed = machine.lifecycle().filter(({ eventName }) => eventName === 'startup.stage.completed')
    expect(completed.map(({ stageId }) => stageId)).toEqual(STAGES)
    // There is a Host to be found exactly when isolation is on.
    expect(machine.host() !== undefined).toBe(row.isolated === '1')

    shell.process.kill(row.signal)
    expect(await shell.exited).toMatchObject({ code: row.code })
    await machine.allEnded()
    expect(machine.read('crash-evidence/active-run.json')).toBe('')
    // Matches inside words and in any case, so even a harmless line such as "0 failures" would
    // break this.
    expect(shell.output()).not.toMatch(/fail|error/i)
  },
)

test('closing hides the window, and launching again brings it back under the same Host', async (context) => {
  const machine = new Machine(context)
  const shell = await machine.start()
  // Taken before the window is closed, so that the comparison at the end can tell the same Host
  // from a new one.
  const host = machine.host()
  await shell.close(await shell.window(WEB_CLIENT))
  await shell.until(({ windows }) => !windows[0]?.visible)

  // The second process only hands over to the first, and so ends by itself with 0.
  expect(await (await machine.launch()).exited).toMatchObject({ code: 0 })
  await shell.until(({ windows }) => windows[0]?.visible)
  expect(machine.host()).toEqual(host)
})

test.for([
  { platform: 'linux', launch: `'second-instance', {}, [process.execPath, ...process.argv.slice(1)]` },
  { platform: 'darwin', launch: `'activate', {}, false` },
] as const)('a launch right after Quit starts the application again, as $platform', async (row, context) => {
  const machine = new Machine(context, { platform: row.platform })
  const shell = await machine.start()
  // The row's text is spliced in as the arguments of `emit`. Quit and launch happen in one turn,
  // so the launch arrives before the process can be gone, and the timeout lets this evaluation
  // return first.
  await shell.evalMain(`setTimeout(() => { electron.app.quit(); electron.app.emit(${row.launch}) })`)
  expect(await shell.exited).toMatchObject({ code: 0 })
  await machine.healthy(shell)
})

test('restarts into a profile made from the tray, with the same private commands and .env read anew', async (context) => {
  const machine = new Machine(context)
  writeFiles(machine.tovuHome, { '.env': 'FROM_FILE=before' })
  const shell = await machine.start()
  // Looks the Host up anew on each call, because the restart replaces it.
  const commandFolder = () => machine.host()?.env.PATH?.split(':')[0]
  const before = commandFolder()
  expect(before).toContain(join(machine.userData, 'runtime-commands'))
  expect(existsSync(`${before}/pnpm`)).toBe(true)
  // Changed while the application runs, so the new value can reach the Host only through the
  // restart.
  writeFiles(machine.tovuHome, { '.env': 'FROM_FILE=after' })

  await shell.tray('Profile: desktop', 'New Profile…')
  await (await pageOf(shell, 'profile-create.html')).getByRole('textbox').fill('工作 1')
  await press(shell, 'profile-create', 'Create Profile')
  await confirm(shell, 'Restart')

  await machine.healthy(shell)
  expect((await shell.state()).tray.map(({ label }) => label)).toContain('Profile: 工作 1')
  expect(commandFolder()).toBe(before)
  expect(machine.host()?.env.FROM_FILE).toBe('after')
  expect(shell.output()).not.toContain('did not shut down cleanly')
})

test('uses the data folder of the earlier name, moves it as soon as the system lets it, and exports it without starting', async (context) => {
  const machine = new Machine(context)
  const legacy = join(machine.home, '.config/Tovu Desktop')
  writeFiles(legacy, { kept: 'old state' })
  // As Windows does while the earlier release runs.
  vi.stubEnv(
    'NODE_OPTIONS',
    `--import=${import.meta.resolve('../desktop/testing/fixtures/passing-refusals.js')}`,
  )
  vi.stubEnv('HELD', '^renameSync .*Tovu Desktop$')
  // Used under two different obstacles. Each time the export has to succeed inside the old folder,
  // beside `kept`, without creating the new one.
  const exportInPlace = async () => {
    expect(await (await machine.launch('--export-diagnostics')).exited).toMatchObject({ code: 0 })
    expect([readdirSync(legacy), existsSync(machine.userData)]).toEqual([
      expect.arrayContaining(['diagnostics', 'kept']),
      false,
    ])
  }
  await exportInPlace()

  // The refusals end here, so that from now on the lock alone holds the folder in place.
  vi.stubEnv('NODE_OPTIONS', undefined)
  // As on macOS, where it could be moved under a running application.
  const lock = join(legacy, 'SingletonLock')
  // The link's target has the form of host name and process id. The id is that of this test, which
  // is alive, so the lock looks held.
  symlinkSync(`computer.local-${process.pid}`, lock)
  await exportInPlace()

  rmSync(lock)
  // The new folder exists already but is empty, and that must not prevent the move.
  mkdirSync(machine.userData)
  const shell = await machine.launch('--export-diagnostics')
  expect(await shell.exited).toMatchObject({ code: 0 })
  await expect.poll(() => existsSync(shell.output().trim()), PATIENTLY).toBe(true)
  // Reading `kept` at the new place proves the move, and the empty lifecycle proves that the
  // export did not start the application.
  expect([machine.read('kept'), machine.lifecycle()]).toEqual(['old state', []])
})

test('ends with status 1 when neither stream takes the path of the exported archive', async (context) => {
  // Every write to `/dev/full` fails as on a full disk, and `2>&1` sends the error stream there
  // too. Thanks to `exec` the exit status is the application's own.
  const folder = temporaryFolder({
    full: `#!/bin/sh\nexec '${SHELL_EXECUTABLE}' '${outputPath('main.js')}' "$@" >/dev/full 2>&1\n`,
  })
  const executable = join(folder, 'full')
  chmodSync(executable, 0o755)
  const shell = await new Machine(context, { executable }).launch('--export-diagnostics')
  expect(await shell.exited).toMatchObject({ code: 1 })
})

test('ends with one line and status 1 when it fails before the platform is ready', async (context) => {
  const machine = new Machine(context)
  writeFiles(machine.userData, { identity: 'a file where a folder belongs' })
  const shell = await machine.launch()

  // The platform may have become ready meanwhile, in which case the bare Assistant asks first.
  await shell.window('recovery.html').then(
    (window) => shell.close(window),
    () => {},
  )
  // Reached with or without the Assistant's window; closing it must lead to the same status.
  expect(await shell.exited).toMatchObject({ code: 1 })
  expect(shell.output()).toContain('fatal launcher failure')
})
