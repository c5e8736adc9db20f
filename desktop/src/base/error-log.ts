// Failures that are written down and then lived with, in the main process and in the Host alike.
import { errorMessage } from '../contracts/errors.ts'
import type { DesktopLogger } from '../contracts/logging.ts'

type ErrorLogger = Pick<DesktopLogger, 'error'>

/** Takes one line, without the package's prefix. */
export type LogError = (message: string) => void

/** Writes to the logger, or to standard error when there is none. */
export function errorLog(logger?: ErrorLogger): LogError {
  return (message) => {
    const line = `tovu-plugin-desktop: ${message}`
    if (logger) logger.error(line)
    else process.stderr.write(`${line}\n`)
  }
}

/** For a step that the caller can do without: `.catch(logFailure(logger, 'what went wrong'))`. */
export function logFailure(logger: ErrorLogger, text: string): (cause: unknown) => undefined {
  return (cause) => void errorLog(logger)(`${text}: ${errorMessage(cause)}`)
}

/** The same for a synchronous step: its result, or nothing when it failed. */
export function orLogFailure<T>(logger: ErrorLogger, text: string, step: () => T): T | undefined {
  try {
    return step()
  } catch (cause) {
    return logFailure(logger, text)(cause)
  }
}
