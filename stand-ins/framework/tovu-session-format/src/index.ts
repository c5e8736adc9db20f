/** The format version that a canonical log name states, or none for any other name. The first had no tag. */
export function parseSessionFormatLogFilename(name: string): number | undefined {
  const match = /^session(?:\.v([1-9]\d*))?\.jsonl$/.exec(name)
  return match ? Number(match[1] ?? 0) : undefined
}

export function sessionFormatLogFilename(version: number): string {
  return version === 0 ? 'session.jsonl' : `session.v${version}.jsonl`
}
