import type { DesktopLogger } from '../contracts/logging.ts'

/** Takes one line, without the package's prefix. */
export type LogError = (message: string) => void

/** Writes to the logger, or to standard error when there is none. */
export function errorLog(logger?: Pick<DesktopLogger, 'error'>): LogError {
  return (message) => {
    const line = `tovu-plugin-desktop: ${message}`
    if (logger) logger.error(line)
    else process.stderr.write(`${line}\n`)
  }
}
