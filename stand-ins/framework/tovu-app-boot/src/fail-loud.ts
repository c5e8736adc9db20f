/**
 * Turns an unhandled rejection into a reported exit with code 1. The installed listener writes to
 * the host's stderr, awaits the release and then exits; a flag of its own keeps further rejections
 * from releasing a second time, though they are still reported.
 */
export interface FailLoudProcess {
  on(event: 'unhandledRejection', handler: (reason: unknown) => void): unknown
  off(event: 'unhandledRejection', handler: (reason: unknown) => void): unknown
  readonly stderr: { write(chunk: string): unknown }
  exit(code: number): unknown
}

/** Ends the process on an unhandled rejection, after reporting it and releasing. Returns its remover. */
export function installFailLoud(
  name: string,
  host: FailLoudProcess = process,
  release?: () => unknown,
): () => void {
  let isFailing = false
  const report = (what: string, cause: unknown): void => {
    host.stderr.write(
      `${name}: ${what}: ${cause instanceof Error ? (cause.stack ?? cause.message) : String(cause)}\n`,
    )
  }
  const fail = async (reason: unknown): Promise<void> => {
    report('fatal unhandled rejection', reason)
    if (isFailing) return
    isFailing = true
    try {
      // A failing release is caught here, as its rejection would otherwise skip the exit.
      await release?.()
    } catch (cause) {
      report('failed to release', cause)
    }
    host.exit(1)
  }
  host.on('unhandledRejection', fail)
  return () => void host.off('unhandledRejection', fail)
}
