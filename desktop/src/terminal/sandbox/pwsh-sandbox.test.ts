/*
 * Checks how a confined command's launch is rerouted through the trampoline, which PowerShell is
 * chosen, and that script mode does not reach the confined command. The first tests call the
 * functions with fixed values. The last two start real processes, with small shell scripts in
 * place of the application and PowerShell, and judge by what those print and by their exit status.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { parseReport, REPORT_SCRIPT, scriptModeVariables } from '../../../testing/shims.ts'
import { outputPath } from '../../base/package-paths.ts'
import { createFile } from '../../base/state-file.ts'
import { adaptWindowsAclExecution, desktopWindowsPwshConfig } from './pwsh-sandbox.ts'

/**
 * Matches `ARGV` in its first two places, the executable and the runner. The test of untouched
 * launches changes one field at a time to break the match.
 */
const HOST = {
  platform: 'win32',
  shellPlatformHost: true,
  execPath: 'app.exe',
  upstreamRunner: 'runner.js',
  trampoline: 'trampoline.js',
}
/**
 * The lower-case variable must give way to the upper-case one with value 1, not stay beside it.
 * Being frozen, the spec also shows that the adapter works on a copy.
 */
const SPEC = Object.freeze({
  command: 'dir',
  env: Object.freeze({ KEPT: 'yes', desktop_run_as_script: '0' }),
})
const ARGV = Object.freeze(['app.exe', 'runner.js', '--', 'powershell.exe'])

test('starts the runner through the trampoline, in script mode', () => {
  expect(adaptWindowsAclExecution(SPEC, ARGV, HOST)).toEqual({
    spec: { command: 'dir', env: { KEPT: 'yes', DESKTOP_RUN_AS_SCRIPT: '1', ELECTRON_RUN_AS_NODE: '1' } },
    argv: ['app.exe', 'trampoline.js', 'runner.js', '--', 'powershell.exe'],
  })
})

test.for([
  { platform: 'darwin' },
  { shellPlatformHost: false },
  { execPath: 'other.exe' },
  { upstreamRunner: 'other.js' },
])('leaves the launch alone with %j', (change) => {
  const { spec, argv } = adaptWindowsAclExecution(SPEC, ARGV, { ...HOST, ...change })
  // Compares identity: a launch that does not concern the adapter gets its own objects back, not
  // equal copies.
  expect(spec).toBe(SPEC)
  expect(argv).toBe(ARGV)
})

const SEVEN = 'D:\\Programs\\PowerShell\\7\\pwsh.exe'
const BUILT_IN = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe'

// A configured path is taken without a check that it exists, and an empty one counts as unset.
// PowerShell 7 under `ProgramFiles` goes before the built-in one, which in turn goes before a copy
// on `PATH`. Outside Windows nothing is chosen.
test.for<[string, string | undefined, string[], string | undefined]>([
  ['win32', 'mine.exe', [SEVEN], 'mine.exe'],
  ['win32', '', [BUILT_IN, SEVEN], SEVEN],
  ['win32', undefined, [BUILT_IN, 'E:\\portable\\pwsh.exe'], BUILT_IN],
  ['win32', undefined, [], undefined],
  ['darwin', undefined, [SEVEN], undefined],
])('chooses PowerShell on %s, given %j, among %j', ([platform, pwshPath, present, chosen]) => {
  const environment = { ProgramFiles: 'D:\\Programs', PATH: 'E:\\portable' }
  const config = desktopWindowsPwshConfig({ pwshPath }, environment, platform, (path) =>
    present.includes(path),
  )
  expect(config.pwshPath).toBe(chosen)
})

test('runs and starts a confined command that does not inherit script mode', () => {
  const folder = temporaryFolder({ 'report.cjs': REPORT_SCRIPT })
  // This `pwsh` only reports the arguments and environment it was given.
  const pwshPath = join(folder, 'pwsh')
  createFile(pwshPath, `#!/bin/sh\nexec '${process.execPath}' '${folder}/report.cjs' "$@"\n`, 0o700)
  const executable = join(folder, 'application')
  // Runs Node only when script mode is on, and otherwise ends with status 1. So a launch that
  // forgot to set the mode would produce no report.
  createFile(
    executable,
    `#!/bin/sh\n[ "$ELECTRON_RUN_AS_NODE" = 1 ] && exec '${process.execPath}' "$@"\n`,
    0o700,
  )

  const host = spawnSync(
    process.execPath,
    [join(import.meta.dirname, 'fixtures/host.mjs'), executable, pwshPath],
    {
      encoding: 'utf8',
    },
  )
  expect(host.status, host.stderr).toBe(0)
  // One line for each confined command; the last argument tells which of the two it was.
  const reports = host.stdout.trim().split('\n').map(parseReport)
  expect(reports.map(({ args }) => args.at(-1))).toEqual(['run', 'start'])
  expect(reports.flatMap(({ env }) => scriptModeVariables(env))).toEqual([])
})

test('the trampoline runs no script but the runner', () => {
  // A script that exists and would print a report if run, so the empty output and status 127 show
  // that it was refused, not that it was missing.
  const other = join(temporaryFolder({ 'report.cjs': REPORT_SCRIPT }), 'report.cjs')
  expect(
    spawnSync(process.execPath, [outputPath('windows-acl-runner.js'), other], { encoding: 'utf8' }),
  ).toMatchObject({
    status: 127,
    stdout: '',
    stderr: 'windows-acl-run: desktop trampoline: desktop trampoline received an unexpected ACL runner\n',
  })
})
