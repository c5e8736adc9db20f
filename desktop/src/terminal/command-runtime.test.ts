/*
 * Installs the `pnpm` and `tovu` commands into temporary folders and runs them, directly on POSIX
 * and through `cmd` under Wine for Windows. In most runs the entry point is a script that reports
 * the arguments, executable and environment it received, which are then compared with what the
 * shims should pass on. The last two tests start no command: they check how `PATH` is changed, and
 * that bad input is refused before anything is written.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { describe, expect, type TestContext, test } from 'vitest'
import { temporaryFolder, writeFiles } from '../../testing/files.ts'
import {
  AWKWARD_NAME,
  parseReport,
  REPORT_SCRIPT,
  scriptModeVariables,
  WINE_AWKWARD_NAME,
} from '../../testing/shims.ts'
import { requireWindows, WINDOWS_NODE, windowsPath, wineInUtf8 } from '../../testing/wine.ts'
import { createFile } from '../base/state-file.ts'
import { packagedDependencyPath } from '../profiles/resolution/packaged-runtime-path.ts'
import {
  desktopTovuRuntimeStateDirectory,
  installDesktopPnpmRuntime,
  installDesktopTovuRuntime,
} from './command-runtime.ts'

/**
 * The settings a package's native build should see. The target equals `shellPlatformVersion` in
 * `installation`, so the two must change together.
 */
const NATIVE_BUILD = {
  npm_config_runtime: 'electron',
  npm_config_target: '43.4.0',
  npm_config_disturl: 'https://electronjs.org/headers',
}

/**
 * Options for a folder with a difficult name, whose report script serves as the pnpm entry. The
 * environment already holds a script mode variable, in lower case, so the commands have to cope
 * with an inherited one.
 */
function installation(name = AWKWARD_NAME) {
  const folder = join(temporaryFolder({ [`${name}/report.cjs`]: REPORT_SCRIPT }), name)
  return {
    folder,
    platform: 'linux',
    appExecutable: join(folder, 'app.exe'),
    pnpmBinPath: join(folder, 'report.cjs'),
    shellPlatformVersion: '43.4.0',
    stateDir: join(folder, 'state'),
    environment: { PATH: '/usr/bin:/bin', desktop_run_as_script: '1' },
  }
}

describe('on POSIX', () => {
  test('starts the package manager with its settings, and changes only PATH for the launcher', () => {
    const options = installation()
    const { environment } = options
    // The application is a link to the running Node, so the shim starts a real interpreter.
    symlinkSync(process.execPath, options.appExecutable)
    // A copy, because the installation changes `environment` in place.
    const before = { ...environment }
    const runtime = installDesktopPnpmRuntime(options)
    expect(environment).toEqual({ ...before, PATH: `${runtime.pathDir}:${before.PATH}` })
    // The `node` shim must not appear here, or the launcher's own `PATH` would find it.
    expect(readdirSync(runtime.pathDir)).toEqual(['pnpm'])

    // The difficult name and the empty string show whether the shim quotes its arguments:
    // unquoted, one would be split and the other lost.
    const run = spawnSync('pnpm', ['add', AWKWARD_NAME, ''], { env: environment, encoding: 'utf8' })
    const report = parseReport(run.stdout)
    // Not zero, so an exit status lost in the shim would show.
    expect(run.status).toBe(23)
    // The fixed options come before the user's words. `PATH` now has two added folders: the
    // private one with `node` first, then the public one that the installation put there.
    expect(report).toMatchObject({
      args: ['--config.strictDepBuilds=false', '--config.minimumReleaseAge=0', 'add', AWKWARD_NAME, ''],
      execPath: runtime.nodeShimPath,
      env: { ...NATIVE_BUILD, NODE: runtime.nodeShimPath, PATH: `${runtime.nodeBinDir}:${environment.PATH}` },
    })
    expect(scriptModeVariables(report.env)).toEqual([])

    // Disposing restores `PATH`, but the same options lead to the same folder again, so a path
    // handed out earlier stays valid.
    runtime.dispose()
    expect(environment).toEqual(before)
    expect(installDesktopPnpmRuntime(options).pathDir).toBe(runtime.pathDir)
  })

  test("gives the real pnpm's lifecycle scripts a `node` that is the application in script mode", () => {
    const options = installation()
    const { folder } = options
    // The report script ends with a nonzero status, which `|| true` hides from pnpm; otherwise the
    // installation would count as failed.
    writeFiles(folder, {
      'package.json': JSON.stringify({ scripts: { postinstall: 'node report.cjs > report.json || true' } }),
    })
    // Like the application, this runs a script only in script mode.
    const application = `#!/bin/sh\n[ "$DESKTOP_RUN_AS_SCRIPT$ELECTRON_RUN_AS_NODE" = 11 ] && exec '${process.execPath}' "$@"\n`
    // Both variables must be `1`, since the script compares their joined text with `11`. If either
    // is missing it ends without running Node, and no report is written.
    createFile(options.appExecutable, application, 0o700)
    const pnpmBinPath = packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs')
    // The packaged pnpm replaces the report script as the entry, so here it is pnpm itself that
    // starts the lifecycle script.
    const runtime = installDesktopPnpmRuntime({ ...options, pnpmBinPath })

    // Spread after the installation, so it holds the changed `PATH`. The empty home keeps the
    // developer's own pnpm settings out.
    const env = { ...options.environment, HOME: temporaryFolder(), CI: 'true' }
    const run = spawnSync('pnpm', ['install', '--offline'], { cwd: folder, env, encoding: 'utf8' })
    expect(run.status, run.stdout + run.stderr).toBe(0)
    const report = parseReport(readFileSync(join(folder, 'report.json'), 'utf8'))
    // The script ran through the shim, and yet the variables that made this possible have been
    // cleared for it.
    expect(report).toMatchObject({ execPath: runtime.nodeShimPath, env: NATIVE_BUILD })
    expect(scriptModeVariables(report.env)).toEqual([])
  })
})

describe('under the Windows command processor', () => {
  // Prepares the same folder as seen from Windows. Values that go into the scripts are Windows
  // paths, while `stateDir` stays a local one because the installation writes there through the
  // local file system. Both commands share one entry, so `pnpm` and `tovu` each end in the report
  // script.
  async function windowsInstallation(context: TestContext, name: string) {
    const windows = await requireWindows(context)
    const local = installation(name)
    symlinkSync(WINDOWS_NODE, local.appExecutable)
    const entry = windowsPath(local.pnpmBinPath)
    const options = {
      ...local,
      platform: 'win32',
      appExecutable: windowsPath(local.appExecutable),
      pnpmBinPath: entry,
      tovuBootstrapPath: entry,
      profileName: name,
      homeDir: `C:\\Users\\${name}`,
      stateDir: join(temporaryFolder(), WINE_AWKWARD_NAME),
    }
    // Wine adds `WINEPATH` to the Windows `PATH`, which is how the command processor finds the
    // installed shims.
    const onPath = (folder: string) => ({ env: { ...wineInUtf8(), WINEPATH: windowsPath(folder) } })
    // `/d` skips AutoRun commands from the registry, which could add output, and `/c` ends the
    // processor after the command. The status and the combined output are checked before the
    // report is parsed, so a failure shows what was printed.
    const run = async (folder: string, ...words: string[]) => {
      const { status, stdout, stderr } = await windows.run('cmd', ['/d', '/c', ...words], onPath(folder))
      expect(status, stdout + stderr).toBe(23)
      return parseReport(stdout)
    }
    return { windows, options, run }
  }

  // The first name holds what the command processor treats specially: variables in `%` and `!`,
  // the separator `&`, the escape `^` and parentheses. It is used for the folder, the profile and
  // the home alike, so one unescaped use would change a reported value.
  test.for(['%OS% a&b !OS! ^(x)', WINE_AWKWARD_NAME])('runs the commands of %s', async (name, context) => {
    const { options, run } = await windowsInstallation(context, name)
    const { pathDir, nodeBinDir } = installDesktopPnpmRuntime(options)
    const pnpm = await run(pathDir, 'pnpm', 'add', 'a b')
    expect(pnpm).toMatchObject({
      args: ['--config.strictDepBuilds=false', '--config.minimumReleaseAge=0', 'add', 'a b'],
      env: NATIVE_BUILD,
    })
    // Normalized before comparing, since the shim may spell the same path with other separators or
    // dots.
    expect(win32.normalize(pnpm.env.NODE ?? '')).toBe(windowsPath(join(nodeBinDir, 'node.cmd')))
    expect(win32.normalize(pnpm.env.PATH?.split(';')[0] ?? '')).toBe(windowsPath(nodeBinDir))
    // Unlike on POSIX, both variables are still set in what the command starts.
    expect(scriptModeVariables(pnpm.env)).toEqual(['DESKTOP_RUN_AS_SCRIPT', 'ELECTRON_RUN_AS_NODE'])

    // A script outside the installation, run through the private `node`: it gets script mode but
    // not the native build settings, which belong to `pnpm` alone.
    const script = windowsPath(join(temporaryFolder({ 'report.cjs': REPORT_SCRIPT }), 'report.cjs'))
    const node = await run(nodeBinDir, 'node', script)
    expect([node.env.ELECTRON_RUN_AS_NODE, node.env.npm_config_target]).toEqual(['1', undefined])

    // The home and profile reach the command through its environment, not through arguments, so
    // the user's words arrive alone.
    expect(await run(installDesktopTovuRuntime(options).pathDir, 'tovu', 'plugin', 'update')).toMatchObject({
      args: ['plugin', 'update'],
      execArgv: ['--expose-internals'],
      env: { TOVU_DESKTOP_DEFAULT_PROFILE: name, TOVU_HOME: options.homeDir, DESKTOP_RUN_AS_SCRIPT: '1' },
    })
  })

  test('reads Chinese values as UTF-8 and gives the console its code page back', async (context) => {
    const { windows, options } = await windowsInstallation(context, 'plain')
    // The same options under a profile name outside ASCII, which the batch file must hold as text.
    const { pathDir, tovuShimPath } = installDesktopTovuRuntime({ ...options, profileName: '工作' })
    // Wine decodes a batch file without regard to the console, so the switch can only be seen in the text.
    expect(readFileSync(tovuShimPath, 'utf8')).toMatch(
      /^\p{ASCII}*chcp\.com 65001.*=工作".*chcp\.com %\p{ASCII}*$/su,
    )

    // A hidden window gives the command processor a console of its own.
    const inConsole = `const { stdout } = require('child_process').spawnSync(
      'cmd.exe', ['/d', '/c', 'chcp & call tovu.cmd >nul & chcp'], { windowsHide: true })
      process.stdout.write(stdout)`
    const { stdout } = await windows.node(['-e', inConsole], { cwd: pathDir })
    // Code page numbers before and after the command, picked out by digits because the words
    // around them depend on the language. Equal values mean that the switch to 65001 was undone.
    expect(stdout.match(/\d+/g)).toEqual(['437', '437'])
  })
})

// Splitting at `;` must give exactly two entries. Were `a;b` used as a folder name, its separator
// would cut the new entry in two. The variable is spelled `Path` here, and the installation has to
// change that one rather than add another.
test('keeps a profile whose name holds the PATH separator to one entry', () => {
  const { folder, ...options } = installation()
  const environment = { Path: 'C:\\Windows' }
  const { pathDir } = installDesktopTovuRuntime({
    ...options,
    platform: 'win32',
    tovuBootstrapPath: 'cli.js',
    profileName: 'a;b',
    homeDir: folder,
    stateDir: desktopTovuRuntimeStateDirectory(folder, 'a;b'),
    environment,
  })
  expect(environment.Path.split(';')).toEqual([pathDir, 'C:\\Windows'])
  expect(desktopTovuRuntimeStateDirectory('/data', 'work')).toBe('/data/host-commands/work')
})

// Each row spoils one value of an otherwise complete set of options and names the complaint it
// must cause.
test.for([
  [installDesktopPnpmRuntime, { platform: 'aix' }, 'pnpm runtime is unsupported on aix'],
  [installDesktopPnpmRuntime, { pnpmBinPath: '' }, 'command runtime pnpm entry must not be empty'],
  [installDesktopPnpmRuntime, { shellPlatformVersion: '43\nid' }, 'version must not contain NUL or newlines'],
  [installDesktopPnpmRuntime, { appExecutable: 'a" & "b' }, 'Windows arguments must not contain quotes'],
  [installDesktopTovuRuntime, { platform: 'darwin' }, 'tovu runtime is unsupported on darwin'],
  [installDesktopTovuRuntime, { profileName: '../up' }, 'invalid desktop profile name'],
  [installDesktopTovuRuntime, { homeDir: 'a" & "b' }, 'environment values must not contain quotes'],
] as const)('refuses bad input before it writes anything (%#)', ([install, change, complaint]) => {
  // One set serves both installers. It overrides the `linux` of `installation`, and `change` comes
  // last so that the spoiled value wins.
  const tovu = { platform: 'win32', tovuBootstrapPath: 'cli.js', profileName: 'work', homeDir: 'C:\\home' }
  const options = { ...installation(), ...tovu, ...change }
  expect(() => install(options)).toThrow(complaint)
  // Neither the state folder nor `PATH` may show a trace of the refused call.
  expect([existsSync(options.stateDir), options.environment.PATH]).toEqual([false, '/usr/bin:/bin'])
})
