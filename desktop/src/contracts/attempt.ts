/** The operation's result, or nothing when it throws: for a probe whose every failure means "no". */
export function attempt<T>(operation: () => T): T | undefined {
  try {
    return operation()
  } catch {
    return undefined
  }
}

/** Whether the operation runs without throwing. */
export function succeeds(operation: () => unknown): boolean {
  return attempt(() => [operation()]) !== undefined
}

/** The value of a JSON text, or nothing when it is not JSON. */
export function attemptJson(text: string): unknown {
  return attempt(() => JSON.parse(text))
}
