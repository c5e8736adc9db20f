/**
 * Gives download failures a code that callers can test instead of the message text; invalidOptions
 * is the short way to refuse an argument, and an HTTP status can travel along with its error.
 */
export type UpdateDownloadErrorCode =
  | 'aborted'
  | 'empty-body'
  | 'http-status'
  | 'invalid-artifact'
  | 'invalid-options'
  | 'network'
  | 'response-too-large'

/** Its message never quotes the response. */
export class UpdateDownloadError extends Error {
  override readonly name = 'UpdateDownloadError'
  readonly code: UpdateDownloadErrorCode
  readonly status: number | undefined

  constructor(code: UpdateDownloadErrorCode, message: string, options?: ErrorOptions & { status?: number }) {
    super(message, options)
    this.code = code
    this.status = options?.status
  }
}

export function invalidOptions(message: string): UpdateDownloadError {
  return new UpdateDownloadError('invalid-options', message)
}
