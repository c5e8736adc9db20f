/*
 * Checks which of two copies of a package wins by writing manifests into throwaway folders and
 * resolving against them. `sides` builds one folder for the installation and one for the profile,
 * and the tests vary only the manifests placed there. They cover the version rule, damaged
 * manifests on either side, and the difference between an absent package and an invalid name.
 */
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { installPackage } from '../../../testing/profiles.ts'
import { findOverlayPackage, resolveOverlayPackage } from './package-overlay.ts'

const NAME = '@scope/plugin'

/**
 * An omitted manifest leaves that folder without the package, so the lookup from there finds
 * nothing.
 */
function sides(install?: object, profile?: object) {
  const anchor = (manifest?: object) => {
    const folder = temporaryFolder({ 'package.json': '{}' })
    if (manifest) installPackage(folder, NAME, { exports: {}, ...manifest })
    return pathToFileURL(join(folder, 'package.json')).href
  }
  return { installPackageUrl: anchor(install), profilePackageUrl: anchor(profile) }
}

// `rc.10` beats `rc.2` because numeric parts compare as numbers. Build metadata after `+` does not
// count, so that pair ties and the installation stays. The padded version has 129 characters, one
// over the limit.
test.each([
  ['1.9.9', '2.0.0', 'profile'],
  ['1.0.0-rc.2', '1.0.0-rc.10', 'profile'],
  [undefined, 'not-a-version', 'profile'],
  ['3.0.0', '2.9.9', 'install'],
  ['1.0.0+desktop', '1.0.0+profile', 'install'],
  ['1.0.0', 'v2.0.0', 'install'],
  ['1.0.0', '99999999999999999999.0.0', 'install'],
  ['1.0.0', '2.0.0-'.padEnd(129, 'a'), 'install'],
  ['not-a-version', '2.0.0', 'install'],
])('with %s installed and %s in the profile, takes the copy of the %s', (installed, own, source) => {
  const options = sides(installed ? { version: installed } : undefined, { version: own })
  expect(resolveOverlayPackage(NAME, options).selected.source).toBe(source)
})

test.each([
  [{ name: 'other' }, 'package identity is invalid'],
  [{ padding: ' '.repeat(1024 * 1024) }, 'package manifest is too large'],
])('lets the installation cover for a damaged profile copy, but not the reverse (%#)', (damage, message) => {
  const newer = { version: '2.0.0' }
  expect(resolveOverlayPackage(NAME, sides({}, { ...newer, ...damage })).selected.source).toBe('install')
  expect(() => findOverlayPackage(NAME, sides(undefined, damage))).toThrow(`profile ${message} for ${NAME}`)
  // The installed copy is read first and has no fallback, so even an intact 2.0.0 in the profile
  // does not help.
  expect(() => findOverlayPackage(NAME, sides(damage, newer))).toThrow(`install ${message} for ${NAME}`)
})

test('tells a missing package from a name that is none', () => {
  const options = sides()
  expect(findOverlayPackage(NAME, options)).toBeUndefined()
  expect(() => resolveOverlayPackage(NAME, options)).toThrow(`cannot resolve package "${NAME}"`)
  for (const name of [
    '',
    'plugin/subpath',
    '@scope',
    '@scope/',
    'node:fs',
    './plugin',
    '#plugin',
    'C:\\plugin',
  ]) {
    expect(() => findOverlayPackage(name, options)).toThrow('requires one exact npm package name')
  }
})
