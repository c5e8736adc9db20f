import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { maskSecrets } from '../../base/mask-secrets.ts'
import { attempt } from '../../contracts/attempt.ts'
import { errorDetail, errorMessage } from '../../contracts/errors.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'
import type { LogFileSink } from './file-sink.ts'
import { localLogTimestamp } from './local-time.ts'

/** Writes each line, stamped and masked, to the log files if there are any, and to standard error. */
export class NativeStderrLogger implements DesktopLogger {
  readonly #sink: LogFileSink | undefined

  constructor(sink?: LogFileSink) {
    this.#sink = sink
  }

  error(message: string): void {
    const line = maskSecrets(`${localLogTimestamp(new Date())} ${message}`)
    // A full disk must not turn the report of one failure into another.
    attempt(() => this.#sink?.write('error', line))
    process.stderr.write(`${line}\n`)
  }

  errorCause(cause: unknown): void {
    this.error(errorDetail(cause))
  }

  /** Lets the logger stand where the framework expects a standard-error stream. */
  write(chunk: string): boolean {
    this.error(chunk.replace(/\r?\n$/, ''))
    return true
  }
}

export function reportFileLoggingUnavailable(cause: unknown): void {
  process.stderr.write(
    `${DESKTOP_PACKAGE_NAME}: file logging unavailable: ${maskSecrets(errorMessage(cause))}\n`,
  )
}
