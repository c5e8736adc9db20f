/** From the most verbose to the least. */
export const LOG_LEVELS = ['debug', 'info', 'warn', 'error'] as const

/** The verbosity threshold that the user chooses. */
export type LogLevel = (typeof LOG_LEVELS)[number]

/** The severity of one message. */
export type LogType = LogLevel

/** The main process's own log. Neither operation fails because of the log files. */
export interface DesktopLogger {
  error(message: string): void
  /** An exception's stack, else its message; any other value as text. */
  errorCause(cause: unknown): void
}
