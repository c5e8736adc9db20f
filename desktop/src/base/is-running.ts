import { errorCode } from '../contracts/errors.ts'

/** A process that we may not signal is running too. */
export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (cause) {
    return errorCode(cause) !== 'ESRCH'
  }
}
