export type DesktopPluginsErrorCode =
  | 'invalid-target'
  | 'immutable-target'
  | 'already-disabled'
  | 'already-active'
  | 'preview-expired'
  | 'persistence-failed'

export class DesktopPluginsError extends Error {
  override readonly name = 'DesktopPluginsError'
  readonly code: DesktopPluginsErrorCode

  constructor(code: DesktopPluginsErrorCode, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

/** Callers branch on codes, so a failure that has none becomes a failure to persist. */
export function asPluginsError(cause: unknown): DesktopPluginsError {
  if (cause instanceof DesktopPluginsError) return cause
  return new DesktopPluginsError('persistence-failed', 'Unable to persist the Desktop plugin change.', {
    cause,
  })
}
