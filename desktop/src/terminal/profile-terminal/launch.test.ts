/*
 * Checks what the launch passes to its spawn function, which files it writes, and how a failing
 * launcher is reported. Nearly all of it goes through `launch`, whose spawn returns a child that
 * never runs, so no terminal opens and the failure tests emit the child's events by hand. The Wine
 * test goes further and runs the written command prompt scripts, comparing what they print.
 */
import { ChildProcess } from 'node:child_process'
import { readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { parseReport, terminalValues, WINE_AWKWARD_NAME, welcomeText } from '../../../testing/shims.ts'
import { requireWindows, WINDOWS_NODE, windowsPath, wineInUtf8 } from '../../../testing/wine.ts'
import { type DesktopTerminalOptions, type DesktopTerminalSpawn, openDesktopTerminal } from './launch.ts'

/** Launches with a child that is never started. */
function launch(options: Omit<DesktopTerminalOptions, 'spawn'>) {
  const spawn = vi.fn<DesktopTerminalSpawn>(() => new ChildProcess())
  const result = openDesktopTerminal({ ...options, spawn })
  // These are the arguments the launch chose. The empty fallback leaves all three undefined if
  // spawn was not called, so the expectation fails rather than the destructuring.
  const [command, args, start] = spawn.mock.lastCall ?? []
  return { ...result, command, args, start }
}

/**
 * The odd letter case is deliberate: Windows ignores case in variable names, so an exact match on
 * the usual spelling would let these through.
 */
const PRIVATE = { tovu_home: '/other', Tovu_Desktop_Login_Token: 'secret', electron_run_as_node: '1' }

test('hands the welcome script to Terminal on macOS, without the login token or script mode', () => {
  const values = terminalValues('darwin')
  // Frozen, so a launch that wrote to its caller's environment would throw.
  const environment = Object.freeze({ ...PRIVATE, PATH: '/usr/bin', KEPT: 'yes' })
  const { command, args, start, welcomePath, shimDir } = launch({ ...values, environment })
  expect([command, args]).toEqual(['/usr/bin/open', ['-a', 'Terminal', welcomePath]])
  // The whole environment is compared, so a private variable that got through would fail here.
  // `TOVU_HOME` comes from the values, not from the inherited `/other`.
  expect(start).toEqual({
    cwd: values.profileDir,
    env: { KEPT: 'yes', PATH: `${shimDir}:/usr/bin`, TOVU_HOME: values.homeDir },
    detached: true,
    windowsHide: false,
    shell: false,
    stdio: 'ignore',
  })
  // Without an inherited `PATH` there must be no trailing colon, which a POSIX shell reads as the
  // current folder.
  expect(launch({ ...values, environment: {} }).start?.env?.PATH).toBe(shimDir)
})

describe('on Windows', () => {
  const SEVEN = 'D:\\PowerShell 7\\pwsh.exe'
  const BUILT_IN = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe'
  const COMSPEC = 'C:\\Shells\\cmd.exe'
  const CMD = 'C:\\Windows\\System32\\cmd.exe'
  // The first two entries, `.` and an empty one, are relative and must be passed over. The third
  // is quoted and has to be unquoted before it is probed, yet the child receives the text
  // unchanged.
  const Path = '.;;"D:\\PowerShell 7"'
  const environment = {
    ...PRIVATE,
    tovu_desktop_shell_executable: 'stale',
    SYSTEMROOT: 'C:\\Windows',
    comspec: COMSPEC,
    Path,
  }
  const launchAmong = (present: string[]) =>
    launch({
      ...terminalValues('win32'),
      environment,
      // Only the existence check is replaced, so the default resolver's own order of search is
      // under test.
      windowsExecutableExists: (path) => present.includes(path),
    })

  // The first row prefers PowerShell 7 and takes the processor from `comspec`. In the second,
  // `pwsh.exe` exists only as a relative path, which is what the entry `.` yields, so the built-in
  // PowerShell wins, and the processor falls back to the system folder. In the third, one
  // `cmd.exe` is both shell and processor.
  test.for<[string[], string, string, string]>([
    [[SEVEN, BUILT_IN, COMSPEC, CMD], SEVEN, COMSPEC, '-NoLogo -NoExit -ExecutionPolicy Bypass -File'],
    [['pwsh.exe', BUILT_IN, CMD], BUILT_IN, CMD, '-NoLogo -NoExit -ExecutionPolicy Bypass -File'],
    [[CMD], CMD, CMD, '/D /K call'],
  ])('starts the best shell of %j through the hidden broker', ([present, shell, processor, switches]) => {
    const { command, args, start, shimDir, windowsLauncherPath = '' } = launchAmong(present)
    expect([command, args]).toEqual([processor, ['/D', '/S', '/C', 'launch.cmd']])
    expect(start).toMatchObject({
      cwd: join(windowsLauncherPath, '..'),
      detached: false,
      windowsHide: true,
      env: { PATH: `${shimDir};${Path}`, TOVU_DESKTOP_SHELL_EXECUTABLE: shell },
    })
    // `Path` has become `PATH`, and the stale lower-case shell variable is gone. Two spellings
    // left side by side would be one variable to Windows, with an uncertain value.
    expect(Object.keys(start?.env ?? {}).filter((name) => /[a-z]/.test(name))).toEqual(['comspec'])
    expect(readFileSync(windowsLauncherPath, 'utf8')).toContain(
      `"!TOVU_DESKTOP_SHELL_EXECUTABLE!" ${switches} "!`,
    )
  })

  test('says which program is missing', () => {
    expect(() => launchAmong([])).toThrow('terminal requires pwsh.exe, powershell.exe, or cmd.exe on Windows')
    // A shell alone is not enough, because the broker is a batch file and needs `cmd.exe` to run
    // it.
    expect(() => launchAmong([SEVEN])).toThrow(
      'terminal requires cmd.exe to create a visible Windows console',
    )
  })

  test('writes only ASCII lines, which read no variable that the launch leaves unset', () => {
    const { shimDir, start } = launchAmong([SEVEN, CMD])
    const entries = readdirSync(join(shimDir, '..'), { recursive: true, withFileTypes: true })
    const texts = entries
      .filter((entry) => entry.isFile())
      .map((file) => readFileSync(join(file.parentPath, file.name), 'utf8'))
    // Three shims, two welcomes and the broker.
    expect(texts).toHaveLength(6)
    // Each line needs at least one printable ASCII character and must end in CRLF, so a blank line
    // fails too.
    for (const text of texts) expect(text).toMatch(/^([ -~]+\r\n)+$/)
    for (const name of texts.join('').match(/TOVU_\w+/g) ?? []) expect(start?.env).toHaveProperty(name)
  })

  test('the command prompt prints the welcome and runs our commands', async (context) => {
    const windows = await requireWindows(context)
    const name = WINE_AWKWARD_NAME.replaceAll('!', '')
    const values = terminalValues('win32', name, name)
    // The application is a link to Node, so the shims have a real program to start.
    symlinkSync(WINDOWS_NODE, values.appExecutable)
    // The resolver answers `CMD` even for `pwsh.exe`, so the broker is written for PowerShell.
    // That does not matter here: the session calls the command prompt's welcome directly.
    const { start, shimDir } = launch({ ...values, environment: {}, windowsExecutableResolver: () => CMD })
    // `PATH` is left out because `WINEPATH` below brings in the shim folder.
    const { PATH: _, ...variables } = start?.env ?? {}
    // Values that start with a slash are paths of the host and are turned into their Windows form.
    const seenFromWindows = Object.entries(variables).map(([key, value = '']) => [
      key,
      value.startsWith('/') ? windowsPath(value) : value,
    ])
    const env = {
      ...Object.fromEntries(seenFromWindows),
      ...wineInUtf8(),
      WINEPATH: windowsPath(shimDir),
      DESKTOP_RUN_AS_SCRIPT: '1',
    }

    // Each script is run with `call`, since a batch file started without it would not return to
    // the session. The last line prints the script mode variables that are still set at the
    // prompt.
    const cwd = temporaryFolder({
      'session.cmd': [
        '@echo off',
        'call "%TOVU_DESKTOP_CMD_WELCOME%"',
        'call tovu plugin "a b"',
        'call pnpm add',
        'call node -p 6*7',
        'echo [%DESKTOP_RUN_AS_SCRIPT%] [%ELECTRON_RUN_AS_NODE%]',
      ].join('\r\n'),
    })
    const { stdout, stderr } = await windows.run('cmd', ['/d', '/c', 'session.cmd'], { cwd, env })
    const welcome = welcomeText({
      ...values,
      profileDir: windowsPath(values.profileDir),
      homeDir: windowsPath(values.homeDir),
    })
    // Wine prints the parenthesis of `echo(`.
    const output = stdout.replace(/^\(|\r/gm, '')
    // Only the start is compared, and standard error serves as the failure message.
    expect(output.slice(0, welcome.length), stderr).toBe(welcome)

    const [tovu = '', pnpm = '', node, scriptMode] = output.slice(welcome.length).split('\n')
    expect(parseReport(tovu)).toMatchObject({
      args: ['plugin', 'a b'],
      execArgv: ['--expose-internals'],
      env: { TOVU_DESKTOP_DEFAULT_PROFILE: name, ELECTRON_RUN_AS_NODE: '1' },
    })
    expect(parseReport(pnpm)).toMatchObject({
      args: ['--config.strictDepBuilds=false', '--config.minimumReleaseAge=0', 'add'],
      env: { npm_config_target: '43.4.0' },
    })
    expect(node).toBe('42')
    // The session began with `DESKTOP_RUN_AS_SCRIPT` set to 1, so the empty brackets show that the
    // welcome cleared it beyond its local scope, and that no shim left its own settings behind.
    expect(scriptMode).toBe('[] []')
  })
})

describe('a failure of the launcher', () => {
  const refused = new Error('refused')

  // Each row gives the events in order and the reports expected. An exit with code 0 reports
  // nothing; after that, whichever failure comes first is the one reported, whether `error` or
  // `exit`.
  test.for<[unknown[][], string[]]>([
    [[['exit', 0, null]], []],
    [
      [
        ['error', refused],
        ['exit', 1, null],
        ['error', refused],
      ],
      ['refused'],
    ],
    [
      [
        ['exit', 1, null],
        ['error', refused],
      ],
      ['terminal launcher exited with code 1'],
    ],
    [[['exit', null, 'SIGKILL']], ['terminal launcher exited with signal SIGKILL']],
    [[['exit', null, null]], ['terminal launcher exited with signal unknown']],
  ])('is reported at most once after %j', ([events, expected]) => {
    const reports: string[] = []
    const { child } = launch({
      ...terminalValues('darwin'),
      onLaunchError: ({ message }) => reports.push(message),
    })
    for (const [event, ...details] of events) child.emit(String(event), ...details)
    expect(reports).toEqual(expected)
  })

  test('goes to standard error when there is no reporter, or a broken one', () => {
    const write = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
    onTestFinished(() => write.mockRestore())
    const broken = () => {
      throw new Error('no dialog')
    }
    // Without a reporter the launch error itself is printed. With the broken one, the line tells
    // of the reporter's own failure instead.
    for (const onLaunchError of [undefined, broken]) {
      launch({ ...terminalValues('darwin'), onLaunchError }).child.emit('error', refused)
    }
    expect(write.mock.calls.flat()).toEqual([
      'tovu-plugin-desktop: failed to open terminal: refused\n',
      'tovu-plugin-desktop: terminal error reporter failed: no dialog\n',
    ])
  })
})
