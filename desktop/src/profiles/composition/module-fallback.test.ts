/*
 * Runs the clean-up on real links and folders in a temporary home. It is called directly first,
 * then through the healing function of an unpackaged build, and last from inside an archive built
 * for the test.
 */
import { readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildArchivedInstallation, runInInstallation } from '../../../testing/archived-installation.ts'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { installPackage } from '../../../testing/profiles.ts'
import {
  healDesktopProfileModuleFallback,
  removeObsoleteDesktopSharedModuleFallback,
} from './module-fallback.ts'

/**
 * Written in capitals so that the archive has to be recognised whatever the case of its name.
 */
const ARCHIVED = 'file:///old/APP.ASAR/index.js'
/**
 * Spreading the array into an object numbers the targets, so two of them become `{0: ..., 1:
 * ...}`.
 */
const proxyOf = (...targets: string[]) => ({ tovu: { moduleFallback: { targets: { ...targets } } } })

/**
 * The link is relative, so it leads to `old/app.asar.unpacked` only when resolved from the folder
 * that holds it.
 */
function homeWithOldLink() {
  const home = temporaryFolder({ 'profiles/node_modules/notes.txt': '', 'old/app.asar.unpacked/kept.js': '' })
  const shared = join(home, 'profiles/node_modules')
  symlinkSync('../../old/app.asar.unpacked', join(shared, 'old-link'))
  return { home, shared }
}

test('removes only the links and proxies that lead into an application archive', () => {
  const { home, shared } = homeWithOldLink()
  const profiles = join(home, 'profiles')
  symlinkSync(home, join(shared, 'user-link'))
  installPackage(profiles, '@emptied/proxy', proxyOf(ARCHIVED))
  installPackage(profiles, '@mixed/proxy', proxyOf(ARCHIVED))
  installPackage(profiles, '@mixed/plain')
  installPackage(profiles, 'elsewhere', proxyOf(ARCHIVED, 'file:///home/index.js'))
  installPackage(profiles, 'no-targets', proxyOf())
  installPackage(profiles, 'no-url', proxyOf('/old/app.asar/index.js'))

  // The three are `old-link` and the two scoped proxies. The second call finds none left, so it
  // can run at each start.
  expect([1, 2].map(() => removeObsoleteDesktopSharedModuleFallback(home))).toEqual([3, 0])
  expect(readdirSync(shared).sort()).toEqual([
    '@mixed',
    'elsewhere',
    'no-targets',
    'no-url',
    'notes.txt',
    'user-link',
  ])
  expect(readdirSync(join(shared, '@mixed'))).toEqual(['plain'])
  // The link was removed without following it, so the files it led to are still there.
  expect(readdirSync(join(home, 'old/app.asar.unpacked'))).toEqual(['kept.js'])
})

test('an unpackaged build removes nothing, and lets the framework link the installation', async () => {
  const { home, shared } = homeWithOldLink()
  await healDesktopProfileModuleFallback(home)
  expect(readdirSync(shared)).toEqual(expect.arrayContaining(['old-link', 'yaml']))
})

test('a packaged build clears the old links, and keeps the framework from making new ones', async () => {
  const { home, shared } = homeWithOldLink()
  const archive = (await buildArchivedInstallation({ heal: 'profiles/composition/module-fallback.ts' }))(
    temporaryFolder(),
  )
  writeFiles(archive, {
    'package.json': '{"type":"module","dependencies":{"@tarnel-ai/korvel-plugin-loader":"1"}}',
  })
  const markerHeld = runInInstallation(
    archive,
    `await (await import('./heal.js')).healDesktopProfileModuleFallback(${JSON.stringify(home)})
    console.log(Symbol.for('tovu-plugin-desktop.archive-module-resolver') in globalThis)`,
  )
  // The resolver's marker must not outlive the healing, and no link may have taken the place of
  // the old one.
  expect([markerHeld, readdirSync(shared)]).toEqual([false, ['notes.txt']])
})
