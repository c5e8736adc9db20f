/*
 * Checks file and tree digests on real temporary folders, and the rules for relative paths on
 * plain strings. Expected tree digests are put together by hand, so a change to the digested
 * format shows up here. The links, the pipe and the absolute paths call for a POSIX host.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { sha256 } from '../../src/base/sha256.ts'
import { temporaryFolder } from '../../testing/files.ts'
import {
  identifyWindowsNsisAbFile,
  identifyWindowsNsisAbTree,
  normalizeWindowsNsisAbRelativePath,
} from './identity.ts'
import { resolveWindowsNsisAbPath } from './manifest.ts'

test('digests files and unfollowed links in English order, and ignores empty folders', () => {
  const root = temporaryFolder({ 'B.txt': 'b', 'A.txt': '', 'a.txt': 'aa', '目录/c': 'c' })
  symlinkSync('目录', join(root, 'link'))
  mkdirSync(join(root, 'empty'))
  // The link counts with its target's text: two characters, 6 bytes in UTF-8. The sizes 2, 0, 1, 6
  // and 1 add up to 10.
  const lines = [
    ['a.txt', 'file', 2, sha256('aa')],
    ['A.txt', 'file', 0, sha256('')],
    ['B.txt', 'file', 1, sha256('b')],
    ['link', 'symlink', 6, sha256('目录')],
    ['目录/c', 'file', 1, sha256('c')],
  ].map((fields) => `${fields.join('\0')}\n`)
  expect(identifyWindowsNsisAbTree(root)).toMatchObject({
    treeSha256: sha256(lines.join('')),
    fileCount: 5,
    totalBytes: 10,
  })
})

test('leaves out exact files only', () => {
  const root = temporaryFolder({ 'mark.txt': '', 'nested/mark.txt': '', 'nested/other.txt': '' })
  const kept = (...exclusions: string[]) =>
    identifyWindowsNsisAbTree(root, exclusions).files.map(({ path }) => path)
  expect(kept('mark.txt', 'nested\\other.txt')).toEqual(['nested/mark.txt'])
  // Patterns, folders and names in another case match nothing, so all three files stay.
  expect(kept('*.txt', 'nested', 'MARK.TXT')).toHaveLength(3)
})

test('hashes a file that spans several reads, and refuses a link or a pipe', () => {
  // The 7 bytes beyond 2 MiB leave a short remainder, so hashing stale buffer content after it
  // would change the digest.
  const content = Buffer.alloc(2 * 1024 * 1024 + 7, 'abc')
  const root = temporaryFolder({ big: content })
  expect(identifyWindowsNsisAbFile(join(root, 'big'))).toEqual({
    path: 'big',
    size: content.length,
    sha256: sha256(content),
  })
  symlinkSync('big', join(root, 'link'))
  expect(() => identifyWindowsNsisAbFile(join(root, 'link'))).toThrow('is not a regular file')
  execFileSync('mkfifo', [join(root, 'pipe')])
  // The tree still contains the link, which is allowed there, so the pipe alone causes the
  // failure.
  expect(() => identifyWindowsNsisAbTree(root)).toThrow('unsupported filesystem entry')
})

test('refuses paths that could leave their root', () => {
  for (const path of ['', '/a', 'C:\\a', 'a\0']) {
    expect(() => normalizeWindowsNsisAbRelativePath(path)).toThrow('must be a non-empty relative path')
  }
  for (const path of ['../a', 'a//b', './a', 'a/']) {
    expect(() => normalizeWindowsNsisAbRelativePath(path)).toThrow(`must be normalized: ${path}`)
  }
  // `/pair-2` shares its first characters with `/pair` but is another folder, so comparing text
  // prefixes would not do. Below, `..a` is an ordinary name despite its dots.
  for (const path of ['.', '..', '../setup.exe', '/pair-2/setup.exe']) {
    expect(() => resolveWindowsNsisAbPath('/pair/manifest.json', path)).toThrow(
      `escapes its manifest: ${path}`,
    )
  }
  expect(resolveWindowsNsisAbPath('/pair/manifest.json', '..a/setup.exe')).toBe('/pair/..a/setup.exe')
})
