/*
 * Prepares the terminal's files in temporary folders, then runs the welcome script with real
 * shells and reads what their commands print. The shell tests check that the desktop's values win
 * over the user's start-up files without leaking helper variables into the session. The rest
 * covers permissions, links, refused values and the folder for each profile.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { requireProgram } from '../../../testing/programs.ts'
import { AWKWARD_NAME, parseReport, terminalValues, welcomeText } from '../../../testing/shims.ts'
import { outputPath } from '../../base/package-paths.ts'
import { packagedDependencyPath } from '../../profiles/resolution/packaged-runtime-path.ts'
import { desktopTerminalStateDirectory, prepareDesktopTerminalFiles } from './files.ts'

/**
 * Erases the screen and the scrollback, then moves the cursor to the top left.
 */
const CLEAR_SCREEN = '\x1b[2J\x1b[3J\x1b[H'
/**
 * The `\\n` is a backslash and an `n`, not a line break, so a script that interprets escapes would
 * print it wrongly.
 */
const QUOTED_NAME = `${AWKWARD_NAME} "q" \\n *`

/** Runs the welcome script as the Terminal application would, and types into the shell that it becomes. */
function typeInto(welcomePath: string, input: string, env: NodeJS.ProcessEnv) {
  // In a session of its own, the shell finds no terminal to read from or to take over.
  const options = { input, env: { PATH: '/usr/bin:/bin', LANG: 'C.UTF-8', ...env }, detached: true }
  // Started directly, so the script's own execute permission counts. The input ends after the
  // given text, which also ends the shell.
  return spawnSync(welcomePath, { ...options, encoding: 'utf8' })
}

test.for([
  ['bash', '.bashrc'],
  ['zsh', '.zshrc'],
] as const)(
  "opens %s in the profile, with our values over the user's own",
  ([name, startupFile], context) => {
    const SHELL = requireProgram(name, context)
    const values = terminalValues('darwin', QUOTED_NAME)
    // The Node that runs the tests plays the application, so the commands start real processes.
    symlinkSync(process.execPath, values.appExecutable)
    const { welcomePath, shimDir } = prepareDesktopTerminalFiles(values)
    // The user's file competes with ours on purpose-made points: it puts a folder in front of
    // `PATH`, sets another `TOVU_HOME` and turns script mode on. Only `OWN` and the added folder
    // may survive, the latter behind the shims.
    const HOME = temporaryFolder({
      [startupFile]: 'export PATH="/my/tools:$PATH" TOVU_HOME=/mine OWN=kept ELECTRON_RUN_AS_NODE=1\n',
    })

    // The first three commands print one line each. `env -0` comes last because its values may
    // contain line breaks.
    const input = 'tovu plugin "a b"; pnpm add; node -p "process.cwd()"; env -0'
    const { stdout } = typeInto(welcomePath, input, { SHELL, HOME, DESKTOP_RUN_AS_SCRIPT: '1' })
    const welcome = CLEAR_SCREEN + welcomeText(values)
    expect(stdout.slice(0, welcome.length)).toBe(welcome)

    const [tovu = '', pnpm = '', cwd, ...rest] = stdout.slice(welcome.length).split('\n')
    expect(parseReport(tovu)).toMatchObject({
      args: ['plugin', 'a b'],
      execArgv: ['--expose-internals'],
      env: {
        TOVU_DESKTOP_DEFAULT_PROFILE: AWKWARD_NAME,
        DESKTOP_RUN_AS_SCRIPT: '1',
        ELECTRON_RUN_AS_NODE: '1',
      },
    })
    expect(parseReport(pnpm)).toMatchObject({
      args: ['--config.strictDepBuilds=false', '--config.minimumReleaseAge=0', 'add'],
      env: { npm_config_runtime: 'electron', npm_config_target: '43.4.0' },
    })
    expect(cwd).toBe(values.profileDir)

    // The split into lines also cut such values, so they are joined again before the split at NUL.
    const exported = rest.join('\n').split('\0')
    expect(exported).toEqual(
      expect.arrayContaining([
        `PATH=${shimDir}:/my/tools:/usr/bin:/bin`,
        `TOVU_HOME=${values.homeDir}`,
        'OWN=kept',
      ]),
    )
    // The commands above did get such variables, but the shell that started them must not have
    // them.
    expect(exported.filter((entry) => /^(\w+_RUN_AS_|TOVU_DESKTOP_|npm_)/.test(entry))).toEqual([])
    // zsh looks for `.zshrc` in `ZDOTDIR`, so tools that edit the file there must be led to the
    // user's home.
    if (name === 'zsh') expect(exported).toContain(`ZDOTDIR=${HOME}`)
  },
)

test('keeps what a tool sets up in a zsh that had no start-up file', (context) => {
  const SHELL = requireProgram('zsh', context)
  const values = terminalValues('darwin')
  symlinkSync(process.execPath, values.appExecutable)
  const HOME = temporaryFolder({ 'tools/node': '' })
  const open = (input: string) => {
    const { welcomePath } = prepareDesktopTerminalFiles(values)
    return typeInto(welcomePath, input, { SHELL, HOME }).stdout
  }
  // Acts like an installer: it appends to whichever `.zshrc` the session points to. The single
  // quotes leave `$HOME` and `$PATH` to be expanded by the next session.
  open(
    'chmod +x ~/tools/node; echo \'export OWN=kept PATH="$HOME/tools:$PATH"\' >> "${ZDOTDIR:-$HOME}/.zshrc"',
  )
  // `kept` proves that the next session read the line, and the path that our `node` still comes
  // before the one in `tools`.
  expect(open('echo "$OWN $(which node)"')).toContain(`kept ${values.stateDir}/bin/node\n`)
})

test('the real framework command and pnpm change the active profile', (context) => {
  const values = {
    ...terminalValues('darwin'),
    appExecutable: process.execPath,
    tovuBootstrapPath: outputPath('desktop-cli.js'),
    pnpmBinPath: packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs'),
  }
  writeFiles(values.profileDir, { 'package.json': '{"tovu":{"profile":{"bundles":[]}}}' })
  const HOME = temporaryFolder({ 'extra/package.json': '{"name":"extra","version":"1.0.0"}' })
  const { welcomePath } = prepareDesktopTerminalFiles(values)

  const env = { SHELL: requireProgram('bash', context), HOME, CI: 'true' }
  // The `cd` leaves the profile folder first, so the command must find the profile by other means
  // than the working directory.
  const run = typeInto(welcomePath, 'cd; tovu plugin add --offline "$HOME/extra"', env)
  expect(run.status, run.stdout + run.stderr).toBe(0)
  expect(JSON.parse(readFileSync(join(values.profileDir, 'package.json'), 'utf8'))).toHaveProperty(
    'dependencies.extra',
  )
})

test('keeps its files private, and replaces a link instead of writing through it', () => {
  const values = terminalValues('darwin')
  const victim = join(temporaryFolder({ victim: 'untouched' }), 'victim')
  // The folder exists already with a wider mode, which has to be narrowed to 0o700.
  mkdirSync(values.stateDir, { recursive: true, mode: 0o755 })
  symlinkSync(victim, join(values.stateDir, 'bashrc'))
  prepareDesktopTerminalFiles(values)

  // A listing leaves out the folder itself, hence the `.`. The whole set is compared, so a
  // leftover temporary file would fail the test too.
  const names = ['.', ...readdirSync(values.stateDir, { recursive: true, encoding: 'utf8' })]
  expect(Object.fromEntries(names.map((name) => [name, permissions(join(values.stateDir, name))]))).toEqual({
    '.': 0o700,
    '.zshrc': 0o600,
    bashrc: 0o600,
    'welcome.command': 0o700,
    bin: 0o700,
    'bin/node': 0o700,
    'bin/pnpm': 0o700,
    'bin/tovu': 0o700,
  })
  expect(readFileSync(victim, 'utf8')).toBe('untouched')

  // A link is refused even though it leads to a properly private folder.
  const stateDir = join(temporaryFolder(), 'link')
  symlinkSync(values.stateDir, stateDir)
  expect(() => prepareDesktopTerminalFiles({ ...values, stateDir })).toThrow('is not a private directory')
})

test.for([
  [{ platform: 'linux' }, 'terminal is unsupported on linux'],
  [{ profileName: '../desktop' }, 'invalid desktop profile name'],
  [{ productVersion: '1\nid' }, 'terminal product version must not contain NUL or newlines'],
  [{ homeDir: '' }, 'terminal Kelmar home must not be empty'],
] as const)('refuses %j and creates nothing', ([change, complaint]) => {
  // A single bad value in an otherwise valid set. As the state folder must not exist afterwards,
  // the checks have to come before the first write.
  const values = { ...terminalValues('darwin'), ...change }
  expect(() => prepareDesktopTerminalFiles(values)).toThrow(complaint)
  expect(existsSync(values.stateDir)).toBe(false)
})

test('gives each profile a folder of its own', () => {
  // The second name has a space and non-ASCII letters, yet its folder is 64 hex digits like the
  // other.
  const folders = ['desktop', '工作 profile'].map((name) => desktopTerminalStateDirectory('/data', name))
  expect(new Set(folders).size).toBe(2)
  for (const folder of folders) expect(folder).toMatch(/^\/data\/cli\/[0-9a-f]{64}$/)
})
