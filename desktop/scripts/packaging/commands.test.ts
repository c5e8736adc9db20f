/*
 * Runs the packaging commands against a recorded build machine and compares the exact order of
 * steps, child command lines, working folders and environments. The machine helper supplies host
 * facts and stub steps, and a test overrides the ones it is about, such as the platform or the
 * Node version. A shared inherited environment holds credentials for both platforms, so the
 * environment seen by a child shows what was removed. The last tests check the environment filters
 * and the choice of command interpreter directly.
 */
import { describe, expect, test } from 'vitest'
import { runChildSync } from '../command.ts'
import { installDistribution } from './distribution.ts'
import { withoutMacReleaseSecrets, withoutWindowsSigningSecrets } from './environment.ts'
import { packageDirectory } from './package-dir.ts'
import { packageMacSmoke } from './package-mac-smoke.ts'
import { packageWindowsArtifact, packageWindowsInstaller } from './package-windows.ts'
import { type PackagingHost, windowsCommandInterpreter } from './packager.ts'

/**
 * All that remains of INHERITED for a child other than the packager.
 */
const ORDINARY = { PATH: '/bin' }
/**
 * The packager alone gets these two additions: the search for a signing identity is off, and the
 * traversal marker is set.
 */
const UNSIGNED = { ...ORDINARY, CSC_IDENTITY_AUTO_DISCOVERY: 'false', TOVU_PACKAGER_TRAVERSAL_ONLY: '1' }
/**
 * Frozen, so a command that changed its caller's environment in place would throw.
 * Win_Csc_Key_Password is removed only by a match that ignores case.
 */
const INHERITED = Object.freeze({
  ...ORDINARY,
  APPLE_ID: 'secret',
  MAC_CERT_P12_BASE64: 'secret',
  CSC_LINK: 'secret',
  Win_Csc_Key_Password: 'secret',
  CSC_IDENTITY_AUTO_DISCOVERY: 'true',
})

/** A build machine that writes down each step instead of taking it. */
function machine(platform: string, changes: Partial<PackagingHost> = {}) {
  // Resetting and preparing are recorded as strings, child processes as arrays of command line,
  // folder and environment. That lets a test count the children alone.
  const steps: unknown[] = []
  const lines: string[] = []
  const options = {
    env: INHERITED,
    platform,
    arch: 'x64',
    nodeVersion: '22.19.0',
    workspaceRoot: '/workspace',
    desktopRoot: '/desktop',
    packagerEntry: 'builder',
    nodeExecutable: 'node',
    commandShell: 'cmd.exe',
    verifier: 'verify',
    outputDir: '/out',
    resetOutput: () => steps.push('reset'),
    prepareRuntime: () => steps.push('prepare'),
    log: (line: string) => lines.push(line),
    run(command: string, args: readonly string[], cwd: string, env: NodeJS.ProcessEnv) {
      steps.push([[command, ...args].join(' '), cwd, env])
    },
    ...changes,
  }
  return { options, steps, lines }
}

test('the macOS smoke checks, prepares, packages and verifies, and no child sees a credential', () => {
  const { options, steps, lines } = machine('darwin', { arch: 'arm64' })
  packageMacSmoke(options)

  // The gate runs in the workspace, before the output is reset, and the later children run in the
  // desktop folder. The disk image is universal although this host is arm64.
  expect(steps).toEqual([
    ['npm run check:mac-package --workspace tovu-plugin-desktop', '/workspace', ORDINARY],
    'reset',
    'prepare',
    [
      'node builder --mac dmg --universal --publish never --config.mac.notarize=false --config.npmRebuild=false --config.directories.output=/out',
      '/desktop',
      UNSIGNED,
    ],
    ['node verify /out', '/desktop', ORDINARY],
  ])
  expect(lines).toHaveLength(1)
})

test.for([
  ['nsis', 'installer'],
  ['zip', 'portable archive'],
] as const)('the Windows %s build does the same through the command interpreter', ([target, artifact]) => {
  // Node 24.0.0 stands beside the default 22.19.0 as a second version that the commands accept.
  const { options, steps, lines } = machine('win32', { nodeVersion: '24.0.0' })
  packageWindowsArtifact(options, target, artifact)

  // Unlike the macOS smoke, this build resets no output and passes no output folder. npm goes
  // through cmd.exe because on Windows it is a batch file, which cannot be started like an
  // ordinary executable.
  expect(steps).toEqual([
    ['cmd.exe /d /s /c npm run check:win-package --workspace tovu-plugin-desktop', '/workspace', ORDINARY],
    'prepare',
    [
      `node builder --win ${target} --x64 --publish never --config.win.signExecutable=false --config.npmRebuild=false`,
      '/desktop',
      UNSIGNED,
    ],
    ['node verify', '/desktop', ORDINARY],
  ])
  expect(lines).toEqual([
    `Building an unsigned Windows x64 ${artifact}; Authenticode is a separate release step.`,
  ])
})

describe.for([
  { platform: 'darwin', build: packageMacSmoke },
  { platform: 'win32', build: packageWindowsInstaller },
])('on $platform', ({ platform, build }) => {
  // Only the exact mark 1 skips the gate, which leaves the packager and the verifier. With the
  // word true the gate runs again, making three.
  test.for([
    ['1', 2],
    ['true', 3],
  ] as const)('a gate marked as run with %j leaves %i children', ([mark, children]) => {
    const { options, steps } = machine(platform, { env: { TOVU_PACKAGE_CHECK_ALREADY_RAN: mark } })
    build(options)
    expect(steps.filter(Array.isArray)).toHaveLength(children)
  })

  test('a failed gate ends the command before anything is touched', () => {
    // A real child stands in for whatever command the build asks for, so the error text is the one
    // that runChildSync itself produces.
    const run = () => runChildSync(process.execPath, ['-e', 'process.exit(3)'], '.', {})
    const { options, steps } = machine(platform, { run })
    expect(() => build(options)).toThrow(`${process.execPath} -e process.exit(3) exited with 3`)
    expect(steps).toEqual([])
  })

  test('a host that cannot build it is refused before any child starts', () => {
    // Each entry changes one fact of a host that would otherwise pass. Since 22.19.0 and 24.0.0
    // are accepted above, the versions here lie just below, between and beyond those two, and v24
    // is not a full version number.
    const refusals: [Partial<PackagingHost>, string | RegExp][] = [
      [{ platform: 'linux' }, /must be built on a native (macOS|Windows) host$/],
      [{ arch: platform === 'win32' ? 'arm64' : 'ia32' }, /requires an x64.*found (arm64|ia32)$/],
      ...['22.18.9', '23.11.0', '25.0.0', 'v24'].map((nodeVersion): [Partial<PackagingHost>, string] => [
        { nodeVersion },
        `found ${nodeVersion}`,
      ]),
    ]
    for (const [changes, message] of refusals) {
      // A fresh machine for each refusal keeps the steps of one from hiding in another's list.
      const { options, steps } = machine(platform, changes)
      expect(() => build(options)).toThrow(message)
      expect(steps).toEqual([])
    }
  })
})

test('the directory build packages the named distribution without credentials, and reports a failure', () => {
  const calls: unknown[] = []
  const settings = { ELECTRON_OVERRIDE_DIST_PATH: '/custom' }
  const build = () =>
    packageDirectory({
      env: { ...INHERITED, ...settings, TOVU_PACKAGER_TRAVERSAL_ONLY: '0' },
      spawn(_node, args, { env }) {
        calls.push([args.at(-1), env])
        return { status: 7 }
      },
    })

  expect(build).toThrow('directory build exited with 7')
  // The custom distribution reaches the packager both as its last argument and in the environment,
  // while the credentials are gone.
  expect(calls).toEqual([['--config.electronDist=/custom', { ...UNSIGNED, ...settings }]])
})

test("the directory build installs Electron's distribution first, unless another one is named", () => {
  const { options, steps } = machine('linux')
  // The named distribution makes this call return before it runs anything, so the single recorded
  // step belongs to the next call.
  installDistribution({ ...INHERITED, ELECTRON_OVERRIDE_DIST_PATH: '/custom' }, options.run)
  installDistribution(INHERITED, options.run)
  expect(steps).toEqual([[expect.stringMatching(/electron.install\.js$/), expect.any(String), ORDINARY]])
})

test('variable names are matched as their platform matches them', () => {
  expect(withoutWindowsSigningSecrets({ csc_link: 'a', PATH: 'b' })).toEqual({ PATH: 'b' })
  // Names are case-sensitive here, so the lower-case one is a different variable and stays.
  expect(withoutMacReleaseSecrets({ CSC_LINK: 'a', csc_link: 'b' })).toEqual({ csc_link: 'b' })
})

test('the command interpreter is the one in the Windows folder, when that is known', () => {
  // SystemRoot wins over WINDIR. With neither, the bare name is left for the system to find.
  expect(
    [{ SystemRoot: 'C:\\A', WINDIR: 'C:\\B' }, { WINDIR: 'C:\\B' }, {}].map(windowsCommandInterpreter),
  ).toEqual(['C:\\A\\System32\\cmd.exe', 'C:\\B\\System32\\cmd.exe', 'cmd.exe'])
})
