/*
 * Launches the shell executable as a process of its own and checks what shows outside: exit
 * status, printed lines, files, child processes, and what functions run in its main process
 * return. `startFixture` gives a shell that can be controlled and is stopped when the test
 * finishes; `runShell` serves launches that end by themselves. Launches that share a home meet the
 * same lock and stored data, so a test about either passes the first home on.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, symlinkSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../../desktop/testing/files.ts'
import { requireProgram } from '../../../desktop/testing/programs.ts'
import { FIXTURE, openWindow, PATIENTLY, startFixture } from '../testing/fixture-app.ts'
import { SHELL_EXECUTABLE } from './control/client.ts'
import { isRunning } from './process/liveness.ts'

/**
 * Blocks until the shell has exited, so it suits only launches that end without help. A variable
 * given as undefined is left out of the child's environment, even if the test process has it.
 */
function runShell(args: string[], env: NodeJS.ProcessEnv, cwd?: string) {
  return spawnSync(SHELL_EXECUTABLE, args, { env: { ...process.env, ...env }, cwd, encoding: 'utf8' })
}

test('presents itself as Electron, with the paths and the locale of its environment', async (context) => {
  const config = temporaryFolder()
  // LC_ALL and LC_MESSAGES would outrank LANG, so both are cleared to let LANG alone decide the
  // locale expected below.
  const env = { XDG_CONFIG_HOME: config, LANG: 'zh_CN.UTF-8', LC_ALL: undefined, LC_MESSAGES: undefined }
  const { shell, home, main } = await startFixture(context, { args: ['--flag'], env })

  expect(
    await main(({ app }) => ({
      pid: process.pid,
      argv: process.argv,
      electron: process.versions.electron,
      about: [app.getVersion(), app.isPackaged, app.getLocale()],
      paths: [app.getPath('home'), app.getPath('userData')],
    })),
  ).toEqual({
    pid: shell.process.pid,
    argv: [SHELL_EXECUTABLE, join(FIXTURE, 'main.js'), '--flag'],
    electron: createRequire(import.meta.url)('electron/package.json').version,
    about: ['1.2.3', false, 'zh-CN'],
    paths: [home, join(config, 'Fixture')],
  })
  // Only the owner may read or write the control socket.
  expect(permissions(shell.socket)).toBe(0o600)
  // The API object itself exists, and the error appears only when an unsupported member is used,
  // naming that member.
  await expect(main(({ app }) => app.getGPUFeatureStatus())).rejects.toThrow(
    'not implement app.getGPUFeatureStatus',
  )
  await expect(main(({ BrowserWindow }) => new BrowserWindow().setKiosk(true))).rejects.toThrow(
    'BrowserWindow.setKiosk',
  )
})

test('is plain Node for a script, with a message channel, workers and resolve hooks but no API', async (context) => {
  const folder = temporaryFolder({
    'child.mjs': `
      import { once } from 'node:events'
      import { registerHooks } from 'node:module'
      import { Worker } from 'node:worker_threads'
      registerHooks({ resolve: (name, context, next) => next(name === 'alias' ? 'node:os' : name, context) })
      const report = 'require("node:worker_threads").parentPort.postMessage([process.platform, process.execPath])'
      process.send({
        platform: (await import('alias')).platform(),
        execArgv: process.execArgv,
        api: await import('electron').catch((error) => error.code),
        worker: (await once(new Worker(report, { eval: true }), 'message'))[0],
      })`,
  })
  const { main } = await startFixture(context, {
    env: { STAND_IN_PLATFORM: 'darwin', DESKTOP_RUN_AS_SCRIPT: '1' },
  })

  const report = await main(
    (_electron, script) => {
      // This function travels as text and cannot reach the imports above, so it fetches the module
      // from the process itself.
      const child = process
        .getBuiltinModule('node:child_process')
        .spawn(process.execPath, ['--expose-internals', script], {
          env: { ...process.env, ELECTRON_RUN_AS_NODE: '1', PATH: '' },
          stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
        })
      // If the child ends without reporting, its exit code becomes the result, and the comparison
      // fails at once instead of waiting for the test to time out.
      return new Promise((resolve) => child.once('message', resolve).once('exit', resolve))
    },
    join(folder, 'child.mjs'),
  )
  // The platform comes through `alias`, so this also proves that the child's own resolve hook
  // works. The worker's answer shows that threads see the same platform and executable as the main
  // thread.
  expect(report).toEqual({
    platform: 'darwin',
    execArgv: ['--expose-internals'],
    api: 'ERR_MODULE_NOT_FOUND',
    worker: ['darwin', SHELL_EXECUTABLE],
  })
})

test('runs the application among its resources when it is laid out as a distribution', async (context) => {
  const folder = temporaryFolder()
  cpSync(SHELL_EXECUTABLE, join(folder, 'Product'))
  cpSync(FIXTURE, join(folder, 'resources', 'app'), { recursive: true })
  mkdirSync(join(folder, 'stand-in'))
  cpSync(import.meta.dirname, join(folder, 'stand-in', 'src'), { recursive: true })
  cpSync(join(import.meta.dirname, '..', 'package.json'), join(folder, 'stand-in', 'package.json'))
  symlinkSync(process.execPath, join(folder, 'stand-in', 'node'))

  // An explicit undefined replaces the default main script of `startFixture`, because the options
  // are spread after it. The shell must then find the application by its place, and `argv` holds
  // the executable alone.
  const { main } = await startFixture(context, { executable: join(folder, 'Product'), main: undefined })
  expect(await main(({ app }) => [app.isPackaged, process.resourcesPath, ...process.argv])).toEqual([
    true,
    join(folder, 'resources'),
    join(folder, 'Product'),
  ])
})

test('says in one line how to install a missing Chromium', () => {
  const { status, stderr } = runShell([FIXTURE], { PATH: '', STAND_IN_CHROMIUM: undefined })
  expect(status).toBe(1)
  // A dot does not match a line break, so the pattern admits exactly one line, with nothing before
  // or after it.
  expect(stderr).toMatch(/^Chromium was not found: .*apt-get install chromium.*\n$/)
})

test('hands a second launch to the first, and takes the lock over from a killed one', async (context) => {
  const first = await startFixture(context)
  await openWindow(first)
  const env = { HOME: first.home, STAND_IN_CONTROL: first.shell.socket }

  // The second launch prints the quit events but never `ready`, and ends with status 0. Its
  // arguments and working directory reach the first as a `second-instance` event.
  expect(runShell([FIXTURE, '--again'], env, first.home)).toMatchObject({
    status: 0,
    stdout: 'before-quit\nwill-quit\nquit\n',
  })
  await expect.poll(first.lines, PATIENTLY).toContain(`second-instance --again ${first.home}`)
  // The second launch was given the same control socket, so this checks that the first still
  // answers there.
  expect((await first.shell.state()).pid).toBe(first.shell.process.pid)

  // Collected while the shell lives, since nothing can be asked of it after SIGKILL. More than two
  // entries show that the browser's processes are among them, not just the main one.
  const pids = (await first.main(({ app }) => app.getAppMetrics().map(({ pid }) => pid))) as number[]
  expect(pids.length).toBeGreaterThan(2)
  first.shell.process.kill('SIGKILL')
  await first.shell.exited
  // The killed shell could not release its lock, so a start in the same home has to take it over.
  // The processes left behind must also disappear, which may take a while and is therefore polled.
  const next = await startFixture(context, { env: { HOME: first.home } })
  await openWindow(next)
  await expect.poll(() => pids.filter(isRunning), PATIENTLY).toEqual([])
})

test('quits in order, unless a window refuses to close', async (context) => {
  const app = await startFixture(context)
  await openWindow(app)
  await app.main(({ app, BrowserWindow }) => {
    // `once` refuses the first close only. That quit stops after `before-quit`, and the later
    // SIGTERM starts a second one that completes, hence two `before-quit` lines and a single
    // `closed` below.
    BrowserWindow.fromId(1)?.once('close', (event) => event.preventDefault())
    app.quit()
  })
  expect((await app.shell.state()).windows).toHaveLength(1)

  app.shell.process.kill('SIGTERM')
  // A null signal means that the process handled SIGTERM and exited by itself, instead of being
  // ended by it.
  expect(await app.shell.exited).toEqual({ code: 0, signal: null })
  await expect
    .poll(app.lines, PATIENTLY)
    .toEqual(['ready', 'did-finish-load', 'before-quit', 'before-quit', 'closed', 'will-quit', 'quit'])
  expect(existsSync(app.shell.socket)).toBe(false)
})

test('relaunches with its environment, and only persistent partitions remember', async (context) => {
  const app = await startFixture(context)
  const partitions = ['', 'persist:kept', 'memory']
  const swapStored = async (prefix: string) => {
    const stored = []
    for (const [index, partition] of partitions.entries()) {
      await openWindow(app, undefined, { webPreferences: { partition } })
      // Array elements are evaluated from left to right, so the first holds the value from before
      // the assignment. For `persist:kept` the first pass yields null and stores `first
      // persist:kept`, which the second pass then reads.
      const swap = `[localStorage.key1 ?? null, localStorage.key1 = '${prefix} ${partition}'][0]`
      stored.push(await app.shell.eval(index + 1, swap))
    }
    return stored
  }
  expect(await swapStored('first')).toEqual([null, null, null])

  await app.main(
    ({ app }, args) => {
      // Set while the application runs, so it reaches the next process only if the relaunch passes
      // on the current environment.
      process.env.CARRIED = 'over'
      app.relaunch({ args })
      // Put off so that this call can return before the process exits.
      setImmediate(() => app.exit(3))
    },
    [FIXTURE, '--relaunched'],
  )
  expect((await app.shell.exited).code).toBe(3)
  // The new process answers through the same `shell` object, so a changed process id is the sign
  // that the old one has been replaced.
  await app.shell.until(({ pid }) => pid !== app.shell.process.pid)

  expect(await app.main(() => [process.env.CARRIED, process.argv[2]])).toEqual(['over', '--relaunched'])
  expect(await swapStored('second')).toEqual(['first ', 'first persist:kept', null])
  // `app.exit` skips the quit events, unlike `app.quit`.
  expect(app.lines()).not.toContain('before-quit')
})

test('opens nothing for control unless asked to, and logs no address', (context) => {
  const folder = temporaryFolder({
    'main.cjs': `
      const { execFileSync } = require('node:child_process')
      const { app, BrowserWindow } = require('electron')
      app.whenReady().then(async () => {
        const window = new BrowserWindow()
        await window.loadURL('data:text/html,page')
        console.log(String(execFileSync('ps', ['-ww', '-o', 'args=', '--ppid', process.pid])))
        window.loadURL('file:///absent?password=hunter2').finally(() => setImmediate(() => window.close()))
      })`,
  })
  // `startFixture` makes this check for the other tests that need a browser, but this one launches
  // through `runShell`.
  requireProgram('chromium', context)
  const { status, stdout, stderr } = runShell([join(folder, 'main.cjs')], {
    HOME: folder,
    DISPLAY: undefined,
  })
  expect(status).toBe(0)
  // The application prints the command lines of its child processes, so the browser's switches can
  // be read from its output.
  expect(stdout).toContain('--remote-debugging-pipe')
  expect(stdout).not.toContain('--remote-debugging-port')
  // `finally` passes the failed load's rejection on with nobody to handle it, so the report on
  // stderr is the shell's own. It must name the error without the address.
  expect(stderr).toContain('ERR_FILE_NOT_FOUND (-6)')
  expect(stderr).not.toContain('hunter2')
})
