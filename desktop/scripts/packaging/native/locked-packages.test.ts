/*
 * Runs `fetchLockedPackages` in a temporary workspace with a fake `npm` and the real `tar`. The
 * fake hands out one archive and logs each request to `asked`, so the tests can count the
 * downloads and see what the process was given.
 */
import { execFileSync } from 'node:child_process'
import { hash } from 'node:crypto'
import { chmodSync, readdirSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { fetchLockedPackages } from './locked-packages.ts'

/** A workspace that has the arm64 package, and an npm that hands out one archive whatever it is asked. */
function workspace(integrity?: string) {
  // The script logs its second argument, the requested package, followed directly by the signing
  // password, so a leaked credential would show in `asked`. The loop leaves the last argument in
  // `last`, which is the destination folder.
  const registry = temporaryFolder({
    'package/bin/tool': 'x64',
    npm: '#!/bin/sh\ncd "$(dirname "$0")"\necho "$2$CSC_KEY_PASSWORD" >> asked\nfor last; do :; done\ncp tool.tgz "$last"\n',
  })
  for (const program of ['npm', 'package/bin/tool']) chmodSync(join(registry, program), 0o755)
  execFileSync('tar', ['-czf', 'tool.tgz', 'package'], { cwd: registry })
  // By default the lock file records the true hash of the archive; a test passes another one to
  // cause a mismatch.
  integrity ??= `sha512-${hash('sha512', readFileSync(join(registry, 'tool.tgz')), 'base64')}`
  const packages = {
    'node_modules/@a/arm64': { version: '1.2.3' },
    'node_modules/@a/x64': { version: '1.2.3', integrity },
    'node_modules/@a/linked': { link: true },
  }
  const root = temporaryFolder({
    'package-lock.json': JSON.stringify({ packages }),
    'node_modules/@a/arm64/bin/tool': 'arm64',
  })
  // The registry comes first in `PATH`, so `npm` is the fake, while `tar` is still found further
  // on.
  const env = { PATH: registry + delimiter + process.env.PATH, CSC_KEY_PASSWORD: 'secret' }
  return {
    installed: join(root, 'node_modules'),
    // The four names are installed, missing, linked without a version, and absent from the lock
    // file. Only the second should be fetched.
    fetch: () =>
      fetchLockedPackages(['@a/arm64', '@a/x64', '@a/linked', '@a/unlocked'], join(root, 'desktop'), env),
    asked: () => readFileSync(join(registry, 'asked'), 'utf8'),
  }
}

test('fetches only the missing package, once, at its locked version and without credentials', () => {
  const { installed, fetch, asked } = workspace()
  fetch()
  fetch()
  // One line after two calls shows that the second found the package in place.
  expect(asked()).toBe('@a/x64@1.2.3\n')
  expect(permissions(join(installed, '@a/x64/bin/tool'))).toBe(0o755)
})

test('refuses an archive that is not the locked one, and leaves nothing of it', () => {
  const { installed, fetch } = workspace('sha512-another')
  expect(fetch).toThrow('@a/x64@1.2.3 is not the package that the lock file records')
  // The listing would also show a leftover `.fetching-` folder.
  expect([readdirSync(installed), readdirSync(join(installed, '@a'))]).toEqual([['@a'], ['arm64']])
})
