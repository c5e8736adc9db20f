import { errorMessage } from '../src/contracts/errors.ts'
import type { DesktopLogger } from '../src/contracts/logging.ts'

/** A logger that keeps what it is told. */
export function recordingLogger(): DesktopLogger & { readonly lines: string[] } {
  const lines: string[] = []
  return {
    lines,
    error: (message) => void lines.push(message),
    errorCause: (cause) => void lines.push(errorMessage(cause)),
  }
}
