import { expect, test } from 'vitest'
import { pageOf, WEB_CLIENT } from '../machine.ts'
import { office, signIn, signOut } from '../office.ts'

const HABIT = import.meta.resolve('../../desktop/testing/fixtures/passing-refusals.js')

test.for([
  { refused: 'every file at first', env: {} },
  {
    refused: 'the removal of the sign-in for good',
    env: { REFUSED: '^(rm|unlink) .*user-login', REFUSED_MS: 'Infinity' },
  },
])('people come and go while the system refuses $refused', { timeout: 300_000 }, async ({ env }, context) => {
  const { machine, erp } = await office(context, 'linux', { NODE_OPTIONS: `--import=${HABIT}`, ...env })
  const first = await machine.launch()
  await signIn(machine, first, erp, 'alice')
  await first.stop()
  const second = await machine.start()
  await signOut(await pageOf(second, WEB_CLIENT))
  await pageOf(second, 'user-login.html')
  await second.stop()
  const third = await machine.launch()
  await signIn(machine, third, erp, 'alice')
  expect([first, second, third].map((shell) => shell.output()).join()).not.toContain('unavailable')
})
