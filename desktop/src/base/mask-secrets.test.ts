import { expect, test } from 'vitest'
import { maskSecrets } from './mask-secrets.ts'

const long = 'a1'.repeat(20)

test.for([
  ['Cookie: a=1; b=2\nnext', 'Cookie: ****\nnext'],
  ['authorization : basic dXNlcg== tail', 'Authorization: basic ****'],
  ['api_key=abc password: x mode=fast', 'api_key=**** password: **** mode=fast'],
  [
    `{"x-api-key": "a\\"b", 'code':'1', "mode":"fast"}`,
    `{"x-api-key": "****", 'code':'****', "mode":"fast"}`,
  ],
  ['(https://me:pw@Host:443/p?token=1&q=a&token=2).', '(https://****:****@host/p?token=****&q=a).'],
  ['http://host?monkey=1&q=a%20b', 'http://host/?monkey=****&q=a+b'],
  ['token: Bearer a.b.c', 'token: Bearer ****'],
  ['sk-abcdef123456_rest', 'sk-****_rest'],
  [`/data/${long}/x`, '/data/a1a****/x'],
  ["password: 'correct horse' kept", 'password: **** kept'],
  ["password: 'unclosed here\nit's kept", "password: **** here\nit's kept"],
  ['sent Bearer abc+def/ghi~= ok', 'sent Bearer **** ok'],
] as const)('masks %j, and masking again changes nothing', ([text, masked]) => {
  expect(maskSecrets(text)).toBe(masked)
  expect(maskSecrets(masked)).toBe(masked)
})

test.for(['', 'exitCode: 1', 'session_id=1 my_api_key=2', 'http://[unclosed).', `${long}_`])(
  'leaves %j alone',
  (text) => {
    expect(maskSecrets(text)).toBe(text)
  },
)

// Each of these would take hours under a quadratic rule, or overflow a pattern's stack.
test.for([
  ['http://a/', '.', 'x'],
  ['http://a/?', 'key=1&', ''],
  ['"token":"', '\\\\', ''],
  ['', `token=" `, ''],
  ['token', ' ', ''],
  ['', 'a', '_'],
] as const)('gets through megabytes of %j %j', ([start, repeated, end]) => {
  expect(maskSecrets(start + repeated.repeat(4_000_000 / repeated.length) + end)).not.toBe('')
})
