export function errorMessage(cause: unknown): string {
  return cause instanceof Error ? cause.message : String(cause)
}

/** The stable `code` that system errors and our own carry, for callers that branch on a failure. */
export function errorCode(cause: unknown): string | undefined {
  if (typeof cause !== 'object' || cause === null || !('code' in cause)) return undefined
  return typeof cause.code === 'string' ? cause.code : undefined
}

/** An error whose message says which package it comes from. */
export function desktopError(message: string, options?: ErrorOptions): Error {
  return new Error(`tovu-plugin-desktop: ${message}`, options)
}

/** All that is known of a failure, for a log or a terminal: the stack, else the message, else the text form. */
export function errorDetail(cause: unknown): string {
  return (cause instanceof Error && cause.stack) || errorMessage(cause)
}

/** Like `desktopError`, for an argument that no caller should have passed. */
export function desktopTypeError(message: string): TypeError {
  return new TypeError(`tovu-plugin-desktop: ${message}`)
}
