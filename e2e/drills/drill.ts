import { createHash } from 'node:crypto'

/** `npm run drills` runs every drill in full; `npm test` runs a short form of each. */
export const FULL = process.env.MODE === 'full'

/** A full run differs every time and shows its seed in the test names; `DRILL_SEED` repeats one. */
export const SEED = process.env.DRILL_SEED ?? (FULL ? String(Date.now()) : 'short')

export function dice(purpose: string) {
  let rolls = 0
  const fraction = () =>
    createHash('sha256').update(`${SEED} ${purpose} ${rolls++}`).digest().readUInt32BE() / 2 ** 32
  return {
    fraction,
    pick: <T>(choices: readonly [T, ...T[]]): T =>
      choices[Math.floor(fraction() * choices.length)] ?? choices[0],
  }
}
