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

/** By precedence, in which build metadata has no part. Nothing when either text is not a version. */
export function compareSemVerVersions(left: string, right: string): number | undefined {
  const [a, b] = [parseSemVer(left), parseSemVer(right)]
  if (!a || !b) return undefined
  return (
    compareNumbers(a.major, b.major) ||
    compareNumbers(a.minor, b.minor) ||
    compareNumbers(a.patch, b.patch) ||
    comparePrereleases(a.prerelease, b.prerelease)
  )
}

function comparePrereleases(left: readonly string[], right: readonly string[]): number {
  // A release ranks above all of its prereleases.
  if (left.length === 0 || right.length === 0) return Math.sign(right.length - left.length)
  for (const [index, identifier] of left.entries()) {
    const other = right[index]
    if (other !== undefined && identifier !== other) return compareIdentifiers(identifier, other)
  }
  return Math.sign(left.length - right.length)
}

function compareIdentifiers(left: string, right: string): number {
  const [leftIsNumber, rightIsNumber] = [/^\d+$/.test(left), /^\d+$/.test(right)]
  if (leftIsNumber !== rightIsNumber) return leftIsNumber ? -1 : 1
  return leftIsNumber ? compareNumbers(left, right) : compareTexts(left, right)
}

function compareNumbers(left: string, right: string): number {
  return Math.sign(left.length - right.length) || compareTexts(left, right)
}

function compareTexts(left: string, right: string): number {
  if (left === right) return 0
  return left < right ? -1 : 1
}
