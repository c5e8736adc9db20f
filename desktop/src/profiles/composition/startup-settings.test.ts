/*
 * Runs the settings reader on real files in temporary homes. The tables cover the defaults, the
 * way mode, browser access and network exposure limit one another, and the message for each
 * refused document.
 */
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { readDesktopStartupSettings } from './startup-settings.ts'

const read = (text: string, platform: NodeJS.Platform = 'darwin', path = 'settings.yaml') =>
  readDesktopStartupSettings({ tovuHome: temporaryFolder({ [path]: text }), path }, platform)

/**
 * What macOS gets from an empty document. Each case below lists only its differences from this.
 */
const DEFAULTS = {
  mode: 'advanced',
  port: 43120,
  macosMaterial: 'transparent',
  windowsMaterial: 'off',
  openBrowser: false,
  networkExposure: 'loopback',
}
/**
 * Two inputs end here: `lan` in compatibility mode turns the browser on even against a stored
 * false, and Linux reads `advanced` as compatibility first.
 */
const ON_THE_LAN = { mode: 'compatibility', openBrowser: true, networkExposure: 'lan' }

// In the fourth case the mode defaults to advanced, which withdraws both the browser and `lan`.
test.each([
  ['# nothing yet', 'darwin', {}],
  ['other: {port: x}', 'linux', { mode: 'compatibility' }],
  [
    'tovu-desktop: {mode: extended, port: 0, windowsMaterial: acrylic}',
    'win32',
    { mode: 'extended', port: 0 },
  ],
  ['tovu-desktop: {openBrowser: true, networkExposure: lan}', 'darwin', {}],
  ['tovu-desktop: {mode: compatibility, openBrowser: false, networkExposure: lan}', 'darwin', ON_THE_LAN],
  ['tovu-desktop: {mode: advanced, networkExposure: lan}', 'linux', ON_THE_LAN],
] as const)('reads %s on %s', (text, platform, expected) => {
  expect(read(text, platform)).toEqual({ ...DEFAULTS, ...expected })
})

test('reads a JSON document as JSON', () => {
  expect(read('{"tovu-desktop":{"port":7}}', 'darwin', 'settings.json').port).toBe(7)
  // Blank text counts as an empty document, although `JSON.parse` alone would refuse it.
  expect(read(' \n', 'darwin', 'settings.json')).toEqual(DEFAULTS)
  expect(() => read('tovu-desktop: {}', 'darwin', 'settings.json')).toThrow(SyntaxError)
})

// Several cases hold two faults and expect the message of the one parsed first: mode, exposure,
// browser, port, then materials.
test.each([
  ['a: [', 'invalid settings document at'],
  ['[]', 'settings document must be a map of namespace sections'],
  ['tovu-desktop: true', 'tovu-desktop settings must be a map'],
  [
    'tovu-desktop: {port: -1, mode: glass}',
    'tovu-desktop.mode must be "compatibility", "extended", or "advanced"',
  ],
  ['tovu-desktop: {openBrowser: "yes", networkExposure: internet}', 'networkExposure must be'],
  ['tovu-desktop: {port: -1, openBrowser: "yes"}', 'openBrowser must be a boolean'],
  [
    'tovu-desktop: {macosMaterial: mica, port: "43189"}',
    'tovu-desktop.port must be an integer from 0 through 65535',
  ],
  ['tovu-desktop: {macosMaterial: mica}', 'macosMaterial must be'],
])('refuses %s', (text, message) => {
  expect(() => read(text)).toThrow(message)
})
