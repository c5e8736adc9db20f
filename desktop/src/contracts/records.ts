export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Whether the value is a record with all the required keys and none beyond the optional ones. */
export function hasExactKeys(
  value: unknown,
  required: readonly string[],
  optional: readonly string[] = [],
): value is Record<string, unknown> {
  if (!isRecord(value) || !required.every((key) => Object.hasOwn(value, key))) return false
  return Object.keys(value).every((key) => required.includes(key) || optional.includes(key))
}

export function isOneOf<const T>(choices: readonly T[], value: unknown): value is T {
  return choices.some((choice) => choice === value)
}

export function isStringList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === 'string')
}

/** A safe integer within the bounds, both included. */
export function isWholeNumber(value: unknown, least = 0, most = Number.MAX_SAFE_INTEGER): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= least && value <= most
}
