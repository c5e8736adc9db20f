/*
 * Feeds literal command lines, each with the executable first, to the functions that read or
 * rebuild them.
 */
import { expect, test } from 'vitest'
import {
  desktopSafeModeRelaunchArguments,
  desktopSafeModeRequested,
  isDesktopBackgroundScriptRequest,
  isDesktopInstallerQuitRequest,
} from './command-line.ts'

test('carries a mode into one start only, and by its exact argument', () => {
  const argv = ['app', 'main.js', '--tovu-desktop-recovery', '--profile=work', '--tovu-desktop-safe-mode']
  // Both old markers are removed before one is appended, so the safe-mode marker ends up last and
  // appears once.
  expect(desktopSafeModeRelaunchArguments(argv)).toEqual([
    'main.js',
    '--profile=work',
    '--tovu-desktop-safe-mode',
  ])
  expect(desktopSafeModeRequested(['app', '--tovu-desktop-safe-mode=true'])).toBe(false)
})

test('takes the installer flag as a quit request on Windows only', () => {
  const argv = ['app', '--tovu-installer-quit']
  expect(['win32', 'darwin'].map((platform) => isDesktopInstallerQuitRequest(argv, platform))).toEqual([
    true,
    false,
  ])
})

// The main script's own path is a real launch. The extension is matched in either case, and a
// query is cut off before the match.
test.for([
  [['--profile', 'desktop'], false],
  [['/lib/main.js'], false],
  [['/pnpm/pnpm.CJS', 'install'], true],
  [['file:///hook.mjs?v=1'], true],
  [['--import=hook'], true],
  [['--expose-internals'], true],
] as const)('a second launch with %j is a background script: %s', ([args, background]) => {
  // `app.js` fills the executable's place and would itself count as a script if that place were
  // not skipped.
  expect(isDesktopBackgroundScriptRequest(['app.js', ...args], '/lib/main.js')).toBe(background)
})
