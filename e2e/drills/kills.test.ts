/*
 * Kills the main process or the Host at a random point of a start, then checks that the state
 * files still parse and that a further start succeeds. Each case first times an undisturbed start
 * and places the kill at a percentage of that span. The cases are drawn while the module loads, in
 * a fixed order, so the same seed and mode give the same percentages.
 */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { parse } from 'yaml'
import { attempt } from '../../desktop/src/contracts/attempt.ts'
import { Machine } from '../machine.ts'
import { dice, FULL, SEED } from './drill.ts'

const roll = dice('kills')
/**
 * Even rounds kill a very first start and odd ones a start on existing state. The percentage runs
 * from 0 to 99.
 */
const rounds = (victim: 'main process' | 'Host', count: number) =>
  Array.from({ length: count }, (_, round) => ({
    victim,
    firstStart: round % 2 === 0,
    percent: Math.floor(roll.fraction() * 100),
  }))

function damagedFiles({ userData, tovuHome }: Machine): string[] {
  // A name that begins with a dot is a write in progress, which no reader looks at.
  const files = globSync([join(userData, '**/*.json'), join(tovuHome, '**/*.{json,yml,yaml}')])
  const read = (path: string) => {
    const text = readFileSync(path, 'utf8')
    return path.endsWith('.json') ? JSON.parse(text) : parse(text)
  }
  return files.filter((path) => !attempt(() => read(path)))
}

test.for([...rounds('main process', FULL ? 50 : 2), ...rounds('Host', FULL ? 20 : 1)])(
  `killing the $victim $percent% into a start (first: $firstStart, seed ${SEED}) harms nothing`,
  async ({ victim, firstStart, percent }, context) => {
    // A healthy start tells how long one takes here, and leaves the state that a later start finds.
    const used = new Machine(context)
    const timed = await used.launch()
    const began = performance.now()
    await timed.until(() => used.host())
    const hostAppeared = performance.now()
    await used.healthy(timed)
    // The span begins where the sleep before the kill will begin: for a Host, once it has
    // appeared. With 4000 ms and 25 percent, the kill comes after 1000 ms.
    const span = performance.now() - (victim === 'Host' ? hostAppeared : began)
    await timed.stop()

    const machine = firstStart ? new Machine(context) : used
    const shell = await machine.launch()
    const pid = victim === 'Host' ? (await shell.until(() => machine.host())).pid : Number(shell.process.pid)
    await sleep((span * percent) / 100)
    process.kill(pid, 'SIGKILL')
    // The main process survives this kill, so it must be stopped as well before everything can
    // have ended.
    if (victim === 'Host') {
      await shell.until(() => /Tovu Host/.test(shell.output()))
      shell.process.kill('SIGTERM')
    }

    await machine.allEnded()
    expect(damagedFiles(machine)).toEqual([])
    await machine.start()
  },
)
