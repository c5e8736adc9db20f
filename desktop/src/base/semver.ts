/** Numbers are held as digit strings, so that no size overflows. */
export interface ParsedSemVer {
  /** The text without its optional leading `v`. */
  readonly version: string
  readonly major: string
  readonly minor: string
  readonly patch: string
  readonly prerelease: readonly string[]
  readonly build: readonly string[]
}

const NUMBER = '(0|[1-9]\\d*)'
const IDENTIFIERS = '([0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*)'
const VERSION = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-${IDENTIFIERS})?(?:\\+${IDENTIFIERS})?$`)

/** Strict Semantic Versioning 2.0.0, plus an optional leading `v`. */
export function parseSemVer(text: string): ParsedSemVer | undefined {
  const [version, major, minor, patch, prereleaseText, buildText] = VERSION.exec(text.replace(/^v/, '')) ?? []
  if (!version || !major || !minor || !patch) return undefined
  const prerelease = prereleaseText?.split('.') ?? []
  if (prerelease.some((identifier) => /^0\d+$/.test(identifier))) return undefined
  return { version, major, minor, patch, prerelease, build: buildText?.split('.') ?? [] }
}

export function isCanonicalSemVer(text: string): boolean {
  return parseSemVer(text)?.version === text
}
