import { DesktopLanHttpsCertificateError } from '../certificate-types.ts'

/** The stored authority, or the place for it, is unusable. */
export function stateError(problem: string, cause?: unknown): DesktopLanHttpsCertificateError {
  return new DesktopLanHttpsCertificateError('certificate-state', `LAN HTTPS ${problem}.`, cause)
}

/** Key protection or certificate generation does not work. */
export function unavailableError(problem: string, cause?: unknown): DesktopLanHttpsCertificateError {
  return new DesktopLanHttpsCertificateError('certificate-unavailable', `LAN HTTPS ${problem}.`, cause)
}

/** Runs a step, and words every failure that the step has not worded itself. */
export async function failingAs<T>(
  word: typeof stateError,
  problem: string,
  step: () => T | Promise<T>,
): Promise<T> {
  try {
    return await step()
  } catch (cause) {
    throw cause instanceof DesktopLanHttpsCertificateError ? cause : word(problem, cause)
  }
}
