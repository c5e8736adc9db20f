import { chmodSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../testing/files.ts'
import { readStateFile, replaceFile, type StateFileRules } from './state-file.ts'

const rules: StateFileRules = { maxBytes: 4, refuse: (fault) => new Error(fault) }

test('tells a missing file from each kind of damage', () => {
  const folder = temporaryFolder({
    full: '1234',
    large: '12345',
    binary: Uint8Array.of(0xff),
    'folder/x': '',
  })
  symlinkSync('full', join(folder, 'link'))
  chmodSync(join(folder, 'full'), 0o644)
  const read = (name: string, more = {}) => readStateFile(join(folder, name), { ...rules, ...more })

  expect([read('missing'), read('full')]).toEqual([undefined, '1234'])
  expect(() => read('large')).toThrow('too-large')
  expect(() => read('binary')).toThrow('not-utf8')
  expect(() => read('folder')).toThrow('not-a-file')
  expect(() => read('link')).toThrow('not-a-file')
  expect(() => read('full', { otherMode: 'refuse' })).toThrow('wrong-mode')
})

test('replaces a link instead of writing through it, and cleans up after a failure', () => {
  const folder = temporaryFolder({ target: 'kept', 'folder/x': '' })
  symlinkSync('target', join(folder, 'state'))
  replaceFile(join(folder, 'state'), 'new')
  expect(() => replaceFile(join(folder, 'folder'), 'new')).toThrow()

  expect(readFileSync(join(folder, 'target'), 'utf8')).toBe('kept')
  expect(permissions(join(folder, 'state'))).toBe(0o600)
  expect(readdirSync(folder)).toEqual(['folder', 'state', 'target'])
})
