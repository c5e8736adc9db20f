import { errorCode } from '../../contracts/errors.ts'
import { DESKTOP_LOG_LIMITS, LogFileSink } from './file-sink.ts'
import { reportFileLoggingUnavailable } from './stderr-logger.ts'

/**
 * A folder that the system will not give us costs the log, not the start: Safe Mode would fail on it too.
 * Only a link or a file that was put in the folder's own place fails the boot.
 */
export function openHostLogSink(directory: string): LogFileSink | undefined {
  try {
    return new LogFileSink(directory, DESKTOP_LOG_LIMITS)
  } catch (cause) {
    if (!errorCode(cause)) throw cause
    reportFileLoggingUnavailable(cause)
    return undefined
  }
}
