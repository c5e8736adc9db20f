import { errorMessage } from '../../contracts/errors.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'

/** For a step that the start can do without: `.catch(logFailure(logger, 'what went wrong'))`. */
export function logFailure(logger: DesktopLogger, text: string): (cause: unknown) => undefined {
  return (cause) => void logger.error(`tovu-plugin-desktop: ${text}: ${errorMessage(cause)}`)
}

/** The same for a synchronous step: its result, or nothing when it failed. */
export function orLogFailure<T>(logger: DesktopLogger, text: string, step: () => T): T | undefined {
  try {
    return step()
  } catch (cause) {
    return logFailure(logger, text)(cause)
  }
}
