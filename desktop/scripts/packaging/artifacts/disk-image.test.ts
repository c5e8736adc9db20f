/*
 * Runs the smoke and release verifications on a bundle of real files, with the macOS tools
 * replaced by a fake `run` that records each command and moves the bundle on attach and detach.
 * The tests then compare the order of the commands, the failures that were collected and what is
 * left in the mount folder. The last test starts the real script in a child process instead.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, readdirSync, renameSync, rmSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { errorMessage } from '../../../src/contracts/errors.ts'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { MACOS_UNIVERSAL_NATIVE_ENTRIES } from '../native/inventory.ts'
import { verifyMacRelease } from '../release/verify-mac-release.ts'
import { macSmokeVerificationOptions, verifyMacSmoke } from './verify-mac-smoke.ts'

const BUNDLE = 'Calvex智能体.app'
const EXECUTABLE = 'MacOS/Calvex智能体'
const UNPACKED = 'Resources/app.asar.unpacked'
const SPAWN_HELPER = `${UNPACKED}/node_modules/node-pty/prebuilds/darwin-x64/spawn-helper`
/**
 * The main executable is checked for both architectures first, then each native file for its own.
 * The order counts, because the recorded commands are compared as one list.
 */
const SLICES = ['x86_64', 'arm64', ...MACOS_UNIVERSAL_NATIVE_ENTRIES.map(({ arch }) => arch)]
const LIPO_RUNS = SLICES.map((arch) => `lipo -verify_arch ${arch}`)

/** A sound bundle in real files, which "attach" moves into the mount point and "detach" moves out. */
function diskImage({ images = ['a.dmg'], failing = /^$/ } = {}) {
  // `volume` holds the bundle while it is not mounted. `mounts` is the parent of the mount point,
  // so listing it shows whether clean-up removed that folder.
  const [volume, mounts] = [temporaryFolder(), temporaryFolder()]
  const contents = join(volume, BUNDLE, 'Contents')
  const natives = MACOS_UNIVERSAL_NATIVE_ENTRIES.map(({ path }) => `${UNPACKED}/${path}`)
  for (const name of ['Info.plist', EXECUTABLE, 'Resources/app.asar', ...natives]) {
    writeFiles(contents, { [name]: 'x' })
    // Each file starts with its execute bits set, so a test that damages one property has only
    // that fault to report.
    chmodSync(join(contents, name), 0o755)
  }

  // The block map begins like the image but does not end in `.dmg`, so it must not count as a
  // second one.
  const distDir = temporaryFolder({
    'a.dmg.blockmap': '',
    ...Object.fromEntries(images.map((name) => [name, ''])),
  })
  const mountPoint = join(mounts, 'mount')
  const commands: string[] = []
  const options = {
    ...macSmokeVerificationOptions(distDir),
    nativeEntries: MACOS_UNIVERSAL_NATIVE_ENTRIES,
    makeMountPoint() {
      // Moving a fresh temporary folder here gives an empty mount point at a known path.
      renameSync(temporaryFolder(), mountPoint)
      return mountPoint
    },
    run(command: string, args: readonly string[]) {
      // Absolute paths differ on each run, so they are dropped: `hdiutil attach /x/a.dmg
      // -mountpoint /y/mount -nobrowse -readonly` is recorded as `hdiutil attach -mountpoint
      // -nobrowse -readonly`.
      const line = [command, ...args.filter((arg) => !arg.startsWith('/'))].join(' ')
      commands.push(line)
      // Thrown before the move, so a failing detach leaves the bundle in the mount point. The
      // default pattern matches only an empty line, which no command gives.
      if (failing.test(line)) throw new Error(`${command} failed`)
      if (args[0] === 'attach') renameSync(join(volume, BUNDLE), join(mountPoint, BUNDLE))
      if (args[0] === 'detach') renameSync(join(mountPoint, BUNDLE), join(volume, BUNDLE))
    },
  }
  return { options, contents, commands, leftBehind: () => readdirSync(mounts) }
}

function failuresOf(verify: () => unknown): string[] {
  try {
    verify()
  } catch (cause) {
    if (cause instanceof AggregateError) return [cause.message, ...cause.errors.map(errorMessage)]
    // An error of another kind is not a collected failure, so it must fail the test itself.
    throw cause
  }
  return []
}

test.for([
  ['smoke', verifyMacSmoke, ['plutil -lint', ...LIPO_RUNS]],
  [
    'release',
    verifyMacRelease,
    [
      ...LIPO_RUNS,
      'codesign --verify --deep --strict --verbose=2',
      'spctl --assess --type execute --verbose=4',
      'xcrun stapler validate',
    ],
  ],
] as const)('passes a sound %s image and leaves nothing mounted', ([, verify, checks]) => {
  const { options, commands, leftBehind } = diskImage()
  expect(verify(options).dmgPath).toBe(join(options.distDir, 'a.dmg'))
  expect(commands).toEqual(['hdiutil attach -mountpoint -nobrowse -readonly', ...checks, 'hdiutil detach'])
  expect(leftBehind()).toEqual([])
})

test.for([[[]], [['a.dmg', 'b.dmg']]])('mounts nothing when the folder holds %j', ([images = []]) => {
  const { options, commands, leftBehind } = diskImage({ images })
  expect(() => verifyMacSmoke(options)).toThrow(
    `exactly one DMG in ${options.distDir}; found ${images.length}`,
  )
  // The images are counted before the mount point is made, so neither a command nor a folder may
  // appear.
  expect([commands, leftBehind()]).toEqual([[], []])
})

const remove = (path: string) => rmSync(path)
const empty = (path: string) => truncateSync(path)
const dropExecuteBits = (path: string) => chmodSync(path, 0o644)

test.for([
  ['Info.plist', remove, 'packaged application is missing '],
  [EXECUTABLE, remove, 'is missing its main executable: '],
  [EXECUTABLE, dropExecuteBits, 'has an invalid main executable: '],
  ['Resources/app.asar', empty, 'archive is empty: '],
  [SPAWN_HELPER, remove, 'universal application is missing '],
  [SPAWN_HELPER, empty, 'has an invalid native file: '],
  [SPAWN_HELPER, dropExecuteBits, 'non-executable spawn-helper'],
] as const)('refuses a bundle with a damaged %s, and still cleans up', ([file, damage, fault]) => {
  const { options, contents, leftBehind } = diskImage()
  // The damage is done before attach, and the file then moves into the mount point with its
  // bundle.
  damage(join(contents, file))
  // Exactly one failure after the headline also shows that detach and the removal of the mount
  // point succeeded.
  expect(failuresOf(() => verifyMacSmoke(options))).toEqual([
    'failed to verify macOS smoke DMG a.dmg',
    expect.stringMatching(new RegExp(`${fault}.*${file}$`)),
  ])
  expect(leftBehind()).toEqual([])
})

test('reports a rejection, then each clean-up failure, and deletes nothing that is still mounted', () => {
  // The pattern fails both the `spctl` check and the detach. The bundle then stays in the mount
  // point, so removing that folder fails too, which makes three failures in the order they
  // happened.
  const { options, leftBehind } = diskImage({ failing: /^spctl|detach/ })
  expect(failuresOf(() => verifyMacRelease(options))).toEqual([
    'failed to verify macOS release DMG a.dmg',
    'spctl failed',
    'hdiutil failed',
    expect.stringContaining('ENOTEMPTY'),
  ])
  expect(leftBehind()).toEqual(['mount'])
})

test('the command prints the inner failure indented, and removes its mount point', () => {
  const [distDir, temporary] = [temporaryFolder({ 'a.dmg': '' }), temporaryFolder()]
  const command = [join(import.meta.dirname, 'verify-mac-smoke.ts'), distDir]
  // This PATH has no `hdiutil`, so attach fails the same way on every machine. TMPDIR puts the
  // mount point in a folder that the test can list.
  const env = { PATH: distDir, TMPDIR: temporary }
  const { status, stderr } = spawnSync(process.execPath, command, { env, encoding: 'utf8' })
  expect([status, stderr]).toEqual([
    1,
    'failed to verify macOS smoke DMG a.dmg\n  spawnSync hdiutil ENOENT\n',
  ])
  expect(readdirSync(temporary)).toEqual([])
})
