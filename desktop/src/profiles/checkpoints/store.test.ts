/*
 * Drives the checkpoint store against real temporary folders and checks what ends up on disk, in
 * the slots as well as in the live home. The folders come from setUp, whose clock moves on one
 * second per reading unless a test brings its own, so capture times show which start filled which
 * slot. Damage is done by editing slot files directly, and crashes by killing a child process at
 * one step after another. The read-only usage probe runs over the same folders, to show where it
 * agrees with the store and where it is stricter.
 */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished } from 'vitest'
import { permissions, temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { requireWindows, windowsPath } from '../../../testing/wine.ts'
import {
  clearDesktopProfileCheckpoint,
  DesktopProfileCheckpoint,
  type ProfileCheckpointOptions,
} from './store.ts'
import { inspectLatestDesktopProfileCheckpointUsage } from './usage-probe.ts'

const MANIFEST = 'profiles/desktop/package.json'
const GOOD = '{"tovu":{"profile":{"bundles":["a","b"]}}}'

function setUp(options: ProfileCheckpointOptions = {}) {
  const home = temporaryFolder({ [MANIFEST]: GOOD, 'settings.yaml': 'a: 1\n' })
  const paths = { userDataDir: temporaryFolder(), profileDir: join(home, 'profiles/desktop') }
  let seconds = 0
  // The options come last, so that a test can put its own clock over this one. A capture that
  // fills a slot reads the clock once, and so does a restore; a skipped capture does not read it.
  const store = new DesktopProfileCheckpoint({ ...paths, now: () => ++seconds * 1000, ...options })
  const inStore = (name: string) => join(store.profileRoot, name)
  // Rewrites the manifest of slot-1 in place and leaves the copies beside it alone, so that a test
  // can pose as an older format or another edition.
  const editManifest = (edit: (manifest: { files: unknown[] }) => object) => {
    const path = inStore('slot-1/manifest.json')
    fs.writeFileSync(path, JSON.stringify(edit(JSON.parse(fs.readFileSync(path, 'utf8')))))
  }
  // The package name and channel have to match what the store records by default, or the probe
  // would call healthy slots invalid.
  const probe = () =>
    inspectLatestDesktopProfileCheckpointUsage({
      ...paths,
      profileName: 'desktop',
      legacyDesktopPackageName: 'tovu-plugin-desktop',
      legacyReleaseChannel: 'stable',
    })
  const live = (name: string) => fs.readFileSync(join(home, name), 'utf8')
  return { home, paths, store, inStore, editManifest, probe, live }
}

describe('capture', () => {
  it('fills three private slots and then replaces the oldest', () => {
    const { store, inStore, probe } = setUp()
    for (let start = 0; start < 5; start++) store.captureHealthy()
    const slots = store.listSlots()
    // The first three captures fill the slots with 1000, 2000 and 3000; the fourth replaces 1000
    // in slot-1 and the fifth replaces 2000 in slot-2.
    expect(slots.map((slot) => Date.parse(slot.manifest?.capturedAt ?? ''))).toEqual([4000, 5000, 3000])
    // The total is the 42 bytes of the manifest plus the 5 of settings.yaml; files that were
    // absent at the capture add nothing.
    expect(slots[0]).toMatchObject({ pluginCount: 2, totalBytes: GOOD.length + 5 })
    expect(fs.readdirSync(store.profileRoot)).toEqual(['slot-1', 'slot-2', 'slot-3'])
    const entries = ['slot-1', 'slot-1/home', 'slot-1/home/settings.yaml', 'slot-1/manifest.json']
    expect(entries.map(inStore).map(permissions)).toEqual([0o700, 0o700, 0o600, 0o600])
    expect(probe()).toMatchObject({ status: 'valid', evidence: { recordedAt: '1970-01-01T00:00:05.000Z' } })
  })

  it('replaces a capture from the future first, once a wrong clock has been set right', () => {
    // The first three fill the slots with 9000, 8000 and 1000. At 2000 both 9000 and 8000 lie in
    // the future and tie, so slot-1 goes; at 3000 only 8000 still does, so slot-2 goes, although
    // 1000 is the oldest honest time.
    const times = [9000, 8000, 1000, 2000, 3000]
    const { store } = setUp({ now: () => times.shift() ?? 0 })
    while (times.length > 0) store.captureHealthy()
    const captured = store.listSlots().map((slot) => Date.parse(slot.manifest?.capturedAt ?? ''))
    expect(captured).toEqual([2000, 3000, 1000])
  })

  it('stores the bytes that it hashed when a file changes in between', () => {
    // The clock is read after the files and before their copies are written.
    const now = () => {
      // `home` is assigned only after setUp returns, which works because the constructor keeps the
      // clock without reading it.
      writeFiles(home, { 'settings.yaml': 'rewritten: by the Host\n' })
      return 0
    }
    const { home, store, inStore } = setUp({ now })
    store.captureHealthy()
    expect(store.listSlots()[0]?.snapshotExists).toBe(true)
    expect(fs.readFileSync(inStore('slot-1/home/settings.yaml'), 'utf8')).toBe('a: 1\n')
  })

  it('refuses a linked file, a linked folder and a file over its cap', () => {
    const { home, paths, store } = setUp()
    // settings.yaml holds 5 bytes, one more than this cap.
    const capped = new DesktopProfileCheckpoint({ ...paths, maxFileBytes: { 'home/settings.yaml': 4 } })
    expect(() => capped.captureHealthy()).toThrow('profile checkpoint file is too large: home/settings.yaml')
    fs.symlinkSync(join(home, 'settings.yaml'), join(home, 'korvel.patch.yml'))
    expect(() => store.captureHealthy()).toThrow('must be a regular file: home/korvel.patch.yml')
    // The first link is still there, yet this one is reported, because the market state is read
    // before the files of the home.
    fs.symlinkSync(home, join(paths.profileDir, '.tovu-market'))
    expect(() => store.captureHealthy()).toThrow('parent must be a real directory: .tovu-market/state.json')
    // All files are read before a slot is touched, so a refused capture leaves nothing behind.
    expect(fs.readdirSync(store.profileRoot)).toEqual([])
  })

  // The third row has the same length as the original, so comparing sizes would not find it. The
  // fourth adds a copy of a file that the manifest records as absent.
  it.each([
    ['slot-1/manifest.json', '{not-json}', 'JSON'],
    ['slot-1/manifest.json', '{"version":5}', 'checkpoint manifest is invalid'],
    ['slot-1/home/settings.yaml', 'a: 2\n', 'checkpoint backup is incomplete: home/settings.yaml'],
    ['slot-1/pnpm-lock.yaml', '', 'checkpoint contains an unexpected backup: pnpm-lock.yaml'],
  ])('never rotates past a slot whose %s holds %j, until it is cleared', (name, content, problem) => {
    const { store, paths } = setUp()
    store.captureHealthy()
    writeFiles(store.profileRoot, { [name]: content })
    expect(() => store.listSlots()).toThrow(problem)
    expect(() => store.captureHealthy()).toThrow(problem)
    expect(() => store.restoreSlot('slot-1')).toThrow(problem)
    clearDesktopProfileCheckpoint(paths.userDataDir, paths.profileDir)
    // The same store object goes on working, although clearing removed the folder that its
    // constructor had made.
    expect(store.captureHealthy()).toMatchObject({ status: 'captured', slotId: 'slot-1' })
  })

  it('leaves the old slot or the new one, whole, wherever the process is killed', () => {
    const seen = new Set<string>()
    // Each round starts afresh and hands the child a higher step, until a child gets through the
    // capture without being killed.
    for (let step = 0, killed = true; killed; step++) {
      const { home, paths, store, inStore, live } = setUp()
      for (let start = 0; start < 3; start++) store.captureHealthy()
      writeFiles(home, { [MANIFEST]: '{}', 'settings.yaml': 'a: 2\n' })
      const script = join(import.meta.dirname, 'fixtures/dying-capture.js')
      const child = spawnSync(process.execPath, [script, paths.userDataDir, paths.profileDir, String(step)])
      killed = child.signal === 'SIGKILL'
      if (!killed) expect(child.status, String(child.stderr)).toBe(0)
      // Has to be looked at before listSlots, whose recovery puts the missing slot back.
      const midSwap = !fs.existsSync(inStore('slot-1'))

      expect(store.listSlots().map((slot) => slot.snapshotExists)).toEqual([true, true, true])
      store.restoreSlot('slot-1')
      // The live files were changed before the child ran, so after the restore they tell which
      // capture slot-1 held: the old text for the old slot, the new text for the new one.
      seen.add(`${midSwap ? 'mid-swap ' : ''}${live(MANIFEST)} ${live('settings.yaml')}`)

      // A later crash in mid-swap may bring back what this one left, so that has to be whole as well.
      fs.rmSync(inStore('slot-1'), { recursive: true })
      expect(() => store.listSlots()).not.toThrow()
    }
    // A set keeps the order of insertion, so this also proves that the old slot gives way to the
    // new one just once, and that some child did die while slot-1 was missing.
    expect([...seen]).toEqual([`${GOOD} a: 1\n`, `mid-swap ${GOOD} a: 1\n`, '{} a: 2\n'])
  })
})

describe('restore', () => {
  it('brings back bytes, modes and absences whatever the umask, and spares the slots for one start', () => {
    const { home, store, live } = setUp()
    // The byte 0xff never occurs in UTF-8, so a copy that went through a string would come back
    // changed.
    const bytes = Buffer.from([0xef, 0xbb, 0xbf, 0xff, 0x00, 0x0d, 0x0a])
    writeFiles(home, { 'korvel.patch.yml': bytes })
    fs.chmodSync(join(home, 'settings.yaml'), 0o664)
    store.captureHealthy()
    writeFiles(home, { [MANIFEST]: '{}', 'profiles/desktop/.tovu-market/state.json': '{}' })
    fs.rmSync(join(home, 'korvel.patch.yml'))
    fs.chmodSync(join(home, 'settings.yaml'), 0o600)
    // Under this umask a file created with mode 0o664 ends up as 0o600, so the mode has to be set
    // explicitly. The umask belongs to the whole process and must be put back even if the test
    // fails.
    const umask = process.umask(0o077)
    onTestFinished(() => void process.umask(umask))

    // settings.yaml differs in its mode alone, and the market state is listed because it did not
    // exist at the capture and has to go again.
    const changed = ['package.json', '.tovu-market/state.json', 'home/settings.yaml', 'home/korvel.patch.yml']
    expect(store.restoreSlot('slot-1').changedFiles).toEqual(changed)
    expect(live(MANIFEST)).toBe(GOOD)
    expect(fs.readFileSync(join(home, 'korvel.patch.yml'))).toEqual(bytes)
    expect(permissions(join(home, 'settings.yaml'))).toBe(0o664)
    expect(store.inspectSlot('slot-1').currentDiffers).toBe(false)

    // The failed capture must not use up the one skipped start, which the next capture still gets.
    fs.rmSync(join(home, MANIFEST))
    expect(() => store.captureHealthy()).toThrow('healthy profile package.json is unavailable')
    writeFiles(home, { [MANIFEST]: GOOD })
    expect(store.captureHealthy()).toEqual({ status: 'skipped-after-restore', restoredSlotId: 'slot-1' })
    expect(store.captureHealthy()).toMatchObject({ status: 'captured', slotId: 'slot-2' })
  })

  it('owes the dependency rebuild until it is completed, also after a healthy start without it', () => {
    const { home, store } = setUp()
    const restore = () => store.restoreSlot('slot-1').dependencyMaterializationRequired
    expect(restore).toThrow('checkpoint slot-1 is empty')
    store.captureHealthy()
    writeFiles(home, { 'profiles/desktop/pnpm-lock.yaml': 'new' })
    // The first restore removes the new lock file. The second finds nothing to change and still
    // reports the debt, which it takes over from the marker of the first.
    expect([restore(), restore()]).toEqual([true, true])
    expect(() => store.completeDependencyMaterialization('slot-2')).toThrow(
      'does not match the active restore',
    )
    store.completeDependencyMaterialization('slot-1')
    expect(restore()).toBe(false)

    writeFiles(home, { 'profiles/desktop/pnpm-lock.yaml': 'newer' })
    restore()
    // The first start uses up the marker and the second fills slot-2, so from here on only the
    // debt file remembers the packages.
    const starts = [store.captureHealthy(), store.captureHealthy()]
    expect(starts.map(({ status }) => status)).toEqual(['skipped-after-restore', 'captured'])
    expect([store.dependencyMaterializationPending, restore()]).toEqual([true, true])
    // Uses up the marker of the restore just above, so that the completion below has no marker to
    // go by and must be called without a slot.
    store.captureHealthy()
    store.completeDependencyMaterialization()
    expect([store.dependencyMaterializationPending, restore()]).toEqual([false, false])
  })

  it('leaves the home alone for a version 2 slot', () => {
    const { home, store, editManifest, probe, live } = setUp()
    store.captureHealthy()
    // The first five records are those of the profile folder; without the rest, the manifest says
    // nothing about the home.
    editManifest((manifest) => ({ ...manifest, version: 2, files: manifest.files.slice(0, 5) }))
    writeFiles(home, { [MANIFEST]: '{}', 'settings.yaml': 'a: 2\n' })
    expect(store.restoreSlot('slot-1').changedFiles).toEqual(['package.json'])
    expect(live('settings.yaml')).toBe('a: 2\n')
    expect(probe()).toMatchObject({ evidence: { desktopPackageName: 'tovu-plugin-desktop' } })
    expect(probe()).not.toHaveProperty('evidence.tovuVersion')
  })
})

it.each([
  [{ capturedAt: '2026-08-25T01:02:03Z' }, 'checkpoint metadata is invalid'],
  [{ releaseChannel: 'beta' }, 'checkpoint Desktop identity is invalid'],
])('lists a slot with %j, which the usage probe does not take as evidence', (change, problem) => {
  const { store, editManifest, probe } = setUp()
  store.captureHealthy()
  // A second, intact and newer slot does not outweigh the edited one.
  store.captureHealthy()
  editManifest((manifest) => ({ ...manifest, ...change }))
  expect(store.listSlots()[0]?.snapshotExists).toBe(true)
  expect(probe()).toEqual({ status: 'invalid', problem: `tovu-plugin-desktop: ${problem}` })
})

it('rotates and restores on Windows, which has no permission bits to check', async (context) => {
  const windows = await requireWindows(context)
  const { userDataDir, profileDir } = setUp().paths
  const fixture = join(import.meta.dirname, 'fixtures/round-trip.js')
  // The fourth capture finds all slots full and comes round to slot-1.
  expect(
    await windows.evaluate(fixture, 'roundTrip', windowsPath(userDataDir), windowsPath(profileDir)),
  ).toEqual({
    slots: ['slot-1', 'slot-2', 'slot-3', 'slot-1'],
    changedFiles: ['package.json'],
    manifest: GOOD,
  })
})
