/*
 * Feeds the build number read from a release text into the choice of window material, so the two
 * are tested as a chain.
 */
import { expect, test } from 'vitest'
import { effectiveDesktopWindowMaterial } from '../contracts/window-materials.ts'
import { windowsBuildNumber } from './windows-build.ts'

test.for([
  ['win32', 'mica', '10.0.22621.4317', 'mica'],
  ['win32', 'mica', '10.0.22620', 'off'],
  ['win32', 'mica', '10.0', 'off'],
  ['win32', 'acrylic', '10.0.22631', 'off'],
  ['darwin', 'mica', '24.1.0', 'transparent'],
  ['linux', 'mica', '10.0.22631', 'off'],
] as const)(
  'on %s with %s stored and release %s the window gets %s',
  ([platform, stored, release, material]) => {
    // Build 22621 keeps mica, 22620 does not, and "10.0" yields undefined.
    const build = windowsBuildNumber(release)
    expect(effectiveDesktopWindowMaterial('advanced', platform, 'transparent', stored, build)).toBe(material)
  },
)
