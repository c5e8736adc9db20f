/**
 * Builds the error for a missing feature and leaves throwing to the caller.
 */
export function unsupported(what: string): Error {
  return new Error(`The shell stand-in does not implement ${what}`)
}
