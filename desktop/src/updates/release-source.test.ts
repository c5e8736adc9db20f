/*
 * Checks how release addresses are put together from environment values and which addresses pass
 * as secure, using strings alone.
 */
import { expect, test } from 'vitest'
import {
  desktopInstallerUrl,
  desktopReleaseEndpoint,
  desktopReleaseSource,
  isSecureReleaseUrl,
} from './release-source.ts'

test('joins the configured source with single slashes, and falls back where it is blank', () => {
  // Trimming empties the base and leaves `//` as the prefix, which the slash stripping empties
  // too, so both defaults apply.
  const blank = desktopReleaseSource({ DESKTOP_RELEASE_BASE: ' ', DESKTOP_RELEASE_PREFIX: ' // ' })
  expect(desktopReleaseEndpoint(blank)).toBe(
    'https://releases.example.invalid/dravel-agent/win/latest/release.json',
  )

  const own = desktopReleaseSource({
    DESKTOP_RELEASE_BASE: ' https://a.test// ',
    DESKTOP_RELEASE_PREFIX: '/b/c/',
  })
  expect(desktopInstallerUrl('2.1.28', 'win32', own)).toBe(
    'https://a.test/b/c/2.1.28/CalvexAgent-x64-Setup.exe',
  )
  expect(desktopInstallerUrl('2.1.28', 'linux', own)).toBeUndefined()
})

test('admits plain HTTP on loopback alone', () => {
  const secure = ['https://a.test', 'http://127.0.0.1:1', 'http://localhost', 'http://[::1]']
  // In the third, `localhost` is a user name and the host is `a.test`; the last has no scheme and
  // does not parse.
  const insecure = [
    'http://a.test',
    'http://127.0.0.1.a.test',
    'http://localhost@a.test',
    'file://localhost/a',
    'a.test',
  ]
  expect([...secure, ...insecure].filter(isSecureReleaseUrl)).toEqual(secure)
})
