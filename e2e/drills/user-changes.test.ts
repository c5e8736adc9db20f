/*
 * Kills the launcher in the middle of a change from alice to bob and checks that both still get
 * their own home and profile afterwards. The change from bob to alice goes undisturbed and
 * supplies the time span for the kill. What the login memory holds after the kill decides who is
 * expected first; the other user follows through a switch in place.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Shell } from 'stand-in-shell/client'
import { expect, test } from 'vitest'
import { readDesktopLoginMemory } from '../../desktop/src/account/login-memory.ts'
import { createDesktopWebProfile } from '../../desktop/src/profiles/catalog/creation.ts'
import {
  desktopProfileStatePath,
  selectDesktopProfile,
} from '../../desktop/src/profiles/catalog/selection.ts'
import { pageOf, WEB_CLIENT } from '../machine.ts'
import { homeOf, office, reportSignIn, signIn, signOut, submitSignIn, whereabouts } from '../office.ts'
import { dice, FULL, SEED } from './drill.ts'

const PROFILES = new Map([
  ['bob', 'sales'],
  ['alice', 'payroll'],
])

const roll = dice('changes of user')
/**
 * A roll of 0.5 gives 25 percent, so half of the kills fall into the first quarter of the change.
 */
const rounds = Array.from({ length: FULL ? 20 : 2 }, (_, round) => ({
  way: round % 2 === 0 ? 'switch in place' : 'sign-in',
  // Squared: the launcher writes its state early in a change, and the Host's boot takes the rest.
  percent: Math.floor(roll.fraction() ** 2 * 100),
}))

test.for(rounds)(
  `a kill $percent% into a $way (seed ${SEED}) leaves everybody their own home and profile`,
  { timeout: 300_000 },
  async ({ way, percent }, context) => {
    const { machine, erp } = await office(context, 'linux')
    const expectAtWork = async (shell: Shell, account: string) =>
      expect(await whereabouts(machine, shell)).toEqual([homeOf(machine, account), PROFILES.get(account)])
    async function beginChange(shell: Shell, account: string): Promise<void> {
      if (way === 'switch in place') return reportSignIn(shell, erp, account)
      await signOut(await pageOf(shell, WEB_CLIENT))
      await submitSignIn(shell, erp, account)
    }
    // Writes the choice straight to the state on disk, past the running application.
    function choose(account: string): void {
      const [home, profile] = [homeOf(machine, account), String(PROFILES.get(account))]
      createDesktopWebProfile(home, profile)
      selectDesktopProfile(desktopProfileStatePath(machine.userData), home, profile)
    }

    // Each chooses a profile, and the change between them tells how long one takes here.
    const killed = await machine.launch()
    await signIn(machine, killed, erp, 'bob')
    choose('bob')
    await beginChange(killed, 'alice')
    // The clock starts once `beginChange` has returned, just as the sleep before the kill does, so
    // both count from the same point.
    const began = performance.now()
    await machine.healthy(killed)
    const span = performance.now() - began
    choose('alice')

    await beginChange(killed, 'bob')
    await sleep((span * percent) / 100)
    killed.process.kill('SIGKILL')
    await machine.allEnded()

    const remembered = readDesktopLoginMemory(machine.userData)?.state.userKey
    // This way had already signed alice out before the kill, so only bob or nobody may be
    // remembered. A switch in place may leave either of them.
    if (way === 'sign-in') expect(remembered).not.toBe('alice')
    const shell = await machine.launch()
    // With nobody remembered, the start asks for a sign-in, and alice is used for it.
    const first = remembered ?? 'alice'
    await (remembered ? machine.healthy(shell) : signIn(machine, shell, erp, first))
    await expectAtWork(shell, first)

    // Taking the other user here makes every round check both homes and both profiles.
    const second = first === 'alice' ? 'bob' : 'alice'
    await reportSignIn(shell, erp, second)
    await machine.healthy(shell)
    await expectAtWork(shell, second)
  },
)
