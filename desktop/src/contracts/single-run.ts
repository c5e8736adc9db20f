/** Runs the operation at the first call only; later calls get the same result. The shape of every disposer. */
export function once<T>(operation: () => T): () => T | undefined {
  let ran = false
  let result: T | undefined
  return () => {
    if (ran) return result
    ran = true
    result = operation()
    return result
  }
}

/** Like `once`, for work that every caller waits for: all of them share one promise, for good. */
export function onceAsync<T>(operation: () => Promise<T>): () => Promise<T> {
  let result: Promise<T> | undefined
  return () => {
    result ??= operation()
    return result
  }
}

/** Calls made while the operation is running share that run, after `onJoin`; the next call starts a new one. */
export function shareInFlight<Args extends unknown[], T>(
  operation: (...args: Args) => Promise<T>,
  onJoin?: () => void,
): (...args: Args) => Promise<T> {
  let running: Promise<T> | undefined
  return (...args) => {
    if (running) onJoin?.()
    running ??= operation(...args).finally(() => {
      running = undefined
    })
    return running
  }
}
