/*
 * Runs the Safe Mode environment through its life on real temporary folders: reset builds it,
 * ensure adopts or rebuilds it, cleanup removes it. Each test has its own userData folder and
 * plants files in the home, whose survival or absence tells adoption from replacement. Damaged
 * markers, a failing clock, links and an archive file cover the ways in which building or removal
 * could go wrong.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { reportArchivesAsFolders } from '../../testing/archive-layer.ts'
import { permissions, temporaryFolder, writeFiles } from '../../testing/files.ts'
import {
  cleanupDesktopSafeModeEnvironment,
  desktopSafeModePaths,
  ensureDesktopSafeModeEnvironment,
  resetDesktopSafeModeEnvironment,
} from './safe-mode.ts'

test('builds a private environment, adopts it untouched and removes it once', () => {
  const userData = temporaryFolder()
  // A fixed clock makes the marker's text predictable to the byte.
  const paths = resetDesktopSafeModeEnvironment(userData, () => new Date(0))
  const marker = join(userData, 'safe-mode', 'environment.json')
  expect(readFileSync(marker, 'utf8')).toBe(
    '{\n  "version": 1,\n  "createdAt": "1970-01-01T00:00:00.000Z"\n}\n',
  )
  // The three folders come first and the marker last, hence three times 0o700 and then 0o600.
  expect([...Object.values(paths), marker].map(permissions)).toEqual([0o700, 0o700, 0o700, 0o600])

  writeFiles(paths.homeDir, { kept: '' })
  expect(readdirSync(ensureDesktopSafeModeEnvironment(userData).homeDir)).toEqual(['kept'])
  expect(cleanupDesktopSafeModeEnvironment(userData)).toBe(true)
  expect(cleanupDesktopSafeModeEnvironment(userData)).toBe(false)
})

// Each row breaks one condition of a complete environment; the stale file must then be gone.
test.each<[string, (root: string) => void]>([
  ['no marker', (root) => rmSync(join(root, 'environment.json'))],
  ['a marker that is not JSON', (root) => writeFileSync(join(root, 'environment.json'), '{')],
  [
    'a marker without a date',
    (root) => writeFiles(root, { 'environment.json': '{"version":1,"createdAt":"x"}' }),
  ],
  ['no state folder', (root) => rmSync(join(root, 'desktop-state'), { recursive: true })],
])('replaces an environment with %s', (_name, damage) => {
  const userData = temporaryFolder()
  const { rootDir, homeDir } = resetDesktopSafeModeEnvironment(userData)
  writeFiles(homeDir, { stale: '' })
  damage(rootDir)
  expect(readdirSync(ensureDesktopSafeModeEnvironment(userData).homeDir)).toEqual([])
})

test('leaves nothing behind when the preparation fails', () => {
  const userData = temporaryFolder()
  // An invalid date throws in `toISOString`, after the folders have been made, so the empty
  // userData below proves that they were taken away again.
  expect(() => resetDesktopSafeModeEnvironment(userData, () => new Date(Number.NaN))).toThrow(RangeError)
  expect(readdirSync(userData)).toEqual([])
  expect(() => desktopSafeModePaths('relative')).toThrow('Safe Mode userData must be an absolute path')
})

test('never follows a link, inside the environment or in its place', () => {
  const userData = temporaryFolder()
  const installation = temporaryFolder({ 'package.json': '{}' })
  const { rootDir, homeDir } = resetDesktopSafeModeEnvironment(userData)
  symlinkSync(installation, join(homeDir, 'linked'))
  symlinkSync(join(installation, 'gone'), join(homeDir, 'dangling'))
  writeFiles(homeDir, { 'read-only': '' })
  chmodSync(join(homeDir, 'read-only'), 0o400)
  cleanupDesktopSafeModeEnvironment(userData)
  expect(existsSync(rootDir)).toBe(false)

  // Now the root itself is a link. Replacing the environment must remove the link and leave the
  // folder it points to as it was.
  symlinkSync(installation, rootDir)
  ensureDesktopSafeModeEnvironment(userData)
  expect(readdirSync(installation)).toEqual(['package.json'])
})

test('removes a file that Electron takes for a folder, and leaves the own archive readable', () => {
  const userData = temporaryFolder()
  writeFiles(resetDesktopSafeModeEnvironment(userData).homeDir, { 'project/default_app.asar': 'archive' })
  reportArchivesAsFolders()
  cleanupDesktopSafeModeEnvironment(userData)
  expect(readdirSync(userData)).toEqual([])
  // A flag left set would keep the process from reading inside its own archive.
  expect(Reflect.get(process, 'noAsar')).toBeFalsy()
})
