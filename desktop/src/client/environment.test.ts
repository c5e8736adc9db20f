/*
 * Checks the reading of the page markers, and the window service that is derived from them. Each
 * case starts from a valid macOS address and changes a few markers, so that a refusal can be
 * traced to the markers it names.
 */
import { expect, test } from 'vitest'
import { parseDesktopClientEnvironment } from './environment.ts'
import { desktopWindowService } from './window-service.ts'

function parse(changes: Record<string, string | undefined>) {
  const markers = { mode: 'advanced', platform: 'darwin', material: 'off', version: '2.0.3', ...changes }
  // A change to undefined takes the marker out of the address, which is not the same as an empty
  // value.
  const present = Object.entries(markers).filter(([, value]) => value !== undefined)
  // The encoding matters for a version with build data: a bare "+" in a query is read as a blank.
  const query = present.map(([name, value]) => `tovu-desktop-${name}=${encodeURIComponent(value)}`)
  return parseDesktopClientEnvironment(`?${query.join('&')}`)
}

test('a page without mode and platform is no desktop page', () => {
  expect(parse({ mode: undefined, platform: undefined })).toBeUndefined()
})

// Acrylic is accepted on Windows and Linux but comes out as `off`. Extended mode has no drag
// region of its own, even on Windows.
test.each([
  [
    { material: 'transparent', version: '1.2.3-beta.1+build.7' },
    'transparent',
    ['off', 'transparent'],
    [32, 80, 0],
  ],
  [{ platform: 'win32', material: 'acrylic', mica: '0' }, 'off', ['off'], [32, 0, 138]],
  [{ mode: 'extended', platform: 'win32', material: 'mica', mica: '1' }, 'mica', ['off', 'mica'], [0, 0, 0]],
  [{ platform: 'linux', material: 'acrylic' }, 'off', ['off'], [0, 0, 0]],
])(
  'derives the material and the geometry from %j',
  (markers, material, availableMaterials, [height, leftInset, rightInset]) => {
    const environment = parse(markers)
    // The top inset and the drag region share one height.
    expect(environment && desktopWindowService(environment)).toMatchObject({
      material,
      availableMaterials,
      safeAreaInsets: { top: height },
      dragRegion: { height, leftInset, rightInset },
    })
  },
)

const INCOMPATIBLE = 'renderer material is incompatible with its mode or platform'

// With several markers missing, the first one checked is named. The padded version fits the
// pattern but has 65 characters, one over the limit.
test.each([
  [{ mode: 'glass' }, 'invalid or missing tovu-desktop-mode "glass"'],
  [{ platform: undefined }, 'invalid or missing tovu-desktop-platform null'],
  [{ material: undefined, version: undefined }, 'invalid or missing tovu-desktop-material null'],
  [{ version: undefined }, 'invalid or missing tovu-desktop-version null'],
  [{ version: '02.0.3' }, 'invalid or missing tovu-desktop-version "02.0.3"'],
  [{ version: '2.0.3-'.padEnd(65, 'a') }, 'invalid or missing tovu-desktop-version'],
  [{ mica: '' }, 'invalid tovu-desktop-mica ""'],
  [{ platform: 'win32' }, 'invalid tovu-desktop-mica null'],
  [{ material: 'acrylic' }, INCOMPATIBLE],
  [{ platform: 'win32', material: 'mica', mica: '0' }, INCOMPATIBLE],
  [{ platform: 'linux', material: 'transparent' }, INCOMPATIBLE],
])('refuses %j', (markers, message) => {
  // A text given to `toThrow` need only be contained in the message, so the long version's row can
  // leave out its value.
  expect(() => parse(markers)).toThrow(`tovu-plugin-desktop: ${message}`)
})
