import { expect, test } from 'vitest'
import { compareSemVerVersions, parseSemVer } from './semver.ts'

test('keeps numbers of any size and splits the identifiers', () => {
  expect(parseSemVer('v1.0.99999999999999999999-rc.0+007')).toEqual({
    version: '1.0.99999999999999999999-rc.0+007',
    major: '1',
    minor: '0',
    patch: '99999999999999999999',
    prerelease: ['rc', '0'],
    build: ['007'],
  })
})

test.for(['V1.0.0', 'vv1.0.0', ' 1.0.0', '1.0.0\n', '1.0', '01.0.0', '1.0.0-01', '1.0.0-a..b'])(
  'refuses %j',
  (text) => {
    expect(parseSemVer(text)).toBeUndefined()
  },
)

test('orders versions by precedence, whatever the size of their numbers', () => {
  const prereleases = ['2', '11', 'Z', 'alpha', 'alpha.1', 'alpha.beta', 'beta.2', 'beta.11']
  const ascending = [
    ...prereleases.map((prerelease) => `1.0.0-${prerelease}`),
    ...['1.0.0', '1.0.9', '1.2.0', '1.10.0', '9007199254740992.0.0', '9007199254740993.0.0'],
  ]
  for (const [i, left] of ascending.entries())
    for (const [j, right] of ascending.entries())
      expect(compareSemVerVersions(left, right), `${left} against ${right}`).toBe(Math.sign(i - j))
  expect(compareSemVerVersions('2.0.0+installed', 'v2.0.0+release')).toBe(0)
  expect(compareSemVerVersions('2.0', '2.0.0')).toBeUndefined()
})
