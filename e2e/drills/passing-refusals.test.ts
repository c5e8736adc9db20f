/*
 * Takes one machine through three launches with sign-ins and sign-outs, while a module preloaded
 * through `NODE_OPTIONS` makes file operations fail. `HELD` gives the patterns of the removals
 * that keep failing.
 */
import { expect, test } from 'vitest'
import { pageOf, WEB_CLIENT } from '../machine.ts'
import { office, signIn, signOut } from '../office.ts'

test('people come and go while the system refuses every file at first, and the removal of a sign-in and of a lock for good', {
  timeout: 300_000,
}, async (context) => {
  const { machine, erp } = await office(context, 'linux', {
    NODE_OPTIONS: `--import=${import.meta.resolve('../../desktop/testing/fixtures/passing-refusals.js')}`,
    HELD: '^(rm|unlink) .*user-login|^rmSync .*installation-id',
  })
  const first = await machine.launch()
  await signOut(await signIn(machine, first, erp, 'bob'))
  await signIn(machine, first, erp, 'alice')
  await first.stop()
  const second = await machine.start()
  await signOut(await pageOf(second, WEB_CLIENT))
  await pageOf(second, 'user-login.html')
  await second.stop()
  // The removal of the remembered sign-in was refused, and still this start has to ask alice to
  // sign in again.
  const third = await machine.launch()
  await signIn(machine, third, erp, 'alice')
  expect([first, second, third].map((shell) => shell.output()).join()).not.toContain('unavailable')
})
