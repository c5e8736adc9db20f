/*
 * Watches for lost helper processes and for uncaught exceptions, and logs both. Each installer
 * attaches one listener to the source it is given and returns a function that detaches it. Child
 * processes are logged for as long as the watcher stays, whereas the exception watcher works once,
 * detaches itself and asks to exit.
 */
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'
import { once } from '../../contracts/single-run.ts'

export interface DesktopChildProcessDetails {
  readonly type: string
  readonly reason: string
  readonly exitCode: number
  readonly serviceName?: string
  readonly name?: string
}

type ChildProcessListener = (event: unknown, details: DesktopChildProcessDetails) => void

export interface DesktopChildProcessSource {
  on(event: 'child-process-gone', listener: ChildProcessListener): unknown
  off(event: 'child-process-gone', listener: ChildProcessListener): unknown
}

export interface DesktopUncaughtExceptionProcess {
  once(event: 'uncaughtException', listener: (cause: unknown) => void): unknown
  off(event: 'uncaughtException', listener: (cause: unknown) => void): unknown
}

/** In both forms, since Windows status codes are known by their hexadecimal one. */
export function formatDesktopExitCode(code: number): string {
  // The shift by zero reads the code as an unsigned 32-bit number, so -1 becomes ffffffff and not
  // -1. Padding gives small codes eight digits too: 1 becomes 0x00000001.
  return `${code} / 0x${(code >>> 0).toString(16).padStart(8, '0')}`
}

/** Logs the end of Electron's own helper processes. The result removes the watcher. */
export function installDesktopChildProcessLogging(
  source: DesktopChildProcessSource,
  logger: DesktopLogger,
): () => void {
  // Kept in a constant because off removes a listener only when it gets the same function that on
  // was given.
  const listener: ChildProcessListener = (_event, { type, name, serviceName, reason, exitCode }) => {
    const facts = [
      `type: ${type}`,
      name && `name: ${name}`,
      serviceName && `service: ${serviceName}`,
      `reason: ${reason}`,
      `exitCode: ${formatDesktopExitCode(exitCode)}`,
    ]
    // Drops an absent or empty name and service. An exit code of 0 stays, since it is already part
    // of a text by then.
    logger.error(`${DESKTOP_PACKAGE_NAME}: child process gone (${facts.filter(Boolean).join(', ')})`)
  }
  source.on('child-process-gone', listener)
  return () => void source.off('child-process-gone', listener)
}

/** Logs the first uncaught exception and asks to exit with code 1. The result removes the watcher. */
export function installDesktopUncaughtExceptionLogging(
  source: DesktopUncaughtExceptionProcess,
  logger: DesktopLogger,
  exit: (code: number) => void,
): () => void {
  // Set before anything is logged, so an exception raised while the first is being handled cannot
  // start a second round.
  let handled = false
  const remove = once(() => void source.off('uncaughtException', listener))
  function listener(cause: unknown): void {
    if (handled) return
    handled = true
    // Detaches before logging and exiting; the caller may still call the returned function later
    // without effect.
    remove()
    logger.errorCause(cause)
    // Comes last, because nothing after an exit can be relied on to run.
    exit(1)
  }
  source.once('uncaughtException', listener)
  return remove
}
