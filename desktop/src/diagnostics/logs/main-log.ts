import { DESKTOP_PACKAGE_NAME, DESKTOP_PRODUCT_NAME } from '../../base/identity.ts'
import { retryWhileRefused } from '../../base/patient-files.ts'
import { desktopLogDirectory } from './file-names.ts'
import { DESKTOP_LOG_LIMITS, LogFileSink } from './file-sink.ts'
import { reportFileLoggingUnavailable } from './stderr-logger.ts'

const RETENTION_DAYS = 7

/** Tidies the main process's log folder and marks this start in it. A start without log files still starts. */
export function openMainLogSink(userDataDir: string, appVersion: string): LogFileSink | undefined {
  try {
    const sink = new LogFileSink(desktopLogDirectory(userDataDir), DESKTOP_LOG_LIMITS)
    sink.enforceDirectoryCap()
    sink.purgeOlderThan(RETENTION_DAYS)
    const product = `${DESKTOP_PACKAGE_NAME} ${DESKTOP_PRODUCT_NAME} ${appVersion}`
    const header = `--- ${product} ${process.platform} node ${process.version} run ${Date.now()} ---`
    // Without its first line the whole run would have no log. Any later one is not worth a wait.
    retryWhileRefused(() => sink.writeHeader(header))
    return sink
  } catch (cause) {
    reportFileLoggingUnavailable(cause)
    return undefined
  }
}
