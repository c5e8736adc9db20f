// Every log line passes through here, hostile ones included, so each rule must stay linear in the text.

const MASK = '****'

const SECRET_FIELD = [
  'access_token',
  '(?:x[-_])?api_key',
  'authorization',
  'auth',
  'client_secret',
  'code',
  'credential',
  'id_token',
  'password',
  'passwd',
  'private_key',
  'refresh_token',
  'secret',
  'sessionid',
  'session',
  'signature',
  'token',
]
  .map((name) => name.replace(/_(?=[a-z])/, '[-_]?'))
  .join('|')

const COOKIE_HEADER = /\b(Set-Cookie|Cookie)\s*:[^\r\n]*/gi
const WEB_ADDRESS = /(https?:\/\/)[^\s<>"']+/gi
const QUOTED_FIELD = new RegExp(`(["'])(?:${SECRET_FIELD})\\1\\s*:\\s*(?=["'])`, 'gi')
const AUTHORIZATION_HEADER = /\bAuthorization\s*:\s*(?:(Bearer|Basic)\b)?[^\r\n]*/gi
const NAMED_FIELD = new RegExp(
  `\\b(?:${SECRET_FIELD})\\b\\s*[:=]\\s*(?!(?:Bearer|Basic)\\b)(?=[^\\s,;&])`,
  'gi',
)
const BARE_VALUE = /[^\s,;&]*/y
const SECRET_SHAPES = [
  /\bsk-[A-Za-z0-9]{12}[A-Za-z0-9]*/g,
  /\b[A-Za-z0-9]{32}[A-Za-z0-9]*\b/g,
  /Bearer\s+[\w.~+/-]+=*/gi,
  /Basic\s+[A-Z0-9+/]+={0,2}/gi,
]
const SENSITIVE_PARAMETER = /auth|code|credential|key|password|secret|signature|token/i

// Encoding an international host name takes quadratic time, and no real one comes near this length.
const OVERLONG_AUTHORITY = /^https?:[/\\]+[^/\\?#][^/\\?#]{4096}/i

/** Removes secret-shaped text from a rendered line. Masking twice changes nothing more. */
export function maskSecrets(text: string): string {
  let masked = text.replace(COOKIE_HEADER, `$1: ${MASK}`).replace(WEB_ADDRESS, maskAddress)
  masked = maskValues(masked, QUOTED_FIELD, quotedValue)
  masked = masked.replace(
    AUTHORIZATION_HEADER,
    (_, scheme) => `Authorization: ${scheme ? `${scheme} ` : ''}${MASK}`,
  )
  masked = maskValues(masked, NAMED_FIELD, namedValue)
  return SECRET_SHAPES.reduce((result, shape) => result.replace(shape, maskShape), masked)
}

function maskShape(match: string): string {
  const scheme = /^(?:Bearer|Basic)/i.exec(match)?.[0]
  return scheme ? `${scheme} ${MASK}` : match.slice(0, 3) + MASK
}

function maskAddress(match: string, scheme: string): string {
  if (OVERLONG_AUTHORITY.test(match)) return scheme + MASK
  let end = match.length
  while ('),.;'.includes(match.charAt(end - 1))) end--
  const url = URL.parse(match.slice(0, end))
  if (!url) return match
  if (url.username) url.username = MASK
  if (url.password) url.password = MASK

  const query = new URLSearchParams()
  const maskedNames = new Set<string>()
  for (const [name, value] of url.searchParams) {
    if (maskedNames.has(name)) continue
    if (SENSITIVE_PARAMETER.test(name)) maskedNames.add(name)
    query.append(name, maskedNames.has(name) ? MASK : value)
  }
  if (maskedNames.size > 0) url.search = query.toString()
  return url.href + match.slice(end)
}

type ValueReader = (text: string, start: number) => { end: number; replacement: string } | undefined

/** Replaces the value that follows each match of the key pattern. */
function maskValues(text: string, key: RegExp, readValue: ValueReader): string {
  let result = ''
  let copied = 0
  key.lastIndex = 0
  while (key.test(text)) {
    const value = readValue(text, key.lastIndex)
    if (!value) continue
    result += text.slice(copied, key.lastIndex) + value.replacement
    copied = value.end
    key.lastIndex = value.end
  }
  return result + text.slice(copied)
}

const quotedValue: ValueReader = (text, start) => {
  const end = afterClosingQuote(text, start, '')
  const quote = text.charAt(start)
  return end === undefined ? undefined : { end, replacement: quote + MASK + quote }
}

const namedValue: ValueReader = (text, start) => {
  const quoted = `"'`.includes(text.charAt(start))
  BARE_VALUE.lastIndex = (quoted ? afterClosingQuote(text, start, '\r\n') : undefined) ?? start
  BARE_VALUE.test(text)
  return { end: BARE_VALUE.lastIndex, replacement: MASK }
}

// By hand, because a pattern would need a backtracking entry for every escape in the value.
function afterClosingQuote(text: string, opening: number, giveUpAt: string): number | undefined {
  let escaped = false
  for (let index = opening + 1; index < text.length; index++) {
    const character = text.charAt(index)
    if (giveUpAt.includes(character)) return undefined
    if (!escaped && character === text[opening]) return index + 1
    escaped = !escaped && character === '\\'
  }
  return undefined
}
