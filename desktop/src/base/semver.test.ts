import { expect, test } from 'vitest'
import { parseSemVer } from './semver.ts'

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
