/*
 * Runs the built command in processes of its own and checks the status, the output and the files
 * it leaves, so the build has to exist first. The launch tests copy it into a temporary
 * installation where a shell script takes the place of Electron's executable. The search for the
 * data folder is also called directly, with the platform as an argument.
 */
import { spawn, spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { chmodSync, copyFileSync, readdirSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { requireProgram } from '../../../testing/programs.ts'
import { desktopProductVersion, outputPath } from '../../base/package-paths.ts'
import { attempt } from '../../contracts/attempt.ts'
import { DESKTOP_CLI_HELP } from './arguments.ts'
import { defaultDesktopUserDataDirectory } from './data-folder.ts'

const BIN = outputPath('bin.js')

function run(program: string, args: string[], configHome?: string) {
  // Node leaves undefined values out of a child's environment, so without configHome the variable
  // is unset rather than inherited.
  const env = { ...process.env, XDG_CONFIG_HOME: configHome }
  const { status, stdout, stderr } = spawnSync(program, args, { env, encoding: 'utf8' })
  return { status, stdout, stderr }
}

/** The command in an installation of its own, with only the given files beside it. */
function installation(files: Record<string, string> = {}): string {
  // The copied command is an ES module and needs this package type. The main module can be empty,
  // since only its path is handed over.
  const folder = temporaryFolder({ 'package.json': '{"type":"module"}', 'lib/main.js': '', ...files })
  copyFileSync(BIN, join(folder, 'lib/bin.js'))
  return folder
}

test('answers through the link that npm installs', () => {
  const link = join(temporaryFolder(), 'tovu-desktop')
  symlinkSync(BIN, link)
  expect(run(link, ['-V'])).toEqual({ status: 0, stdout: `${desktopProductVersion()}\n`, stderr: '' })
  expect(run(link, ['--help'])).toEqual({ status: 0, stdout: DESKTOP_CLI_HELP, stderr: '' })
  expect(run(link, ['-h', '3000'])).toEqual({
    status: 1,
    stdout: '',
    stderr: `tovu-plugin-desktop: unknown arguments: -h 3000\n${DESKTOP_CLI_HELP}`,
  })
})

// The second name is used only where its folder is the only one present; with neither or both, the
// first name wins.
test.for([
  [[], 'CalvexAgent'],
  [['Tovu Desktop'], 'Tovu Desktop'],
  [['CalvexAgent', 'Tovu Desktop'], 'CalvexAgent'],
] as const)('with the data folders %j exports from %s', ([present, used]) => {
  const config = temporaryFolder(Object.fromEntries(present.map((name) => [`${name}/state`, ''])))
  const { status, stdout } = run(BIN, ['--export-diagnostics'], config)
  expect([status, dirname(stdout)]).toEqual([0, join(config, used, 'diagnostics')])
  // A set, because the folder used may be among those present already. Otherwise the export
  // creates it, and nothing else.
  expect(new Set(readdirSync(config))).toEqual(new Set([...present, used]))
})

test('fails, and leaves no half archive, when the disk takes no more', (context) => {
  // Random bytes hardly compress, so 500,000 of them cannot fit into an archive under the limit of
  // 100,000 bytes.
  const config = temporaryFolder({ 'CalvexAgent/Crashpad/a.dmp': randomBytes(500_000) })
  const result = run(
    requireProgram('prlimit', context),
    ['--fsize=100000', BIN, '--export-diagnostics'],
    config,
  )
  expect(result).toEqual({
    status: 1,
    stdout: '',
    stderr: expect.stringMatching(/^tovu-plugin-desktop: .*EFBIG/),
  })
  expect(readdirSync(join(config, 'CalvexAgent/diagnostics'))).toEqual([])
})

// A script that ends by a signal has no exit code, and the command then reports a plain 128
// without adding the signal's number.
test.for([
  ['exit 7', 7],
  ['kill -TERM $$', 128],
] as const)('launches the main module and mirrors "%s"', ([ending, status]) => {
  const folder = installation({
    'node_modules/electron/index.js': 'module.exports = __dirname + "/shell"',
    'node_modules/electron/shell': `#!/bin/sh\necho "$@"\n${ending}`,
  })
  chmodSync(join(folder, 'node_modules/electron/shell'), 0o755)
  expect(run(join(folder, 'lib/bin.js'), [])).toEqual({
    status,
    stdout: `${join(folder, 'lib/main.js')}\n`,
    stderr: '',
  })
})

// The receiver is multiplied with the process id: -1 addresses the whole process group, as a
// terminal does with Ctrl-C, and 1 the command alone.
test.for([
  ['SIGINT', 'both', -1],
  ['SIGTERM', 'the command', 1],
] as const)('stays until the application has ended when %s reaches %s', async ([signal, , receiver]) => {
  // The trap delays its exit, so a command that did not wait would be gone first. The shell wants
  // the signal's name without "SIG".
  const folder = installation({
    'node_modules/electron/index.js': 'module.exports = __dirname + "/shell"',
    'node_modules/electron/shell': `#!/bin/sh\ntrap 'sleep 0.3; exit 5' ${signal.slice(3)}\necho started\nwhile :; do sleep 0.05; done`,
  })
  chmodSync(join(folder, 'node_modules/electron/shell'), 0o755)
  // Detached, the command leads a group of its own, which keeps the signal away from the test
  // runner.
  const command = spawn(join(folder, 'lib/bin.js'), { detached: true, stdio: ['ignore', 'pipe', 'inherit'] })
  // The group has normally ended by now, and kill would throw for it.
  onTestFinished(() => void attempt(() => process.kill(-Number(command.pid), 'SIGKILL')))
  // The script prints only after setting its trap, so the signal cannot arrive too early.
  await once(command.stdout, 'data')
  process.kill(receiver * Number(command.pid), signal)
  // Code 5 comes from the trap. Had the signal ended the command itself, the code would be null.
  expect(await once(command, 'exit')).toEqual([5, null])
})

test('says how to get Electron when it is missing', () => {
  const { status, stderr } = run(join(installation(), 'lib/bin.js'), [])
  expect([status, stderr]).toEqual([1, expect.stringContaining('npm install -g tovu-plugin-desktop')])
})

test('finds the data folder of each platform', () => {
  const find = (platform: string, environment = {}) =>
    defaultDesktopUserDataDirectory(platform, environment, '/home/x')
  expect(find('win32', { APPDATA: 'C:\\Roaming' })).toBe('C:\\Roaming\\CalvexAgent')
  expect(find('darwin')).toBe('/home/x/Library/Application Support/CalvexAgent')
  expect(find('linux', { XDG_CONFIG_HOME: '' })).toBe('/home/x/.config/CalvexAgent')
  expect(() => find('win32')).toThrow('APPDATA is unavailable')
})
