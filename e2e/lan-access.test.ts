/*
 * Turns on LAN exposure in a running application and checks, for each reported secret store,
 * whether the certificate authority is written or refused. The store's name is faked in the main
 * process before the settings ask for the LAN.
 */
import { expect, test } from 'vitest'
import { desktopLanAddresses } from '../desktop/src/host/lan/addresses.ts'
import { writeFiles } from '../desktop/testing/files.ts'
import { Machine } from './machine.ts'

test.for([
  ['gnome_libsecret', 'stored'],
  ['basic_text', 'refused'],
  ['unknown', 'refused'],
])("with Linux's store %s, the certificate authority's key is %s", async ([store, expected], context) => {
  context.skip(desktopLanAddresses().length === 0, 'this machine has no LAN address')
  const machine = new Machine(context, { env: { STAND_IN_SECRET_KEY: 'secret' } })
  const shell = await machine.start()
  // Encryption stays "available", as it is once anything has allowed the plain-text store.
  await shell.evalMain(`electron.safeStorage.getSelectedStorageBackend = () => '${store}'`)
  writeFiles(machine.tovuHome, {
    'settings.yaml': 'tovu-desktop: {openBrowser: true, networkExposure: lan}\n',
  })

  // Neither sign may be there yet: `false && 'refused'` is false, so the wait goes on.
  const outcome = await shell.until(() => {
    if (machine.read('lan-https/ca.json')) return 'stored'
    return shell.output().includes('private-key protection is unavailable') && 'refused'
  })
  expect(outcome).toBe(expected)
})
