/*
 * Builds pairs in temporary checkouts and checks the order of child processes, the manifest, and
 * the refusals along the way. `laboratory` starts from real options, redirects the folders and
 * replaces the child runner, so a test can make the packager misbehave and look at the recorded
 * children afterwards. The hook is also tested alone, with one part of a valid authorization
 * changed at a time. The last test edits a finished manifest field by field and expects the reader
 * to name the broken rule.
 */
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { isRecord } from '../../src/contracts/records.ts'
import { temporaryFolder, writeFiles } from '../../testing/files.ts'
import { smallestExecutable } from '../../testing/windows-executable.ts'
import { createWindowsNsisAbBuildOptions, type WindowsNsisAbBuildOptions } from './build-options.ts'
import { buildWindowsNsisAb } from './build-pair.ts'
import { identifyWindowsNsisAbTree } from './identity.ts'
import verifyNsisAbPrepackagedBuild, {
  NSIS_AB_HOOK_AUTHORIZATION_FILE,
  NSIS_AB_HOOK_TOKEN_ENV,
} from './prepackaged-hook.ts'
import { readWindowsNsisAbManifest } from './read-manifest.ts'
import { assertIsolatedPackagerLibraryResolution } from './staged-builder.ts'

/**
 * All values are the same word, so one search through the recorded environments finds any that got
 * through. The lower-case name covers matching without regard to case.
 */
const CREDENTIALS = { win_csc_link: 'secret', CSC_KEY_PASSWORD: 'secret', APPLE_ID: 'secret' }

/**
 * A checkout with the real patch and the real patched templates. Git and the hook really run;
 * the packager, which needs Windows, is played by `writeFiles`.
 */
function laboratory({ args = ['--label=candidate'], hookRuns = true, mutatedBy = '' } = {}) {
  // The environment is given explicitly, so a gate variable set around the test run cannot change
  // the outcome. The real options also supply the clock, the token source and the patch path.
  const real = createWindowsNsisAbBuildOptions(args, { PATH: process.env.PATH, ...CREDENTIALS })
  const workspaceRoot = temporaryFolder({ 'desktop/package.json': '{"version":"2.1.70"}' })
  execFileSync('git', ['init', '--quiet', workspaceRoot])
  const desktopRoot = join(workspaceRoot, 'desktop')
  const packagerLibraryRoot = join(workspaceRoot, 'node_modules/app-builder-lib')
  // The version check reads the package manifest, and the extraction template that B changes lies
  // among the NSIS templates.
  for (const name of ['package.json', 'templates/nsis']) {
    cpSync(join(real.packagerLibraryRoot, name), join(packagerLibraryRoot, name), { recursive: true })
  }
  // Keeps the label but moves the folder below the temporary desktop root, since the build refuses
  // an output outside its laboratory.
  const outputRoot = join(desktopRoot, 'dist/nsis-ab', basename(real.outputRoot))
  const shared = join(outputRoot, 'prepackaged/win-unpacked')

  function playPackager(outDir: string, env: NodeJS.ProcessEnv): void {
    // The last segment of the output folder tells the runs apart: 'prepackaged' makes the
    // application, while 'direct' and 'staged' make installers.
    const run = basename(outDir)
    if (run === 'prepackaged') {
      writeFiles(shared, { 'resources/app.asar': 'archive', 'resources/app.asar.unpacked/a.node': 'native' })
      return
    }
    writeFiles(outDir, { 'CalvexAgent-x64-Setup.exe': smallestExecutable() })
    // A helper added by 'direct' arrives before the application is fingerprinted and is accepted.
    // Added by 'staged', it arrives afterwards and must fail the build.
    if (run === mutatedBy) writeFiles(shared, { 'resources/elevate.exe': 'helper' })
    // Called once the installer exists, as the packager calls its hook after all artifacts.
    // Leaving it out keeps the authorization unconsumed.
    if (hookRuns) verifyNsisAbPrepackagedBuild({ outDir }, { desktopRoot, env })
  }

  const children: { name: string; args: readonly string[]; env: NodeJS.ProcessEnv }[] = []
  const options: WindowsNsisAbBuildOptions = {
    ...real,
    ...{ platform: 'win32', arch: 'x64', gitExecutable: 'git', log() {} },
    ...{ workspaceRoot, desktopRoot, outputRoot, packagerLibraryRoot },
    // The build passes the output folder as the last argument. A child without one is recorded
    // under its command's name, and of these only git really runs, so the gate's command shell is
    // just noted.
    run(command, args, cwd, env) {
      const outDir = args.at(-1)?.split('directories.output=')[1]
      children.push({ name: basename(outDir ?? command), args, env })
      if (outDir) playPackager(outDir, env)
      else if (command === 'git') execFileSync(command, args, { cwd, env })
    },
  }
  return { options, children, manifestPath: join(outputRoot, 'nsis-ab-manifest.json') }
}

describe('building a pair', () => {
  test('wraps one application twice, without credentials, and writes a manifest that reads back', () => {
    const { options, children, manifestPath } = laboratory({ mutatedBy: 'direct' })
    // The manifest is written with a flag that fails on an existing file, so this build succeeds
    // only if the output folder is emptied first.
    writeFiles(options.outputRoot, { 'nsis-ab-manifest.json': 'of an earlier build' })
    const manifest = buildWindowsNsisAb(options)

    // The gate comes first, as `cmd.exe`. Git runs while the builder of B is prepared, hence
    // between the two installers.
    expect(children.map(({ name }) => name)).toEqual(['cmd.exe', 'prepackaged', 'direct', 'git', 'staged'])
    expect(JSON.stringify(children.map(({ env }) => env))).not.toContain('"secret"')
    const [, application, direct, , staged] = children
    for (const run of [application, direct, staged])
      expect(run?.env.CSC_IDENTITY_AUTO_DISCOVERY).toBe('false')
    // A shared token would let the authorization of one run serve the other.
    expect(direct?.env[NSIS_AB_HOOK_TOKEN_ENV]).not.toBe(staged?.env[NSIS_AB_HOOK_TOKEN_ENV])
    expect(staged?.args[0]).toBe(
      join(options.outputRoot, '.staged-builder/node_modules/electron-builder/cli.js'),
    )

    expect(readWindowsNsisAbManifest(manifestPath)).toEqual(manifest)
    expect(manifest.provenance.gateRan).toBe(true)
    // The helper added during A's run belongs to the recorded application, because the application
    // is described after both installers are built.
    expect(manifest.application.resources.files.map(({ path }) => path)).toContain('elevate.exe')
    expect(manifest.variants.staged.installer.path).toBe('staged/CalvexAgent-x64-Setup.exe')
  })

  test('the builder of B differs from ours in the extraction template alone', () => {
    const { options } = laboratory()
    const { extractTemplateSha256 } = buildWindowsNsisAb(options).variants.staged
    // Files are compared by digest, not by path, so a copy counts as different only if its content
    // occurs nowhere in our library.
    const ours = new Set(
      identifyWindowsNsisAbTree(options.packagerLibraryRoot).files.map((file) => file.sha256),
    )
    const copy = identifyWindowsNsisAbTree(
      join(options.outputRoot, '.staged-builder/node_modules/app-builder-lib'),
    )
    expect(copy.files.filter((file) => !ours.has(file.sha256))).toMatchObject([
      { path: 'templates/nsis/include/extractAppPackage.nsh', sha256: extractTemplateSha256 },
    ])
  })

  test('records a skipped gate', () => {
    // Repeating this option is harmless, unlike repeating the label.
    const { options, children } = laboratory({ args: ['--skip-check', '--skip-check'] })
    const { provenance } = buildWindowsNsisAb(options)
    // The two packager runs for installers, the one for the application, and git; the gate is the
    // child that is absent.
    expect(children).toHaveLength(4)
    expect(provenance).toMatchObject({
      gateRan: false,
      skipCheck: { requested: true, source: '--skip-check' },
    })
  })

  test.for([
    [{ mutatedBy: 'staged' }, 'mutated the shared prepackaged application'],
    [{ hookRuns: false }, 'direct builder did not consume its one-time afterAll authorization'],
  ] as const)('leaves no manifest after a packager run with %j', ([fault, message]) => {
    const { options, manifestPath } = laboratory(fault)
    expect(() => buildWindowsNsisAb(options)).toThrow(message)
    expect(existsSync(manifestPath)).toBe(false)
  })

  test('refuses a wrong host, folder, provenance or packager before any child starts', () => {
    const { options, children } = laboratory()
    // Each change is spread over otherwise valid options, so it breaks one rule. The parent of the
    // output folder is the laboratory itself, which is not below itself. The desktop folder has a
    // readable version, 2.1.70, but not the pinned one.
    const refusals: [Partial<WindowsNsisAbBuildOptions>, string][] = [
      [{ platform: 'linux' }, 'require a native Windows host'],
      [{ arch: 'arm64' }, 'require x64; received arm64'],
      [{ runtimeVersion: '23.1.0' }, '23.1.0'],
      [{ outputRoot: join(options.outputRoot, '..') }, 'output must be a child of'],
      [{ skipCheck: true }, 'option and provenance are inconsistent'],
      [{ packagerRoot: options.desktopRoot }, 'received 2.1.70'],
    ]
    for (const [change, message] of refusals) {
      expect(() => buildWindowsNsisAb({ ...options, ...change })).toThrow(message)
    }
    expect(children).toEqual([])
  })

  // The first two cases also carry an unknown argument, which shows that label errors are reported
  // first. `..` consists of permitted characters, yet as a folder name it would climb out of the
  // laboratory.
  test.for([
    [['other', '--label=a', '--label=b'], '--label may only be provided once'],
    [['other', '--label=..'], '--label must contain only letters'],
    [['--label='], '--label must contain only letters'],
    [['--label', 'a'], 'unknown argument: --label'],
  ] as const)('refuses the arguments %j', ([args, message]) => {
    expect(() => createWindowsNsisAbBuildOptions(args)).toThrow(message)
  })

  test('refuses a copied packager that would load the outer library', () => {
    // No `node_modules` lies beside the copied script, so Node's lookup climbs to the one in the
    // root and finds the outer library.
    const root = temporaryFolder({ 'node_modules/app-builder-lib/package.json': '{}', 'copy/library/a': '' })
    expect(() =>
      assertIsolatedPackagerLibraryResolution(join(root, 'copy/cli.js'), join(root, 'copy/library'), 'win32'),
    ).toThrow(`received ${join(root, 'node_modules/app-builder-lib')}`)
  })
})

describe('the hook that stands in for the fuse gate', () => {
  const TOKEN = 'a'.repeat(32)

  // The defaults describe a valid run. `token` is what the environment carries, `granted`
  // overrides fields of the stored authorization, and `extra` names a folder left beside the
  // artifacts.
  function authorizedRun({ folder = 'dist/nsis-ab/a/direct', token = TOKEN, granted = {}, extra = 'logs' }) {
    const application = 'dist/nsis-ab/a/prepackaged/win-unpacked'
    const desktopRoot = temporaryFolder({ [`${application}/resources/app.asar`]: '' })
    const outDir = join(desktopRoot, folder)
    const prepackaged = join(desktopRoot, application)
    const authorization = { schemaVersion: 1, token: TOKEN, variant: 'direct', prepackaged, ...granted }
    writeFiles(outDir, { [NSIS_AB_HOOK_AUTHORIZATION_FILE]: JSON.stringify(authorization) })
    mkdirSync(join(outDir, extra))
    return () =>
      verifyNsisAbPrepackagedBuild({ outDir }, { desktopRoot, env: { [NSIS_AB_HOOK_TOKEN_ENV]: token } })
  }

  test('accepts an authorized run once', () => {
    const hook = authorizedRun({})
    // The first call uses up the authorization file, so the same call fails the second time.
    expect(hook()).toEqual([])
    expect(hook).toThrow('authorization is missing or unreadable')
  })

  // The second folder ends like a permitted one but does not start at the desktop root. An empty
  // token fails for its form, while 32 times 'b' is well formed and fails only in the comparison.
  test.for([
    [{ folder: 'dist/release' }, 'outside an NSIS A/B artifact build'],
    [{ folder: 'other/dist/nsis-ab/a/direct' }, 'outside an NSIS A/B artifact build'],
    [{ token: '' }, 'token is missing or malformed'],
    [{ token: 'b'.repeat(32) }, 'does not match this build'],
    [{ granted: { variant: 'staged' } }, 'does not match this build'],
    [{ granted: { prepackaged: '/' } }, 'does not name the verified shared application'],
    [{ extra: 'win-unpacked' }, 'contains unpacked applications: win-unpacked'],
  ] as const)('refuses %j', ([change, message]) => {
    expect(authorizedRun(change)).toThrow(message)
  })
})

test('reading a manifest names the first rule that an edit breaks', () => {
  const { options, manifestPath } = laboratory()
  const manifest = buildWindowsNsisAb(options)
  const { files } = manifest.application.tree
  // Follows a dotted key to the owner of its last step, with numbers indexing arrays, and changes
  // a clone so that edits do not add up. Serializing drops a field set to undefined, so that value
  // tests a missing field, whereas null stays in the file.
  const readWith = (key: string, value: unknown) => {
    const edited = structuredClone(manifest)
    const steps = key.split('.')
    const last = steps.pop() ?? ''
    const owner = steps.reduce<unknown>((parent, step) => Reflect.get(Object(parent), step), edited)
    if (isRecord(owner)) owner[last] = value
    writeFileSync(manifestPath, JSON.stringify(edited))
    return readWindowsNsisAbManifest(manifestPath)
  }

  // Must come before the first `readWith`, which overwrites the file with compact JSON.
  expect(readFileSync(manifestPath, 'utf8')).toMatch(/^\{\n {2}"schemaVersion": 2,\n.*\}\n$/s)
  expect(readWith('application.unpacked', null).application.unpacked).toBeNull()
  // The two files hold 7 and 6 bytes, 13 in total. A size of 99 makes the sum 105, so the total is
  // reported; a changed digest leaves the sum intact and surfaces only in the tree digest.
  const edits: [string, unknown, string][] = [
    ['schemaVersion', 1, 'unsupported Windows NSIS A/B manifest'],
    ['createdAt', '', 'manifest.createdAt must be a non-empty string'],
    ['packagerVersion', '1.0.0', manifest.packagerVersion],
    ['provenance.gateRan', false, 'gate and skip-check state are inconsistent'],
    ['provenance.skipCheck.source', 'other', 'manifest.provenance.skipCheck.source is unsupported'],
    ['provenance.signing.state', 'signed', 'must describe the credential-free unsigned build'],
    ['application.directory', 'a\\b', 'directory must be a normalized manifest-relative path'],
    ['application.unpacked', undefined, 'manifest.application.unpacked must be an object'],
    ['application.tree.fileCount', 9, 'manifest.application.tree.files must match fileCount'],
    ['application.tree.files', files.toReversed(), 'files must be uniquely sorted by path'],
    ['application.tree.files.0.path', 'a\\b', 'files[0].path must use normalized forward slashes'],
    ['application.tree.files.1.kind', 'folder', 'files[1].kind must be file or symlink'],
    ['application.tree.files.0.size', 99, 'tree.totalBytes does not match files'],
    ['application.tree.files.0.sha256', '0'.repeat(64), 'tree.treeSha256 does not match files'],
    ['application.appArchive.size', -1, 'appArchive.size must be a non-negative safe integer'],
    ['variants.direct.builder', 'other', 'manifest.variants.direct has an unexpected builder identity'],
    ['variants.staged.installer.path', '../a', 'NSIS A/B path must be normalized: ../a'],
    ['variants.staged.extractTemplateSha256', 'A'.repeat(64), 'must be a lowercase SHA-256 digest'],
  ]
  for (const [key, value, message] of edits) expect(() => readWith(key, value), key).toThrow(message)
})
