import type { LogLevel, LogType } from '../../contracts/logging.ts'

export const VERBOSITY: Readonly<Record<LogLevel, number>> = { error: 0, warn: 1, info: 2, debug: 3 }

export function shouldEmit(type: LogType, threshold: LogLevel): boolean {
  return VERBOSITY[type] <= VERBOSITY[threshold]
}

/** Whether messages of this type also go to the error log. */
export function isErrorType(type: LogType): boolean {
  return shouldEmit(type, 'warn')
}
