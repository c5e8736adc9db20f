/*
 * Exercises the workspace correction and the reinstall decision on temporary profiles. Most cases
 * only write the files that pnpm would leave behind and compare the answer. The last table runs
 * real installs against a local registry, to show that one install is enough to turn the answer
 * back to false.
 */
import { chmodSync, linkSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parse } from 'yaml'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { packageRegistry } from '../../../testing/package-registry.ts'
import { packageRuntime } from '../../../testing/package-runtime.ts'
import { materializeProfile } from '../packages/materializer.ts'
import { profileRequiresDependencyMigration, reconcileProfileWorkspace } from './workspace.ts'

const WORKSPACE = 'pnpm-workspace.yaml'
const MODULES = 'node_modules/.modules.yaml'
/**
 * Already meets all three rules, so `reconcileProfileWorkspace` leaves it alone and the reinstall
 * decision rests on the other files.
 */
const SOUND = 'packages:\n  - .\n\nnodeLinker: hoisted\nautoInstallPeers: false\n'
/**
 * Builds the install record with just the three values that the compatibility check reads.
 */
const modules = (linker: string, pnpm: string, limit: number) =>
  `nodeLinker: ${linker}\npackageManager: pnpm@${pnpm}\nvirtualStoreDirMaxLength: ${limit}\n`

/**
 * Calls the two functions in the order that a start does, passing on whether the workspace was
 * written. The given files replace the sound defaults of the same name.
 */
function needsMigration(files: Record<string, string>, platform: NodeJS.Platform = 'darwin'): boolean {
  const dir = temporaryFolder({ 'package.json': '{}', [WORKSPACE]: SOUND, ...files })
  return profileRequiresDependencyMigration(dir, reconcileProfileWorkspace(dir), platform)
}

// In the second case wrong values change in place, with their comments, while the missing
// `packages` key is added at the end.
test.each([
  [{}, SOUND],
  [
    { [WORKSPACE]: '# mine\nnodeLinker: isolated # why\ncustom: 1\nautoInstallPeers: true\n' },
    '# mine\nnodeLinker: hoisted # why\ncustom: 1\nautoInstallPeers: false\npackages:\n  - .\n',
  ],
])('corrects the workspace once, keeping comments and other keys (%#)', (files, expected) => {
  const dir = temporaryFolder(files)
  // The second call must find nothing to correct; otherwise every start would ask for a reinstall.
  expect([1, 2].map(() => reconcileProfileWorkspace(dir))).toEqual([true, false])
  expect(readFileSync(join(dir, WORKSPACE), 'utf8')).toBe(expected)
})

test('changes no value when it writes a long text anew', () => {
  // A line of 150 characters and a line holding a single space: folding or trimming by the YAML
  // printer would alter the value. The missing layout keys force the document to be printed again.
  const note = `${'word '.repeat(30)}\n \nb`
  const dir = temporaryFolder({ [WORKSPACE]: `note: ${JSON.stringify(note)}\n` })
  reconcileProfileWorkspace(dir)
  expect(parse(readFileSync(join(dir, WORKSPACE), 'utf8'))).toMatchObject({ note })
})

test('corrects the workspace in one step, so that an application killed meanwhile can start again', () => {
  const dir = temporaryFolder({ [WORKSPACE]: 'custom: 1\n' })
  const [path, seenBefore] = [join(dir, WORKSPACE), join(dir, 'seen before')]
  chmodSync(path, 0o640)
  // The hard link keeps hold of the original file. Writing in place would change the text seen
  // through it; replacing the file leaves the link with the old text, so no half-written workspace
  // can appear under the real name.
  linkSync(path, seenBefore)
  reconcileProfileWorkspace(dir)
  expect(readFileSync(seenBefore, 'utf8')).toBe('custom: 1\n')
  expect(statSync(path).mode & 0o777, 'another mode would count as a change in a rollback').toBe(0o640)
})

// These are the user's own settings, so faults in them throw, unlike damage to pnpm's files, which
// only leads to a reinstall.
test.each([
  ['a: [', 'invalid Profile pnpm document at'],
  ['- a', 'must hold a YAML map'],
  [`${SOUND}virtualStoreDirMaxLength: -1`, 'virtualStoreDirMaxLength must be a non-negative integer'],
])('refuses the workspace %j', (text, message) => {
  expect(() => needsMigration({ [WORKSPACE]: text })).toThrow(message)
})

/**
 * Fits macOS and Linux, where the default limit is 120. On Windows it is 60, so the same record
 * asks for a reinstall there.
 */
const installed = { [MODULES]: modules('hoisted', '11.7.0', 120) }
/**
 * The leading keys and blank lines check that the settings section is found anywhere in the text
 * and cut off before `importers`.
 */
const LOCKFILE = 'lockfileVersion: 9\n\nsettings:\n  autoInstallPeers: false\n\nimporters:\n  .: {}\n'
/**
 * With a dependency declared, a missing lockfile counts as incompatible; without one it does not.
 */
const withDependency = { ...installed, 'package.json': '{"dependencies":{"a":"1"}}' }

// The first case has its workspace corrected and still needs no install, because there are neither
// dependencies nor installed packages. With packages present, the same correction is enough to
// require one.
test.each([
  ['nothing is installed', { [WORKSPACE]: '{}' }, 'darwin', false],
  [
    'all is in order',
    { ...withDependency, 'pnpm-lock.yaml': 'settings: {autoInstallPeers: false}' },
    'darwin',
    false,
  ],
  [
    'the limit is the configured one',
    { ...installed, [WORKSPACE]: `${SOUND}virtualStoreDirMaxLength: 120` },
    'win32',
    false,
  ],
  [
    "the lockfile follows a document about pnpm's own configuration",
    { ...withDependency, 'pnpm-lock.yaml': `---\nimporters: {}\n\n---\n${LOCKFILE}` },
    'darwin',
    false,
  ],
  ['no lockfile is wanted', { ...withDependency, [WORKSPACE]: `${SOUND}lockfile: false` }, 'darwin', false],
  ['the limit is that of Windows', { [MODULES]: modules('hoisted', '10', 60) }, 'win32', false],
  ['the limit is that of another system', installed, 'win32', true],
  ['the workspace had to be corrected', { ...installed, [WORKSPACE]: '{}' }, 'darwin', true],
  ['the layout is isolated', { [MODULES]: modules('isolated', '11.7.0', 120) }, 'darwin', true],
  ['an old pnpm installed', { [MODULES]: modules('hoisted', '9.12.0', 120) }, 'darwin', true],
  ['the state is damaged', { [MODULES]: '[' }, 'darwin', true],
  ['the lockfile is missing', withDependency, 'darwin', true],
  [
    'the lockfile installs peers',
    { ...installed, 'pnpm-lock.yaml': 'settings: {autoInstallPeers: true}' },
    'darwin',
    true,
  ],
] as const)('decides on a reinstall when %s', (_, files, platform, expected) => {
  expect(needsMigration(files, platform)).toBe(expected)
})

// Guards against an endless loop, in which each start would ask for an install that does not
// change the answer.
test.each([
  ['another limit', { [WORKSPACE]: `${SOUND}virtualStoreDirMaxLength: 90\n` }],
  ['an emptied record of the last install', { [MODULES]: '' }],
])('one install settles %s', async (_, change) => {
  const { origin } = await packageRegistry([{ manifest: { name: 'a', version: '1.0.0' } }])
  const runtime = packageRuntime()
  const { profileDir } = runtime
  // Passes false for the written flag, so only the lockfile and the install record can ask for an
  // install.
  const needsInstall = () => profileRequiresDependencyMigration(profileDir, false, process.platform)
  const manifest = '{"dependencies":{"a":"1.0.0"}}'
  writeFiles(profileDir, { 'package.json': manifest, [WORKSPACE]: SOUND, '.npmrc': `registry=${origin}` })
  await materializeProfile({ ...runtime, updateLockfile: true })
  expect(needsInstall()).toBe(false)

  // Either change makes the record disagree with the expected limit: the first expects 90, the
  // second leaves no recorded values at all.
  writeFiles(profileDir, change)
  expect(needsInstall()).toBe(true)
  await materializeProfile({ ...runtime, updateLockfile: true })
  expect(needsInstall()).toBe(false)
})
