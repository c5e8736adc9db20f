export interface Comparison {
  readonly measured: number
  readonly against: number
}

type Run = () => Promise<number>

/** Medians of alternating runs, so that a busy moment of the machine weighs on both. The first pair warms up. */
export async function compare(runs: number, measured: Run, against: Run): Promise<Comparison> {
  const pairs: Comparison[] = []
  for (let run = 0; run <= runs; run++) pairs.push({ measured: await measured(), against: await against() })
  const median = (side: keyof Comparison) =>
    Number(
      pairs
        .slice(1)
        .map((pair) => pair[side])
        .sort((a, b) => a - b)[runs >> 1],
    )
  return { measured: median('measured'), against: median('against') }
}

export async function millisecondsOf(work: () => unknown): Promise<number> {
  const began = performance.now()
  await work()
  return performance.now() - began
}
