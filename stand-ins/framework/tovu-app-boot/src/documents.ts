/*
 * Gives the boot code its file reading and its error wording.
 */
import { readFileSync } from 'node:fs'

export function isMap(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** An error that says what failed and keeps its cause. */
export function failure(what: string, cause: unknown): Error {
  return new Error(`${what}: ${cause instanceof Error ? cause.message : String(cause)}`, { cause })
}

export function readOptionalText(name: string, path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8')
  } catch (cause) {
    // An absent file is a normal answer, while other failures, such as a folder at this path, are
    // thrown. An `Error` passes `isMap`, being a non-array object.
    if (isMap(cause) && cause.code === 'ENOENT') return undefined
    throw failure(`${name}: failed to read ${path}`, cause)
  }
}
