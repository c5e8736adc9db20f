import { isAbsolute } from 'node:path'

/** An absolute path that the system would not cut short at a NUL. */
export function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && isAbsolute(value) && !value.includes('\0')
}

/** Also free of line breaks, for a path that is stored or shown. */
export function isOneLineAbsolutePath(value: unknown): value is string {
  return isAbsolutePath(value) && !/[\r\n]/.test(value)
}

/** Throws the caller's kind of error, naming the argument by its label. */
export function assertAbsolutePath(
  value: unknown,
  label: string,
  fail: (message: string) => Error,
): asserts value is string {
  if (!isAbsolutePath(value)) throw fail(`${label} must be an absolute path without NUL`)
}
