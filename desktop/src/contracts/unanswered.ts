const REPEATS = 8
const PAUSE_MS = 250

/** Repeats a request that got no answer at all: when the network changes, even those to this computer are dropped. */
export async function untilAnswered<T>(
  send: () => Promise<T>,
  isPassing: (cause: unknown) => boolean = () => true,
  repeats = REPEATS,
): Promise<T> {
  try {
    return await send()
  } catch (cause) {
    if (repeats === 0 || !isPassing(cause)) throw cause
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
    return untilAnswered(send, isPassing, repeats - 1)
  }
}
