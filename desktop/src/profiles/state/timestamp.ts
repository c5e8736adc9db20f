export function isTimestamp(value: unknown): value is string {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value))
}

/** UTC with milliseconds: exactly what formatting its own time gives back. */
export function isCanonicalTimestamp(value: unknown): value is string {
  return isTimestamp(value) && new Date(value).toISOString() === value
}

export function parseRecordedAt(value: unknown, invalid: (problem: string) => Error): string {
  if (isCanonicalTimestamp(value)) return value
  throw invalid('recordedAt must be a canonical ISO timestamp')
}
