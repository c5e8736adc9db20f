// Several people at one computer, all of whom have been here before.
import { chmodSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Shell } from 'stand-in-shell/client'
import { expect, test } from 'vitest'
import { writeDesktopLoginMemory } from '../desktop/src/account/login-memory.ts'
import { createDesktopWebProfile } from '../desktop/src/profiles/catalog/creation.ts'
import { openDesktopSettings } from '../desktop/testing/client-page.ts'
import { temporaryFolder, writeFiles } from '../desktop/testing/files.ts'
import { confirm, type Machine, pageOf, press, WEB_CLIENT } from './machine.ts'
import { homeOf, office, reportSignIn, signIn, signOut, submitSignIn, whereabouts } from './office.ts'

/**
 * Goes through the settings page as a user would. Enter submits the new name, and the profile is
 * then picked by a radio label that starts with it. The name goes unescaped into the pattern, so
 * it has to be free of characters with a meaning in regular expressions. The wait for health at
 * the end lets callers ask for the whereabouts at once.
 */
async function restartInNewProfile(machine: Machine, shell: Shell, name: string): Promise<void> {
  const page = await pageOf(shell, WEB_CLIENT)
  await openDesktopSettings(page)
  await page.getByLabel('Profile name').fill(name)
  await page.keyboard.press('Enter')
  await page.getByRole('radio', { name: new RegExp(`^${name}`) }).click()
  await confirm(shell, 'Restart')
  await machine.healthy(shell)
}

/** What the Assistant would act on. */
async function recoveryTarget(shell: Shell): Promise<[home: string, profile: string]> {
  // The page gets its state through its own address, as base64url-coded JSON in the `state`
  // parameter, so nothing has to be read from the page itself.
  const { url } = await shell.window('recovery.html')
  const state = JSON.parse(Buffer.from(new URL(url).searchParams.get('state') ?? '', 'base64url').toString())
  // Without a profile marked as current this is undefined, and the return below throws instead of
  // giving half an answer.
  const selected = state.profiles.find(({ current }: { current: boolean }) => current)
  return [state.dataDirectory.currentDirectory, selected.name]
}

// Three launches and several restarts follow one another here, hence the limit of five minutes.
test('two people each return to their own profile after a sign-out, a switch in place, a restart and recovery mode', {
  timeout: 300_000,
}, async (context) => {
  const { machine, erp } = await office(context, 'linux')
  const [alice, bob] = [homeOf(machine, 'alice'), homeOf(machine, 'bob')]
  let shell = await machine.launch()
  await signIn(machine, shell, erp, 'bob')
  // Bob's choice is made before Alice arrives and is not touched again. The later expectations of
  // `sales` rest on this step.
  await restartInNewProfile(machine, shell, 'sales')
  await signOut(await pageOf(shell, WEB_CLIENT))
  await signIn(machine, shell, erp, 'alice')
  // Alice begins in `desktop`, not in the `sales` that was active a moment ago: a selection does
  // not pass from one user to the next.
  expect(await whereabouts(machine, shell)).toEqual([alice, 'desktop'])
  await restartInNewProfile(machine, shell, 'payroll')
  expect(await whereabouts(machine, shell)).toEqual([alice, 'payroll'])

  await signOut(await pageOf(shell, WEB_CLIENT))
  await signIn(machine, shell, erp, 'bob')
  expect(await whereabouts(machine, shell)).toEqual([bob, 'sales'])

  // Bob is still signed in, so this is the switch in place, with no sign-out before it.
  await reportSignIn(shell, erp, 'alice')
  await machine.healthy(shell)
  expect(await whereabouts(machine, shell)).toEqual([alice, 'payroll'])
  await shell.stop()

  // Recovery has to aim at the last user and that user's own profile, here Alice in `payroll`.
  shell = await machine.launch('--tovu-desktop-recovery')
  expect(await recoveryTarget(shell)).toEqual([alice, 'payroll'])
  await shell.stop()

  // As after a kill between Bob's sign-in and his start.
  await writeDesktopLoginMemory(machine.userData, { userKey: 'bob' })
  // The last start was Alice's in `payroll`. Getting Bob and `sales` takes both the memory just
  // written and the selection kept for him since the beginning of the test.
  shell = await machine.launch('--tovu-desktop-recovery')
  expect(await recoveryTarget(shell)).toEqual([bob, 'sales'])
  await press(shell, 'recovery', 'Restart Calvex Agent')
  await confirm(shell, 'Restart')
  await machine.healthy(shell)
  expect(await whereabouts(machine, shell)).toEqual([bob, 'sales'])
})

test("a selection that an earlier version left stays the last user's, whoever comes first", async (context) => {
  const { machine, erp } = await office(context, 'linux')
  const [alice, bob] = [homeOf(machine, 'alice'), homeOf(machine, 'bob')]
  // The profiles have to exist before the launch, because the state written below refers to
  // `payroll` by name.
  createDesktopWebProfile(alice, 'payroll')
  createDesktopWebProfile(bob, 'desktop')
  // Alice's home is the active one, so the single selection `payroll` belongs to her, although Bob
  // will sign in first. JSON turns the date into an ISO string.
  const locator = { version: 1, activeHome: alice, previousHome: bob, generation: 2, updatedAt: new Date() }
  writeFiles(machine.userData, {
    'profile-selection/state.json': JSON.stringify({ version: 2, active: 'payroll' }),
    'data-directory/state.json': JSON.stringify(locator),
  })
  // Leaves the locator to its owner alone, since the write above asks for no mode.
  chmodSync(join(machine.userData, 'data-directory/state.json'), 0o600)

  const shell = await machine.launch()
  await signIn(machine, shell, erp, 'bob')
  // Bob must not inherit `payroll`, and his sign-in must not use it up either: Alice still gets it
  // below.
  expect(await whereabouts(machine, shell)).toEqual([bob, 'desktop'])
  await reportSignIn(shell, erp, 'alice')
  await machine.healthy(shell)
  expect(await whereabouts(machine, shell)).toEqual([alice, 'payroll'])
})

test('a home that cannot be entered is explained, and keeps nobody from signing in', {
  timeout: 300_000,
}, async (context) => {
  const { machine, erp } = await office(context, 'linux')
  const [alice, bob] = [homeOf(machine, 'alice'), homeOf(machine, 'bob')]
  // A plain file takes the place of Alice's home folder, so it can neither be entered nor created.
  writeFiles(machine.home, { 'dravel/alice': 'a file' })
  const failed = await machine.launch()
  // Bob comes and goes first, which makes his home the obvious one to fall back on. The recovery
  // check further down needs that.
  await signOut(await signIn(machine, failed, erp, 'bob'))
  // Only submits the form, because this sign-in ends on the recovery page and not in a profile.
  await submitSignIn(failed, erp, 'alice')
  await (await pageOf(failed, 'recovery.html')).getByText(`must be a real directory: ${alice}`).waitFor()
  await failed.stop()

  // Whoever comes to repair Alice's home is not handed Bob's.
  const recovery = await machine.launch('--tovu-desktop-recovery')
  expect(await recoveryTarget(recovery)).not.toContain(bob)
  await recovery.stop()

  const shell = await machine.launch()
  await signIn(machine, shell, erp, 'bob')
  // Bob does not sign out before the stop, so the next launch heads for his home without showing
  // the form.
  await shell.stop()

  // The locator names this home already, so nothing would record it.
  rmSync(bob, { recursive: true })
  // Nothing exists at the target, so the link is there but leads nowhere. The real folder had to
  // go first, as a link cannot replace it.
  symlinkSync(join(machine.home, 'unplugged disk'), bob)
  await (await pageOf(await machine.launch(), 'recovery.html'))
    .getByText('Tovu home is unavailable')
    .waitFor()
  expect(machine.read('user-login/state.json')).toBe('')
})

test('a home and the application data, moved to a disk with other permissions and linked, can be left, entered and recovered', async (context) => {
  const { machine, erp } = await office(context, 'linux')
  const alice = homeOf(machine, 'alice')
  await writeDesktopLoginMemory(machine.userData, { userKey: 'alice' })
  // One complete start fills both folders. It has to be over before they are moved away.
  await (await machine.start()).stop()
  const disk = temporaryFolder()
  for (const folder of [alice, machine.userData]) {
    const moved = join(disk, basename(folder))
    renameSync(folder, moved)
    symlinkSync(moved, folder)
  }
  // The recursive listing gives bare names, hence the join with `parentPath`. It covers what is
  // inside the folder, not the folder itself.
  for (const entry of readdirSync(machine.userData, { recursive: true, withFileTypes: true }))
    chmodSync(join(entry.parentPath, entry.name), entry.isDirectory() ? 0o777 : 0o666)
  // Differs from the profile's preferences, so that the start has to write it.
  writeFiles(disk, { 'alice/settings.yaml': 'tovu-desktop-notifications:\n  enabled: false\n' })

  const shell = await machine.launch()
  // Others may have changed who is remembered.
  await signIn(machine, shell, erp, 'alice')
  // Alice is signed in already, so Bob's turn tests leaving the linked home and Alice's tests
  // entering it again.
  for (const account of ['bob', 'alice']) {
    await reportSignIn(shell, erp, account)
    await machine.healthy(shell)
    expect(await whereabouts(machine, shell)).toEqual([homeOf(machine, account), 'desktop'])
  }
  await signOut(await pageOf(shell, WEB_CLIENT))
  await shell.window('user-login.html')
  await shell.stop()
  // The sign-out does not change whom recovery is for, and the home is named by its usual path,
  // not by the place on the disk that the link leads to.
  expect(await recoveryTarget(await machine.launch('--tovu-desktop-recovery'))).toEqual([alice, 'desktop'])
})

test("after a sign-out the Help menu opens nobody's profile, and a second launch restores the window", async (context) => {
  const { machine, erp } = await office(context, 'darwin')
  const shell = await machine.launch()
  await signOut(await signIn(machine, shell, erp, 'alice'))
  await shell.window('user-login.html')
  await shell.menu('Help', 'Directories', 'User Profile Directory')
  // A soft expectation, so that the second half of the test runs even if this one does not hold.
  expect.soft(await shell.until(({ opened }) => opened[0])).not.toContain('alice')

  await shell.evalMain('electron.BrowserWindow.getAllWindows()[0].minimize()')
  await (await machine.launch()).exited
  // Compares with `false` because a missing window gives undefined, which must not count as
  // restored.
  await shell.until(({ windows }) => windows[0]?.minimized === false)
})
