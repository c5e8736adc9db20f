// The three commands, run for real on the built package.
import { cpSync, readdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '../../testing/files.ts'
import { runScript } from '../../testing/run-script.ts'
import { WORKSPACE_ROOT } from '../package-root.ts'
import { extendedInstallation } from './installation.ts'
import { verifyCliRuntime } from './verify-cli-runtime.ts'

const SHELL = join(WORKSPACE_ROOT, 'stand-ins/shell/bin/shell')
const MARKET = join(WORKSPACE_ROOT, 'stand-ins/fixtures/tovu-community-market')
const BRIDGE = join(WORKSPACE_ROOT, 'stand-ins/fixtures/tovu-bridge-next')
const RUNNER_VARIABLES = { npm_config_disturl: 'https://example.test', Desktop_Run_As_Script: '1' }
/**
 * Compared as a whole, so a passing command must also print nothing on either stream.
 */
const SILENT_SUCCESS = { status: 0, stdout: '', stderr: '' }

/** Whatever the outcome, the user's home stays empty and no scratch folder is left. */
async function verify(command: string, args: string[], env: NodeJS.ProcessEnv = {}) {
  const [home, scratch] = [temporaryFolder(), temporaryFolder()]
  // The folders are spread last, so a case cannot override them by accident. TMPDIR is what
  // tmpdir() reads on POSIX systems, which brings the scratch folders of the child process under
  // the folder inspected below.
  const result = await runScript(join(import.meta.dirname, `${command}.ts`), args, {
    env: { ...env, HOME: home, TOVU_HOME: home, TMPDIR: scratch },
  })
  expect(readdirSync(home)).toEqual([])
  // Only names with the prefix that the verifications give their own folders count as left behind.
  // A new verification has to keep that prefix, or its leftovers escape this check.
  expect(readdirSync(scratch).filter((name) => name.startsWith('tovu-'))).toEqual([])
  return result
}

/**
 * Meant for toMatchObject: stdout is not mentioned and so not compared, and stderr only has to
 * contain the message.
 */
const failure = (message: string) => ({ status: 1, stderr: expect.stringContaining(message) })

describe('verify-cli-runtime', () => {
  test('passes, although the developer has runner-only variables set', async () => {
    const distribution = temporaryFolder()
    // The override variable names a folder, in which the electron package looks for its
    // executable, so SHELL is linked there under the name electron.
    symlinkSync(SHELL, join(distribution, 'electron'))
    const env = { ...RUNNER_VARIABLES, ELECTRON_OVERRIDE_DIST_PATH: distribution }
    expect(await verify('verify-cli-runtime', [], env)).toEqual(SILENT_SUCCESS)
  })

  // Builds a module that calls the sound one and then overrides part of its result. The body comes
  // after the spread, so its property wins: nodeShimPath becomes "other", and the lifecycle result
  // no longer equals the expectation built from it.
  const runtime = (body: string) => `import * as sound from './sound.js'
    export function installDesktopPnpmRuntime(options) {
      const installed = sound.installDesktopPnpmRuntime(options)
      return { ...installed, ${body} }
    }`
  // Each case is caught at a different point. A killed process has no exit code, hence "exited
  // null". The import of yaml gets through the version stage and fails only in the flat profile,
  // where that package is not among the linked ones.
  test.each([
    ['desktop-cli', "console.log('hello')", 'tovu artifact smoke returned "hello" instead of matching'],
    ['desktop-cli', "process.kill(process.pid, 'SIGKILL')", 'tovu artifact smoke exited null: '],
    [
      'desktop-cli',
      "import 'yaml'; import { runDesktopTovuCli } from './sound.js'; await runDesktopTovuCli()",
      'flat profile tovu plugin help artifact smoke exited 1',
    ],
    ['desktop-runtime-environment', runtime("nodeShimPath: 'other'"), 'pnpm lifecycle smoke returned {'],
    [
      'desktop-runtime-environment',
      runtime("dispose: () => { options.environment.npm_config_target = '1' }"),
      'pnpm Host PATH disposal leaked runner-only environment variables: npm_config_target',
    ],
  ])('refuses a faulty %s (%#)', async (output, source, message) => {
    const installation = extendedInstallation(temporaryFolder(), [])
    // The sound output moves aside before the faulty source takes its name, so that the source can
    // still import it as ./sound.js.
    renameSync(installation.outputPath(output), installation.outputPath('sound'))
    writeFileSync(installation.outputPath(output), source)
    await expect(verifyCliRuntime(installation, SHELL)).rejects.toThrow(message)
  })
})

describe('verify-loader-boot', () => {
  test('passes, although the developer has runner-only variables set', async () => {
    expect(await verify('verify-loader-boot', ['--with', MARKET], RUNNER_VARIABLES)).toEqual(SILENT_SUCCESS)
  })

  test('refuses an installation without the community market', async () => {
    expect(await verify('verify-loader-boot', [])).toMatchObject(failure('tovu-community-market'))
  })

  test('refuses a generation in which plugins see a runner-only variable', async () => {
    const market = temporaryFolder()
    // The plugin is copied before its entry is replaced, which leaves the shared fixture intact
    // for the other tests.
    cpSync(MARKET, market, { recursive: true })
    writeFiles(market, { 'lib/index.js': "export function apply() { process.env.npm_config_target = '1' }" })
    expect(await verify('verify-loader-boot', ['--with', market])).toMatchObject(
      failure('third-party plugin received runner-only environment: npm_config_target'),
    )
  })
})

describe('verify-profile-boot', () => {
  test('passes on the checkout, and reports the transcript view', async () => {
    // The order is that of the checks: the compatibility profile first, then the seeded view with
    // its section, then the user's change. Since stdout is compared exactly, a new report line has
    // to be added here.
    const lines = [
      'compatibility settings document = tovu-desktop: |   mode: compatibility | ui-chat: |   transcriptView: normal',
      'ui-chat.transcriptView = normal',
      'settings.yaml ui-chat section = {"transcriptView":"normal"}',
      'user-selected compact preserved = compact',
    ]
    const stdout = lines.map((line) => `[verify-profile-boot] ${line}\n`).join('')
    expect(await verify('verify-profile-boot', [])).toEqual({ ...SILENT_SUCCESS, stdout })
  })

  // The last two columns before the outcome set the variables that ask for the bridge and break
  // it. A broken bridge passes when it was asked for and fails when it was not. Asking for one
  // that is not installed fails in verifyWebRoot, where the page's clients disagree with the
  // selection.
  test.each([
    ['shipped and asked for', ['--with', BRIDGE], '1', '', { status: 0 }],
    ['asked for and broken', ['--with', BRIDGE], '1', '1', { status: 0 }],
    ['asked for and not shipped', [], '1', '', failure('FR client graph does not match explicit selection')],
    ['broken and never asked for', [], '', '1', failure('Broken FR bundle did not fail closed')],
  ])('with the bridge %s', async (_, args, TOVU_VERIFY_FR, TOVU_VERIFY_FR_BROKEN, outcome) => {
    expect(
      await verify('verify-profile-boot', args, { TOVU_VERIFY_FR, TOVU_VERIFY_FR_BROKEN }),
    ).toMatchObject(outcome)
  })
})

test.each(['verify-loader-boot', 'verify-profile-boot'])(
  '%s quotes an unexpected renderer URL without the sign-in token',
  async (command) => {
    const result = await verify(command, ['--with', MARKET], { TOVU_DESKTOP_LOGIN_TOKEN: 'erp-secret' })
    // This has to hold first: it proves that a URL was quoted at all, without which the absence of
    // the token would show nothing.
    expect(result).toMatchObject(failure('unexpected renderer URL: http://127.0.0.1:'))
    expect(result.stderr).not.toContain('erp-secret')
  },
)
