/*
 * Checks the inspection and the probe against temporary folders laid out like an installation,
 * with a few bytes for the executable and a real archive packed on the spot. Functions are called
 * directly where a test looks at their messages or replaces their host and smokes. The scripts run
 * as child processes where the exit status and the printed report matter. No real application is
 * started: the probe gets recording functions for its smokes, or is refused at its command line.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { createPackage } from '@electron/asar'
import { describe, expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '../../testing/files.ts'
import { identifyWindowsNsisAbTree } from './identity.ts'
import { inspectInstalledWindowsApp, parseInstalledWindowsAppArguments } from './inspect-installed.ts'
import { probeInstalledWindowsRuntime } from './probe-installed.ts'

/**
 * The least that passes as sound: both required entries and a package name. Packed, it counts
 * three entries, since the folder `lib` is one.
 */
const SOUND_ARCHIVE = { 'package.json': '{"name":"tovu-plugin-desktop"}', 'lib/main.js': '' }

/**
 * The two bytes `MZ` are enough for the header check. There is no unpacked folder, so a test that
 * needs one writes it afterwards.
 */
async function installation(archived: Record<string, string> = SOUND_ARCHIVE): Promise<string> {
  const root = temporaryFolder({ 'CalvexAgent.exe': 'MZ' })
  await createPackage(temporaryFolder(archived), join(root, 'resources/app.asar'))
  return root
}

/** As the laboratory's runner does it: both streams together must be one JSON document. */
function runReport(script: string, ...args: string[]) {
  const command = [join(import.meta.dirname, script), ...args]
  const { status, stdout, stderr } = spawnSync(process.execPath, command, { encoding: 'utf8' })
  // A stray line on either stream would make the parse throw, so this also tests that nothing but
  // the report is printed.
  return { status, ...JSON.parse(stdout + stderr) }
}

describe('the inspection', () => {
  test('finds the packaged identities again once the uninstaller and the sentinel are excluded', async () => {
    const root = await installation()
    writeFiles(root, { 'resources/app.asar.unpacked/a.node': 'native' })
    // Taken before the extra files exist, these are the identities that the report must reproduce.
    // The empty path stands for the whole installation.
    const [application, resources, unpacked] = ['', 'resources', 'resources/app.asar.unpacked'].map((path) =>
      identifyWindowsNsisAbTree(join(root, path)),
    )
    // The sentinel lies inside all three trees and the uninstaller in the outermost alone, so each
    // tree needs its own share of the exclusions.
    writeFiles(root, { 'Uninstall.exe': '', 'resources/app.asar.unpacked/sentinel': '' })
    // The backslashes show that an exclusion in Windows spelling still matches a listed path with
    // forward slashes.
    const ignored = ['Uninstall.exe', 'resources\\app.asar.unpacked\\sentinel']
    const args = ignored.flatMap((path) => ['--ignore-relative-path', path])

    expect(runReport('inspect-installed.ts', ...args, '--install-root', root)).toMatchObject({
      ...{ status: 0, valid: true, application, resources, unpacked },
      appArchive: { path: 'resources/app.asar', entryCount: 3, packageName: 'tovu-plugin-desktop' },
    })
  })

  test('describes what it can of a damaged installation, even one that it has seen sound', async () => {
    const root = await installation()
    // This first look makes the archive reader remember the sound index. Without the uncache in
    // the inspection, the second look could answer from memory and miss the damage.
    expect(inspectInstalledWindowsApp(root)).toMatchObject({ valid: true, unpacked: null })
    writeFiles(root, {
      'CalvexAgent.exe': 'M',
      'resources/app.asar': 'cut',
      'resources/app.asar.unpacked': '',
    })
    // The messages follow the order of the steps. The application tree is still described, because
    // three files remain readable whatever they contain.
    expect(inspectInstalledWindowsApp(root)).toMatchObject({
      valid: false,
      errors: [
        'CalvexAgent.exe does not have a Windows PE header',
        expect.stringMatching(/^app\.asar is unreadable: /),
        'app.asar.unpacked is not a real directory',
      ],
      application: { fileCount: 3 },
      executable: { size: 1 },
      appArchive: null,
    })
  })

  test('names what the archive lacks', async () => {
    // `{}` is valid JSON without a name, so the name check fails and not the parse. Missing
    // entries are looked for first, hence the order below.
    const { errors } = inspectInstalledWindowsApp(await installation({ 'package.json': '{}' }))
    expect(errors).toEqual(['app.asar is missing lib/main.js', 'app.asar package.json has no package name'])
  })

  test.for([
    [['--other', 'a'], 'unexpected argument: --other'],
    [['--install-root', '--ignore-relative-path'], '--install-root requires a value'],
    [['--install-root', 'a', '--install-root', 'b'], '--install-root may only be provided once'],
    [['--ignore-relative-path', '../payload'], 'must be normalized: ../payload'],
  ] as const)('refuses the arguments %j', ([args, message]) => {
    expect(() => parseInstalledWindowsAppArguments(args)).toThrow(message)
  })
})

describe('the probe', () => {
  // The executable may be empty, as the probe asks merely whether it exists before the smokes. The
  // started list shows which smokes ran and in what order.
  async function probe(host: { platform: string; arch: string }, failure?: string) {
    const started: string[] = []
    const { success, error } = await probeInstalledWindowsRuntime(
      temporaryFolder({ 'CalvexAgent.exe': '' }),
      {
        ...host,
        smoke: () => started.push('command'),
        async hostSmoke() {
          started.push('host')
          if (failure) throw new Error(failure)
        },
      },
    )
    return { success, error, started }
  }

  test('succeeds only when both smokes have passed', async () => {
    const host = { platform: 'win32', arch: 'x64' }
    expect(await probe(host)).toEqual({ success: true, error: null, started: ['command', 'host'] })
    // The command smoke has passed by now, so this shows that a rejection from the second smoke
    // alone turns the result into a failure.
    expect(await probe(host, 'no echo')).toMatchObject({ success: false, error: 'no echo' })
  })

  test.for([
    ['linux', 'x64', 'requires a native Windows host'],
    ['win32', 'arm64', 'requires an x64 host; found arm64'],
  ] as const)(
    'does not call it a start when %s on %s would skip the smokes',
    async ([platform, arch, message]) => {
      // The empty list matters as much as the message: the host is refused before either smoke is
      // called.
      expect(await probe({ platform, arch })).toEqual({
        success: false,
        error: expect.stringContaining(message),
        started: [],
      })
    },
  )
})

test('a bad command line still gives a report, with status 2', () => {
  expect(runReport('inspect-installed.ts')).toMatchObject({
    ...{ status: 2, installRoot: null, valid: false },
    errors: [expect.stringMatching(/^usage: /)],
  })
  // The value `a` is consumed as the folder, which leaves `b` over. The refusal comes before any
  // path is resolved, so both paths are empty.
  expect(runReport('probe-installed.ts', '--install-root', 'a', 'b')).toEqual({
    ...{ status: 2, installRoot: '', executable: '', success: false },
    error: 'unexpected argument: b',
  })
})
