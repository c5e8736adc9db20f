/*
 * Breaks a start, a profile or a page, and follows the user's way back to a healthy application,
 * mostly through the Assistant. Where a test needs something to go back to, it first makes a
 * healthy start and stops it, then changes files while nothing runs and launches again. `outcome`
 * marks the failed run as seen, so that a later `healthy` waits for the relaunch. Clicks in the
 * Assistant take effect in the background, so their results on disk are polled for before the
 * restart.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, globSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { packagePath } from '../desktop/src/base/package-paths.ts'
import { createDesktopWebProfile } from '../desktop/src/profiles/catalog/creation.ts'
import { packagedDependencyPath } from '../desktop/src/profiles/resolution/packaged-runtime-path.ts'
import { temporaryFolder, writeFiles } from '../desktop/testing/files.ts'
import { confirm, Machine, PATIENTLY, pageOf, press, WEB_CLIENT } from './machine.ts'

const profileOf = (machine: Machine) => join(machine.tovuHome, 'profiles', 'desktop')

async function startAndQuit(machine: Machine): Promise<void> {
  // Waits for a healthy run before stopping, so the profile exists afterwards and the tests can
  // edit it.
  await (await machine.start()).stop()
}

/** Installs a plugin with the real package manager, as the terminal's `tovu plugin add` does. */
function addPlugin(machine: Machine, name: string, source: string): void {
  // A complete package in a folder of its own: the manifest names the layer, and the layer inserts
  // an entry that loads `index.js` by the package's name.
  const plugin = temporaryFolder({
    'package.json': JSON.stringify({
      name,
      version: '1.0.0',
      type: 'module',
      main: 'index.js',
      tovu: { bundle: { patch: 'layer.yml' } },
    }),
    'layer.yml': `- insert:\n    - { id: ${name}, name: ${name} }\n`,
    'index.js': source,
  })
  const pnpm = packagedDependencyPath(packagePath('package.json'), 'pnpm/bin/pnpm.mjs')
  const options = { cwd: profileOf(machine), env: { ...process.env, HOME: machine.home } }
  // The package comes from a folder, so no registry is needed. The call blocks, and throws if pnpm
  // fails.
  execFileSync(process.execPath, [pnpm, 'add', '--offline', `file:${plugin}`], options)
  const manifestPath = join(profileOf(machine), 'package.json')
  // Read after pnpm has run, because `pnpm add` rewrites the manifest with the new dependency. It
  // does not list the plugin among the profile's bundles, which is done here.
  const manifest = JSON.parse(readFileSync(manifestPath, 'utf8'))
  manifest.tovu.profile.bundles.push(name)
  writeFileSync(manifestPath, JSON.stringify(manifest))
}

test('a plugin that breaks the start is removed in the Assistant', async (context) => {
  const machine = new Machine(context)
  await startAndQuit(machine)
  // The error carries a password so that the Assistant's text can be checked for masking:
  // `hunter2` has to show as `****`.
  addPlugin(
    machine,
    'broken-plugin',
    `export function apply() { throw new Error('no luck with password=hunter2') }`,
  )

  const shell = await machine.launch()
  expect((await machine.outcome(shell)).details).toMatchObject({ finalStage: 'host-boot' })
  await (await pageOf(shell, 'recovery.html')).getByText('no luck with password=****').waitFor()
  await press(shell, 'recovery', 'Plugin management')
  await press(shell, 'recovery', 'Uninstall')
  await confirm(shell, 'Uninstall')
  // The restart is pressed only once the manifest no longer names the plugin, or the new start
  // could meet it again.
  await expect
    .poll(() => readFileSync(join(profileOf(machine), 'package.json'), 'utf8'), PATIENTLY)
    .not.toContain('broken-plugin')
  await press(shell, 'recovery', 'Restart Calvex Agent')
  await confirm(shell, 'Restart')
  await machine.healthy(shell)
})

test('healthy starts rotate three slots, and a broken patch file is rolled back to its exact bytes', async (context) => {
  const machine = new Machine(context)
  const patch = join(profileOf(machine), 'korvel.patch.yml')
  // Windows line endings and a comment outside ASCII would not survive being parsed and written
  // anew, so an equal text means that the file was copied as it was.
  const working = '# 我的配置\r\n[]\r\n'
  await startAndQuit(machine)
  writeFileSync(patch, working)
  // The first start ran before this text was written, so it takes three more to fill all three
  // slots with it.
  for (let start = 0; start < 3; start++) await startAndQuit(machine)
  const slots = globSync(join(machine.userData, 'health-snapshots/*/slot-*/**/korvel.patch.yml'))
  expect(slots.map((path) => readFileSync(path, 'utf8'))).toEqual([working, working, working])

  // The bracket and the brace are never closed, so the start fails while the profile is composed,
  // before the Host boots.
  writeFileSync(patch, '{ not: [a patch')
  const shell = await machine.launch()
  expect((await machine.outcome(shell)).details).toMatchObject({ finalStage: 'profile-composition' })
  await press(shell, 'recovery', 'Rollback')
  await press(shell, 'recovery', 'Roll back to this slot')
  await confirm(shell, 'Roll Back')
  await expect.poll(() => readFileSync(patch, 'utf8'), PATIENTLY).toBe(working)
  await press(shell, 'recovery', 'Restart Calvex Agent')
  await confirm(shell, 'Restart')
  await machine.healthy(shell)
})

test('recovery mode brings a lost profile manifest back', async (context) => {
  const machine = new Machine(context)
  const manifest = join(profileOf(machine), 'package.json')
  createDesktopWebProfile(machine.tovuHome, 'desktop')
  // Marks the manifest, so that the restored one can be told from a newly created default. The
  // following healthy start records it in a slot.
  writeFileSync(manifest, readFileSync(manifest, 'utf8').replace('{', '{ "description": "mine",'))
  await startAndQuit(machine)
  rmSync(manifest)

  const shell = await machine.launch('--tovu-desktop-recovery')
  await press(shell, 'recovery', 'Rollback')
  await press(shell, 'recovery', 'Roll back to this slot')
  await confirm(shell, 'Roll Back')
  // The read throws while the manifest is missing, and the poll tries again until the rollback has
  // written it.
  await expect.poll(() => readFileSync(manifest, 'utf8'), PATIENTLY).toContain('mine')
  await press(shell, 'recovery', 'Restart Calvex Agent')
  await confirm(shell, 'Restart')
  await machine.healthy(shell)
})

test('Safe Mode starts beside a broken profile, touches none of it, and is gone afterwards', async (context) => {
  const machine = new Machine(context, { platform: 'darwin' })
  await startAndQuit(machine)
  writeFiles(machine.tovuHome, { 'settings.yaml': 'tovu-desktop: { port: nonsense }' })
  const shell = await machine.launch()
  // Nothing is asserted, but the wait is needed: the failed run is marked as seen, which `healthy`
  // would otherwise pick up below, and the home is compared only from its end on.
  await machine.outcome(shell)
  // Pairs each file's name with its text, so an added, removed or changed file in the home shows
  // up in the comparison.
  const contents = () =>
    readdirSync(machine.tovuHome, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => [entry.name, readFileSync(join(entry.parentPath, entry.name), 'utf8')])
  const before = contents()

  await press(shell, 'recovery', 'Enter Safe Mode')
  await confirm(shell, 'Restart in Safe Mode')
  expect((await machine.healthy(shell)).url).toContain('mode=compatibility')
  await shell.until(({ notifications }) => notifications.some(({ title }) => title === 'Safe Mode is active'))
  // Compared while Safe Mode is still running, after it has reported itself active.
  expect(contents()).toEqual(before)

  // With the faulty settings gone the ordinary start can succeed. Otherwise leaving Safe Mode
  // would lead back to the same failure.
  rmSync(join(machine.tovuHome, 'settings.yaml'))
  await shell.tray('Exit Safe Mode and Restart…')
  await machine.healthy(shell)
  // The Host is back on the user's own home, and the folder of Safe Mode has been deleted.
  expect([machine.host()?.env.TOVU_HOME, existsSync(join(machine.userData, 'safe-mode'))]).toEqual([
    machine.tovuHome,
    false,
  ])
})

test('a factory reset from recovery mode trashes the home and starts afresh', async (context) => {
  const machine = new Machine(context)
  await startAndQuit(machine)
  writeFiles(machine.tovuHome, { 'my-notes.txt': 'kept in the trash' })

  const shell = await machine.launch('--tovu-desktop-recovery')
  await press(shell, 'recovery', 'Reset & data')
  await press(shell, 'recovery', 'Reset and reinstall')
  await confirm(shell, 'Reset and reinstall')
  await machine.healthy(shell)
  // Searches the whole machine, so exactly one hit under the trash means that the notes were moved
  // there, neither deleted nor left behind as a copy.
  const notes = readdirSync(machine.home, { recursive: true, encoding: 'utf8' }).filter((path) =>
    path.endsWith('my-notes.txt'),
  )
  expect(notes).toEqual([expect.stringContaining('Trash')])
})

test('a start whose profile is gone fails into the Assistant, where a window opens once and quitting gives status 1', async (context) => {
  const machine = new Machine(context)
  await startAndQuit(machine)
  // Replaces the first `desktop` in the recorded selection, so the start looks for a profile named
  // `gone`, which does not exist.
  writeFiles(machine.userData, {
    'profile-selection/state.json': machine.read('profile-selection/state.json').replace('desktop', 'gone'),
  })

  const shell = await machine.launch()
  expect((await machine.outcome(shell)).details).toMatchObject({ finalStage: 'profile-selection' })
  await press(shell, 'recovery', 'Switch Profile')
  // Focus returns to the Assistant before each click, so the second round passes only if the click
  // brings the open window to the front.
  for (let click = 1; click <= 2; click++) {
    await shell.focus(await shell.window('recovery.html'))
    await press(shell, 'recovery', 'New Profile')
    await shell.until(({ windows }) =>
      windows.some(({ title, focused }) => focused && title === 'New Profile'),
    )
  }
  // The Assistant and one New Profile window; a second click that opened another would make three.
  expect((await shell.state()).windows).toHaveLength(2)
  await press(shell, 'recovery', 'Quit')
  // The start had failed, so quitting reports 1, where a quit after a healthy start gives 0.
  expect(await shell.exited).toMatchObject({ code: 1 })
  await machine.allEnded()
})

test('warns about a profile whose history is unreadable, until the user decides', async (context) => {
  const machine = new Machine(context)
  await startAndQuit(machine)
  // Spoils the records of the snapshots but not the profile itself, which is why it can still
  // start healthy below.
  for (const path of globSync(join(machine.userData, 'health-snapshots/*/slot-*/manifest.json')))
    writeFileSync(path, 'garbage')

  const shell = await machine.launch()
  await confirm(shell, 'Switch Profile')
  // Closing the selector without a choice decides nothing, so the warning has to come back for the
  // next press.
  await shell.close(await shell.window('profile-selector.html'))
  await confirm(shell, 'Use Anyway')
  await machine.healthy(shell)
})

test('a crashed page comes back by itself under the same Host', async (context) => {
  const machine = new Machine(context, { platform: 'darwin' })
  const shell = await machine.start()
  const [window, host] = [await shell.window(WEB_CLIENT), machine.host()]
  // Lives in the page's memory alone, so it is gone once the page has been loaded anew.
  await shell.eval(window, 'window.beforeTheCrash = true')
  await shell.crash(window)

  // True when the mark is gone and the rail is drawn again. While the page is down the evaluation
  // may reject, which counts as not yet.
  const revived = () =>
    shell
      .eval(window, `!window.beforeTheCrash && !!document.querySelector('.tovuDesktopRail')`)
      .catch(() => false)
  await expect.poll(revived, PATIENTLY).toBe(true)
  // The process number is part of the comparison, so a restarted Host would fail it.
  expect(machine.host()).toEqual(host)
})
