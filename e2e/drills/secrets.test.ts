/*
 * Plants known secrets, makes a sign-in, an audit upload, an image request and the renderer fail,
 * and then searches everything that was written for those secrets. The failures come first, the
 * diagnostics export follows so that it can contain their traces, and the search waits until the
 * application has stopped. A hit is reported with the place where it was found.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { ERP_PATHS } from 'stand-in-services/erp'
import { expect, test } from 'vitest'
import { requireProgram } from '../../desktop/testing/programs.ts'
import { confirm, PATIENTLY, pageOf, WEB_CLIENT } from '../machine.ts'
import { ask, office, signIn } from '../office.ts'

test('no password, token or key reaches a log, the settings, an archive or the output', async (context) => {
  const unzip = requireProgram('unzip', context)
  const [wrongPassword, relayKey] = ['a wrong horse battery', 'planted-relay-key']
  const { machine, erp, gateway, relay } = await office(context, 'darwin', {
    TOVU_GENERATE_IMAGE_API_KEY: relayKey,
  })
  const token = erp.issueToken('alice')
  // The last entry is a piece of the relay's own address, which counts as a secret like the keys
  // do.
  const secrets = [
    wrongPassword,
    erp.password,
    token,
    gateway.apiKey,
    relayKey,
    String(relay.root.split('/').at(-2)),
  ]

  // Everything goes wrong once, and the services repeat the secrets in their complaints.
  const shell = await machine.launch()
  const form = await pageOf(shell, 'user-login.html')
  await form.getByLabel('账号').fill('alice')
  await form.getByLabel('密码', { exact: true }).fill(wrongPassword)
  await form.keyboard.press('Enter')
  await form.getByRole('alert').getByText('密码').waitFor()
  // Only the first audit upload is refused. The poll for `HTTP 502` below therefore also needs a
  // later upload to get through.
  erp.fail({ status: 500, body: `refused Bearer ${token}` }, { path: ERP_PATHS.audit, times: 1 })
  relay.fail({ status: 502, body: `no route to ${relay.root} with ${relayKey}` })
  await ask(await signIn(machine, shell, erp, 'alice'), 'draw a sunset')
  await expect.poll(() => JSON.stringify(erp.auditEvents), PATIENTLY).toContain('HTTP 502')
  await shell.crash(await shell.window(WEB_CLIENT))
  await shell.until(() => shell.output().includes('renderer process gone'))
  await shell.tray('Export Diagnostics…')
  await confirm(shell, 'Export')
  const archive = await shell.until(({ opened }) => opened.at(0))
  await shell.stop()

  // The credentials file is where the framework keeps keys, readable by the user alone.
  const written = readdirSync(machine.home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== '.credentials.yaml')
    .map(({ parentPath, name }) => join(parentPath, name))
  // `unzip -p` prints the unpacked contents; in the compressed archive a plain text search would
  // miss them. Latin-1 maps every byte to one character, so binary files can be searched as well.
  const places = {
    output: shell.output(),
    audit: JSON.stringify(erp.auditEvents),
    archive: execFileSync(unzip, ['-p', archive], { encoding: 'latin1' }),
    ...Object.fromEntries(written.map((path) => [path, readFileSync(path, 'latin1')])),
  }
  const leaks = Object.entries(places).flatMap(([place, text]) =>
    secrets.filter((secret) => text.includes(secret)).map((secret) => [place, secret]),
  )
  expect(leaks).toEqual([])
})
