/*
 * Runs a fixture application and checks the desktop around it from both sides. Callbacks given to
 * `main` use the Electron interface inside the application, while `shell` plays the person who
 * clicks, answers choosers and reads back the recorded state.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../desktop/testing/files.ts'
import { FIXTURE, startFixture } from '../../testing/fixture-app.ts'

const ICON = resolve(import.meta.dirname, '../../../../desktop/build/tray-icon-blue.png')

test('records the tray, notifications and choosers, and lets a test answer them', async (context) => {
  const { shell, main } = await startFixture(context)
  await main(({ dialog, Menu, Notification, shell, Tray }, icon) => {
    // A chain: the tray entry shows a notification, a click on that opens a chooser, and the
    // chosen path is revealed. `/chosen` under `opened` below therefore proves that each link
    // worked.
    const pick = async () => shell.showItemInFolder((await dialog.showOpenDialog({})).filePaths.join())
    const notify = () => new Notification({ title: 'Done', body: 'All of it' }).on('click', pick).show()
    const template: Electron.MenuItemConstructorOptions[] = [
      { label: 'Profiles', submenu: [{ label: 'work', type: 'radio', click: notify }] },
      { type: 'separator' },
      { label: 'Update', enabled: false },
    ]
    new Tray(icon).setContextMenu(Menu.buildFromTemplate(template))
  }, ICON)

  await expect(shell.tray('Update')).rejects.toThrow('disabled')
  await expect(shell.tray('Profiles', 'home')).rejects.toThrow('no menu entry "home"')
  await shell.tray('Profiles', 'work')
  await shell.clickNotification()
  // An answer of the wrong kind must leave the open chooser waiting.
  await shell.answer({ kind: 'save' })
  expect((await shell.state()).choosers).toMatchObject([{ kind: 'open', answered: false }])
  await shell.answer({ kind: 'open', paths: ['/chosen'] })

  // The template has three entries but two are expected, because the separator is not reported.
  // `work` is expected to be checked although its template doesn't say so.
  const entry = { enabled: true, checked: false, submenu: [] }
  expect(await shell.state()).toMatchObject({
    tray: [
      { ...entry, label: 'Profiles', submenu: [{ ...entry, label: 'work', checked: true }] },
      { ...entry, label: 'Update', enabled: false },
    ],
    notifications: [{ title: 'Done', body: 'All of it' }],
    opened: ['/chosen'],
  })
})

test('tells an image from other files, and moves to the trash without overwriting', async (context) => {
  // Both folders are called `data`, so the second one collides with the first in the trash and
  // must become `data.2`.
  const folder = temporaryFolder({ 'a/data/file': 'first', 'b/data/file': 'second' })
  const { main, home } = await startFixture(context)
  const trash = (name: string) => main(({ shell }, path) => shell.trashItem(path), join(folder, name))

  // The page exists but is no PNG, and the last path cannot be read. Both must give an empty image
  // and not an exception.
  const paths = [ICON, join(FIXTURE, 'page.html'), '/absent.png']
  expect(
    await main(
      ({ nativeImage }, paths) => paths.map((path) => nativeImage.createFromPath(path).isEmpty()),
      paths,
    ),
  ).toEqual([false, true, true])

  await trash('a/data')
  await trash('b/data')
  await expect(trash('a/data')).rejects.toThrow('ENOENT')
  expect(existsSync(join(folder, 'b/data'))).toBe(false)
  const trashed = ['data', 'data.2'].map((name) =>
    readFileSync(join(home, '.local/share/Trash/files', name, 'file'), 'utf8'),
  )
  expect(trashed).toEqual(['first', 'second'])
})

test('keeps secrets only with a key from the environment', async (context) => {
  const withKey = async (key: string | undefined) =>
    (await startFixture(context, { env: { STAND_IN_SECRET_KEY: key } })).main
  // Three applications with different environments try to open the text that the first one sealed.
  const [one, other, none] = [await withKey('one'), await withKey('other'), await withKey(undefined)]
  // Latin-1 maps each byte to one character and back, so the sealed bytes survive the trip through
  // a string.
  const sealed = String(
    await one(({ safeStorage }) => safeStorage.encryptString('password').toString('latin1')),
  )
  const unseal = (main: typeof one) =>
    main(({ safeStorage }, text) => safeStorage.decryptString(Buffer.from(text, 'latin1')), sealed)

  expect(sealed).not.toContain('password')
  expect(await unseal(one)).toBe('password')
  // A wrong key fails the authentication check, and does not yield garbled text.
  await expect(unseal(other)).rejects.toThrow('authenticate')
  expect(await none(({ safeStorage }) => safeStorage.isEncryptionAvailable())).toBe(false)
  await expect(unseal(none)).rejects.toThrow('STAND_IN_SECRET_KEY')
})
