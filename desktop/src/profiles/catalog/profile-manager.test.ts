/*
 * Exercises the profile catalog on real temporary folders: naming, listing, creating, deleting and
 * selecting. `setUp` lays out the profiles and an optional stored selection, and most tests then
 * compare the folder's entries before and after, because a leftover staging entry or a vanished
 * folder is the damage to be caught. Some deletion cases run through a separate script or a
 * Windows environment, for behaviour that depends on the platform.
 */
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { permissions, temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { WEB_BUNDLES, writeProfile } from '../../../testing/profiles.ts'
import { runScript } from '../../../testing/run-script.ts'
import { requireWindows, windowsPath } from '../../../testing/wine.ts'
import {
  assertDesktopProfileName,
  beginDesktopProfileStartup,
  canDeleteDesktopProfile,
  createDesktopWebProfile,
  deleteDesktopProfile,
  listDesktopProfiles,
  readDesktopProfileState,
  selectDesktopProfile,
} from './profile-manager.ts'
import { desktopProfileStatePath } from './selection.ts'

/**
 * Has the shape of an entry left by an interrupted creation. It must be refused as a name, or such
 * leftovers would be listed as profiles.
 */
const STAGING = '.work.creating-12-0b9f6c1e-8a3d-4f2b-9c7e-5d1a2b3c4d5e'
/**
 * Compact on purpose: the code under test writes indented JSON, so a comparison of the text shows
 * whether the file was rewritten.
 */
const selecting = (active: string) => JSON.stringify({ version: 2, active })

/**
 * Home and state live in separate temporary folders. Without `state` no file is written, while an
 * empty string writes an empty file. `running` is merely the name given as current; a profile of
 * that name exists only if the test lists it.
 */
function setUp(profiles: string[] = [], state?: string) {
  const home = temporaryFolder()
  const statePath = desktopProfileStatePath(temporaryFolder())
  for (const name of profiles) writeProfile(home, name)
  if (state !== undefined) writeFiles(dirname(statePath), { 'state.json': state })
  return {
    home,
    statePath,
    deletion: { home, selectionStatePath: statePath, currentProfileName: 'running' },
    entries: () => readdirSync(join(home, 'profiles')).sort(),
  }
}

describe('names', () => {
  test.each([
    '',
    '..',
    '../up',
    'a\\b',
    'a\nb',
    'a\u0085b',
    'a:b',
    'con.txt',
    'LPT9',
    'dot.',
    'blank ',
    'node_modules',
    STAGING,
    'é'.repeat(128),
    7,
  ])('refuses %j', (name) => {
    expect(() => assertDesktopProfileName(name)).toThrow(
      `tovu-plugin-desktop: invalid desktop profile name ${JSON.stringify(name)}`,
    )
  })

  // The length limit counts UTF-8 bytes, not characters: 85 times three bytes is 255 and passes,
  // while the 128 two-byte letters refused above make 256. `console` shows that only the exact
  // device name is reserved. Both operations also use a staging entry, so the longest names must
  // survive that too.
  test.each(['工作 profile', '.hidden', 'console', `a${'😀'.repeat(63)}`, '工'.repeat(85)])(
    'creates, lists and deletes %s',
    async (name) => {
      const { home, deletion, entries } = setUp()
      createDesktopWebProfile(home, name)
      expect(listDesktopProfiles(home).map((profile) => profile.name)).toEqual([name])
      await deleteDesktopProfile(deletion, name)
      expect(entries()).toEqual([])
    },
  )
})

describe('discovery', () => {
  test('judges each profile on its own, and skips what is no profile', () => {
    // The last two have proper manifests, so only their names keep them out of the listing.
    const { home } = setUp(['work', 'node_modules', STAGING])
    // The same package that is a problem for `embedded` is tolerated here, as the default
    // profile's list is repaired later.
    writeProfile(home, 'desktop', ['tovu-plugin-desktop'])
    writeProfile(home, 'broken', 'base')
    writeProfile(home, 'embedded', [...WEB_BUNDLES, 'tovu-plugin-desktop'])
    writeProfile(home, 'Headless', WEB_BUNDLES.slice(0, 1))
    writeProfile(home, 'wrong-order', WEB_BUNDLES.toReversed())
    // A manifest that cannot be parsed still makes a listed profile with a problem. A folder
    // without a manifest, or a plain file, is no profile at all.
    writeFiles(home, {
      'profiles/garbled/package.json': '{',
      'profiles/empty/notes.txt': '',
      'profiles/file': '',
    })
    // Link targets are relative to the profiles folder. `linked` is listed because the manifest is
    // found through it; `dangling` leads to none and drops out.
    symlinkSync('work', join(home, 'profiles/linked'))
    symlinkSync('gone', join(home, 'profiles/dangling'))

    // The sort goes by character code, so `Headless` precedes `broken`. A missing or misplaced
    // bundle gives false without a problem: in `wrong-order` the base comes after the web app.
    expect(
      listDesktopProfiles(home).map(({ name, webCapable, problem }) => [name, webCapable, problem]),
    ).toEqual([
      ['desktop', true, undefined],
      ['Headless', false, undefined],
      ['broken', false, 'tovu.profile.bundles must be an array of package names'],
      [
        'embedded',
        false,
        'tovu-plugin-desktop is launcher-owned and must not appear in tovu.profile.bundles',
      ],
      ['garbled', false, expect.stringContaining('package.json')],
      ['linked', true, undefined],
      ['work', true, undefined],
      ['wrong-order', false, undefined],
    ])
  })
})

describe('creation', () => {
  test('makes a whole Web profile under its own name', () => {
    const { home, entries } = setUp()
    // `dir` is taken out because it lies in a random temporary folder.
    const { dir, ...summary } = createDesktopWebProfile(home, 'work')
    expect(summary).toEqual({ name: 'work', exists: true, bundles: WEB_BUNDLES, webCapable: true })
    expect(readdirSync(dir).sort()).toEqual(['korvel.patch.yml', 'package.json', 'pnpm-workspace.yaml'])
    expect(JSON.parse(readFileSync(join(dir, 'package.json'), 'utf8')).name).toBe('tovu-profile-work')
    expect(entries()).toEqual(['work'])
  })

  test('replaces nothing, not even a dangling link', () => {
    const { home, entries } = setUp(['work'])
    // An existence check that follows links would call this name free, and the final rename could
    // then replace the link.
    symlinkSync('gone', join(home, 'profiles/link'))
    for (const name of ['work', 'link'])
      expect(() => createDesktopWebProfile(home, name)).toThrow(`profile "${name}" already exists`)
    expect(entries()).toEqual(['link', 'work'])
  })
})

describe('deletion', () => {
  const deleteOnWindows = (options: object, name: string) =>
    runScript(join(import.meta.dirname, 'fixtures/delete-profile.js'), [JSON.stringify(options), name])

  test.each([
    ['running', 'current profile "running" cannot be deleted'],
    ['desktop', 'selected profile "desktop" cannot be deleted'],
    ['absent', 'profile "absent" does not exist'],
    ['bare', 'profile "bare" does not exist'],
    ['linked', 'profile "linked" is not a real directory'],
    ['unsafe', 'profile "unsafe" has an unsafe manifest'],
  ])('refuses %s', async (name, message) => {
    // No selection is stored, so `desktop` counts as the selected profile.
    const { home, deletion, entries } = setUp(['running', 'desktop'])
    // `bare` has no manifest, while in `unsafe` the manifest's path is itself a folder.
    writeFiles(home, { 'profiles/bare/notes.txt': '', 'profiles/unsafe/package.json/x': '' })
    symlinkSync('desktop', join(home, 'profiles/linked'))
    expect(canDeleteDesktopProfile(deletion, name)).toBe(false)
    await expect(deleteDesktopProfile(deletion, name)).rejects.toThrow(message)
    // The two profiles from `setUp`, `bare`, `unsafe` and `linked` must all still be there.
    expect(entries()).toHaveLength(5)
  })

  test('leaves a folder whole that the profile links to', async () => {
    const { home, deletion, entries } = setUp(['work'])
    // Lies outside the home, so its `package.json` survives only if the removal deletes the link
    // and does not descend into it.
    const plugin = temporaryFolder({ 'package.json': '{}' })
    symlinkSync(plugin, join(home, 'profiles/work/plugin'))
    expect(await deleteOnWindows(deletion, 'work')).toMatchObject({ status: 0 })
    expect([entries(), readdirSync(plugin)]).toEqual([[], ['package.json']])
  })

  test('can be tried again after a file in use has stopped it halfway', async () => {
    const { home, deletion, entries } = setUp(['work'])
    writeFiles(home, { 'profiles/work/report.in-use': '' })
    expect((await deleteOnWindows(deletion, 'work')).stderr).toContain('file in use')
    // Being deletable again proves more than the folder's return: without its `package.json` the
    // profile would be refused as not existing.
    expect([entries(), canDeleteDesktopProfile(deletion, 'work')]).toEqual([['work'], true])
  })

  test('does not take another spelling for the running profile where the disk ignores case', async (context) => {
    const windows = await requireWindows(context)
    const { home, statePath } = setUp(['running', 'idle'])
    const options = {
      home: windowsPath(home),
      selectionStatePath: windowsPath(statePath),
      currentProfileName: 'running',
    }
    const canDelete = (name: string) =>
      windows.evaluate(join(import.meta.dirname, 'deletion.ts'), 'canDeleteDesktopProfile', options, name)
    // `RUNNING` differs from the current name and so passes that guard, yet no listed entry is
    // spelled that way. `idle` shows that the false does not come from a broken setup.
    expect(await Promise.all(['RUNNING', 'idle'].map(canDelete))).toEqual([false, true])
  })

  test.each(['desktop', 'line\u2028separator'])(
    'hides %j while cleaning up, and puts it back when that fails',
    async (name) => {
      // Selecting `work` frees `desktop` for deletion; `work` itself need not exist.
      const { home, deletion, entries } = setUp([name], selecting('work'))
      const seen: unknown[] = []
      const options = {
        ...deletion,
        // Runs while the folder bears its staging name, which the listing does not accept.
        clearDisabledState: () => void seen.push(listDesktopProfiles(home)),
        // Fails before anything is removed, so the folder can return complete.
        clearCheckpoint: () => Promise.reject(new Error('locked')),
      }
      expect(canDeleteDesktopProfile(options, name)).toBe(true)
      await expect(deleteDesktopProfile(options, name)).rejects.toThrow('locked')
      // One call, which saw an empty list, and afterwards the old name again.
      expect([seen, entries()]).toEqual([[[]], [name]])
    },
  )
})

describe('selection', () => {
  // The columns after the title are the stored text, the existing profiles, the expected
  // selection, whether the state counts as recovered, and the entries afterwards. Padding adds
  // only spaces, which JSON permits at the end, so 4096 against 4097 tests size alone. In the last
  // row the staging entry does not count as a remaining profile, so the start falls back to
  // `desktop`.
  test.each([
    ['nothing stored, no profiles', undefined, [], 'desktop', false, ['desktop']],
    ['nothing stored, other profiles', undefined, ['work'], 'desktop', false, ['desktop', 'work']],
    ['a malformed state', '{broken', [], 'desktop', true, ['desktop']],
    ['an earlier version', '{"version":1,"active":"work"}', ['work'], 'desktop', true, ['desktop', 'work']],
    ['an unsafe name', selecting('../work'), ['desktop'], 'desktop', true, ['desktop']],
    ['a state at the size limit', selecting('work').padEnd(4096), ['work'], 'work', false, ['work']],
    [
      'a state over the size limit',
      selecting('work').padEnd(4097),
      ['work'],
      'desktop',
      true,
      ['desktop', 'work'],
    ],
    ['a selection with no profile left', selecting('work'), [STAGING], 'desktop', true, [STAGING, 'desktop']],
  ])('starts from %s', (_, stored, profiles, active, recoveredState, after) => {
    const { home, statePath, entries } = setUp(profiles, stored)
    expect(beginDesktopProfileStartup(statePath, home)).toEqual({
      profileName: active,
      state: { version: 2, active },
      recoveredState,
    })
    // The state is written afresh even when it was readable, which also drops the padding.
    expect(readFileSync(statePath, 'utf8')).toBe(`{\n  "version": 2,\n  "active": "${active}"\n}\n`)
    expect([permissions(statePath), permissions(dirname(statePath))]).toEqual([0o600, 0o700])
    // `desktop` appears wherever it became the selection and was missing.
    expect(entries()).toEqual(after)
  })

  test('fails the start, changing nothing, when the selected profile is gone and others remain', () => {
    const { home, statePath, entries } = setUp(['other'], selecting('work'))
    expect(() => beginDesktopProfileStartup(statePath, home)).toThrow('profile "work" does not exist')
    // The compact text is unchanged, so no state was written before the failure.
    expect([entries(), readFileSync(statePath, 'utf8')]).toEqual([['other'], selecting('work')])
  })

  test('keeps the files of a default profile that has lost its manifest', () => {
    const { home, statePath, entries } = setUp()
    writeFiles(home, { 'profiles/desktop/notes.txt': 'mine' })
    beginDesktopProfileStartup(statePath, home)
    // A dot sorts before letters, so the folder moved aside comes first.
    const [aside = '', ...rest] = entries()
    expect([aside, rest]).toEqual([expect.stringMatching(/^\.desktop\.incomplete-/), ['desktop']])
    expect(readFileSync(join(home, 'profiles', aside, 'notes.txt'), 'utf8')).toBe('mine')
  })

  test('admits only a profile that can run', () => {
    const { home, statePath } = setUp()
    writeProfile(home, 'headless', WEB_BUNDLES.slice(0, 1))
    writeProfile(home, 'broken', 7)
    expect(() => selectDesktopProfile(statePath, home, 'headless')).toThrow(
      'must directly include @tarnel-ai/tovu-base before @tarnel-ai/tovu-web-app',
    )
    expect(() => selectDesktopProfile(statePath, home, 'broken')).toThrow(
      'cannot be selected: tovu.profile.bundles',
    )
    // A refused selection must not even create the state file.
    expect(existsSync(statePath)).toBe(false)
  })

  test('neither reads nor writes through a link', () => {
    // The empty state is there to create the folder and a file that can be swapped for a link.
    const { home, statePath } = setUp(['work', 'other'], '')
    const elsewhere = temporaryFolder({ 'state.json': selecting('other') })
    rmSync(statePath)
    symlinkSync(join(elsewhere, 'state.json'), statePath)
    // The link's target selects `other`, so getting `desktop` shows that it was not followed.
    expect(readDesktopProfileState(statePath).active).toBe('desktop')
    selectDesktopProfile(statePath, home, 'work')
    // The write replaced the link with a regular file.
    expect(lstatSync(statePath).isFile()).toBe(true)

    // Now the folder is the link, and the selection must fail, since a file written there would
    // land elsewhere.
    rmSync(dirname(statePath), { recursive: true })
    symlinkSync(elsewhere, dirname(statePath))
    expect(() => selectDesktopProfile(statePath, home, 'work')).toThrow('directory is not private')
    expect(readFileSync(join(elsewhere, 'state.json'), 'utf8')).toBe(selecting('other'))
  })
})
